/* Matrices from a page's default user space to the page as it is displayed. PDPageGetDefaultMatrix and
 * PDPageGetFlippedMatrix, which use the crop box, are declared in tovk/pd/pages.h. */
#pragma once

#include "tovk/pd/pages.h"

namespace tovk {

/* Like PDPageGetDefaultMatrix and PDPageGetFlippedMatrix, but for the page box that the preferences select
 * for viewing (`area` 0) or for clipping (`area` 1). */
void PDPageGetViewDefaultMatrix(PDPage page, int32_t area, BXFixedMatrix* matrix);
extern "C" void PDPageGetViewFlippedMatrix(PDPage page, int32_t area, BXFixedMatrix* matrix);

/* Sets `matrix` to a counterclockwise rotation about the origin by the page's Rotate, so that content
 * drawn with it appears upright on the displayed page. Returns 0. If Rotate is not a multiple of 90, sets
 * the identity and returns -1. */
int32_t PDPageGetRotationMatrix(PDPage page, BXFixedMatrix* matrix);

/* Acquires the page of a page dictionary; the caller releases it. Returns null if the dictionary is damaged
 * or is no page of its document. */
PDPage acquirePageOf(KelObj dict);
/* The same, but also returns null on any other failure. */
PDPage PDPageAcquireFromKelObj(KelObj page) noexcept;

}  // namespace tovk
