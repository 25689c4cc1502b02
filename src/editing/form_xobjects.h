/* Making form XObjects out of page content. */
#pragma once

#include <memory>
#include <type_traits>

#include "tovk/pde/content.h"

namespace tovk {

struct PDEReleaser {
  void operator()(void* object) const;
};
/* Owns the reference that a PDE...Create function returns. */
template <class Handle>
using PDEHolder = std::unique_ptr<std::remove_pointer_t<Handle>, PDEReleaser>;

/* A new compressed form of `doc`, with its resources and the identity matrix. */
KelObj formFromContent(KelDoc doc, PDEContent content, const BXFixedRect& bbox);

struct PDFormPlacement {
  const PDFormPlacement* next; /* null ends the list */
  uintptr_t reserved;
  KelObj form;
  BXFixedMatrix matrix;
};

/* One form with the elements of all placed forms, each clipped to its BBox. The null object for an empty
 * list, and when a form cannot be read. Plug-ins reach it through a table, so it has C linkage. */
extern "C" KelObj PDCombineForms(KelDoc doc, const BXFixedRect* bbox, const PDFormPlacement* first);

}  // namespace tovk
