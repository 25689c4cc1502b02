/* From a page's default user space to the page as it is displayed. The two exported functions, which use the
 * crop box, are in tovk/pd/pages.h. */
#pragma once

#include "tovk/pd/pages.h"

namespace tovk {

/* As PDPageGetDefaultMatrix and PDPageGetFlippedMatrix, for the viewing area (0) or the clipping area (1). */
void PDPageGetViewDefaultMatrix(PDPage page, int32_t area, BXFixedMatrix* matrix);
extern "C" void PDPageGetViewFlippedMatrix(PDPage page, int32_t area, BXFixedMatrix* matrix);

/* Turns counterclockwise about the origin by the page's Rotate, which keeps a mark upright on the displayed
 * page. Returns 0; for a rotation that is no quarter turn, -1 and the identity. */
int32_t PDPageGetRotationMatrix(PDPage page, BXFixedMatrix* matrix);

/* Acquires the page of a page dictionary; the caller releases it. Returns null on any failure. */
PDPage PDPageAcquireFromKelObj(KelObj page) noexcept;

}  // namespace tovk
