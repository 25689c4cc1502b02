/* The fonts in the resources of pages. */
#pragma once

#include "tovk/pd/fonts.h"

namespace tovk {

/* Calls `procedure` for each font of the page and of its forms, patterns and annotations, until
 * `procedure` returns false. The flags argument of `procedure` is always null. Damaged fonts are left out. */
void PDPageEnumFontResources(PDPage page, PDFontEnumProc procedure, void* clientData);

/* As PDDocEnumFonts, for pages whose fonts cannot be those of the interactive form: its fields, which may be
 * many, are not searched. */
void enumFontsOutsideForm(PDDoc doc, int32_t first, int32_t last, PDFontEnumProc procedure, void* clientData);

}  // namespace tovk
