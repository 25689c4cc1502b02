/* Where content elements lie on the page. `toPage` is the combined matrix of the enclosing forms, as
 * walkElements (content/element_walk.h) gives it. */
#pragma once

#include "content/geometry.h"
#include "tovk/pde/objects.h"

namespace tovk {

/* Returns the matrix from the character's text space, at a font size of 1, to page space. */
PDEDoubleMatrix WXETextGetCharMatrix(PDEText text, int32_t character, const PDEDoubleMatrix& toPage);
/* The character's font size on the page, measured at a right angle to its baseline. Nothing in the library
 * calls it. */
BXFixed WXETextGetCharSize(PDEText text, int32_t character, const PDEDoubleMatrix& toPage);

/* Returns the bounding box, in page space, of all elements of `content`, which may be null. Text is
 * measured character by character. */
BXFixedRect WXEGetBBox(PDEContent content, const PDEDoubleMatrix& toPage);

}  // namespace tovk
