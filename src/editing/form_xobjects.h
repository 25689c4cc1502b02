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

/* Writes `content` into a new compressed form XObject of `doc`, with its own Resources and the identity
 * Matrix. */
KelObj formFromContent(KelDoc doc, PDEContent content, const BXFixedRect& bbox);

struct PDFormPlacement {
  const PDFormPlacement* next; /* null ends the list */
  uintptr_t reserved;
  KelObj form;
  BXFixedMatrix matrix;
};

/* Returns one new form XObject that paints copies of all listed forms, each with its own Matrix and then with
 * that of its placement. Returns the null object for an empty list or an unreadable form. Plug-ins call this
 * through an HFT, so it has C linkage. */
extern "C" KelObj PDCombineForms(KelDoc doc, const BXFixedRect* bbox, const PDFormPlacement* first);

}  // namespace tovk
