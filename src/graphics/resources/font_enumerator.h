/* The fonts in the resources of pages. */
#pragma once

#include "tovk/pd/fonts.h"

namespace tovk {

/* Calls `procedure` with null flags for each font of the page, its forms, patterns and annotations, until it
 * returns false. Damaged fonts are left out. */
void PDPageEnumFontResources(PDPage page, PDFontEnumProc procedure, void* clientData);

}  // namespace tovk
