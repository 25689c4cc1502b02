/* The BBox of a form whose content is replaced.
 *
 * A BBox crops the form: it may hide parts of the elements, which must stay hidden. So it only grows, and
 * only by elements that the form did not have. Where it grows, the elements that it cropped get the old one
 * as a clip. An element is recognized by its box, so one that has been moved or changed counts as new. */
#pragma once

#include "content/elements/form.h"

namespace tovk {

/* Returns the BBox that the form needs to show `content`, which is about to replace its present content, or
 * nothing if the BBox may stay. */
std::optional<PDEDoubleRect> boxForContent(const PDEFormRec& form, const PDEContentRec& content);

}  // namespace tovk
