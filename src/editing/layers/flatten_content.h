/* Flattens the elements of one content stream: its containers and groups, but not what its forms hold. */
#pragma once

#include "content/elements/xobject.h"
#include "tovk/pdoc/types.h"

namespace tovk {

/* By the group states and the draw type. */
bool isDrawn(PDOCMD membership, PDOCContext context);

/* Judges all elements first, so that an element or a content that stands at two places is judged alike. */
class ContentFlattening {
 public:
  /* `insideVisible` spares elements without a membership when non-OC drawing is off. */
  ContentFlattening(PDEContent content, PDOCContext context, bool insideVisible);

  /* The forms and images that stay. Their OC entries are the caller's matter, since their streams are shared.
   */
  const Vector<PDEXObjectElement*>& xObjects() const { return xObjects_; }

  /* Deletes what is hidden, and takes the memberships off the other containers. Returns whether there were
   * any. */
  bool apply();

 private:
  struct Removal {
    PDEContent content;
    int32_t index;
    PDEContent onlyIfEmpty; /* of a plain container, which stays if a visible layer is left in it */
  };

  Vector<PDEXObjectElement*> xObjects_;
  Vector<Removal> removals_; /* in the order of the walk */
  Vector<PDEElement> visibleContainers_;
};

}  // namespace tovk
