/* Where elements of a content lie on the page. `toPage` is the matrix of the enclosing forms, as the walk of
 * content/element_walk.h gives it. */
#pragma once

#include "content/geometry.h"
#include "tovk/pde/objects.h"

namespace tovk {

/* From the space of a character, with a font size of 1, to the page. */
PDEDoubleMatrix WXETextGetCharMatrix(PDEText text, int32_t character, const PDEDoubleMatrix& toPage);
/* The character's font size on the page, measured at a right angle to its baseline. */
BXFixed WXETextGetCharSize(PDEText text, int32_t character, const PDEDoubleMatrix& toPage);

/* Around all elements of the content, which may be null. Text counts character by character. */
BXFixedRect WXEGetBBox(PDEContent content, const PDEDoubleMatrix& toPage);

}  // namespace tovk
