/* Flattens the layers (optional content) of one content stream, including the elements in containers and
 * groups, but not those inside form XObjects. A "membership" is the PDOCMD on which an element depends. */
#pragma once

#include "content/elements/xobject.h"
#include "tovk/pdoc/types.h"

namespace tovk {

/* Whether the context draws content of this membership, given the context's group states and its
 * PDOCDrawEnumType. */
bool isDrawn(PDOCMD membership, PDOCContext context);

/* Decides the fate of all elements before changing any, so that an element or content that occurs twice is
 * treated alike both times. */
class ContentFlattening {
 public:
  /* With `insideVisible`, elements without a membership are kept even if the context is set to draw only
   * optional content. */
  ContentFlattening(PDEContent content, PDOCContext context, bool insideVisible);

  /* The forms and images that remain. The caller must handle their OC entries, since their streams may be
   * shared. */
  const Vector<PDEXObjectElement*>& xObjects() const { return xObjects_; }

  /* Deletes the hidden elements and removes the memberships of the visible containers. Returns whether
   * anything changed. */
  bool apply();

 private:
  struct Removal {
    PDEContent content;
    int32_t index;
    PDEContent onlyIfEmpty; /* if not null, remove the element only when this content is empty */
  };

  Vector<PDEXObjectElement*> xObjects_;
  Vector<Removal> removals_; /* in the order of the walk */
  Vector<PDEElement> visibleContainers_;
};

}  // namespace tovk
