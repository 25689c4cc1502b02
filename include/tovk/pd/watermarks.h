/* Watermarks: a picture or a line of text that becomes part of the contents of pages.
 *
 * Both functions make one form XObject, which all pages share. They raise kBXErrBadParameter for a NULL
 * record or a value out of range, and kBXErrNotPermitted when the document may not be modified. When one page
 * fails, those before it keep their watermark. Fields beyond a record's `size` count as 0.
 *
 * A watermark is not tagged. In a tagged document, put its form into a container with the tag Artifact
 * (tovk/pde/marked_content.h), or screen readers may read it on every page. */
#ifndef TOVK_PD_WATERMARKS_H
#define TOVK_PD_WATERMARKS_H

#include "tovk/pd/color_value.h"
#include "tovk/pd/types.h"
#include "tovk/pde/system_fonts.h"

typedef struct PDWatermarkParamsRec {
  uint32_t size;     /* sizeof(PDWatermarkParamsRec) */
  int32_t firstPage; /* counted from 0; kPDAllPages for all pages */
  int32_t lastPage;  /* gets the watermark too; may be kPDLastPage */
  BXBool onTop;      /* whether the watermark lies over the page's contents, and not under them */
  float scale;       /* 0 means 1 */
  float rotation;    /* in degrees, counterclockwise, on the page as it is shown */
  float opacity;     /* above 0, up to 1 for an opaque watermark; 0 means 1 */
  /* How far the watermark's center lies to the right of the center of the crop box, and above it, on the page
   * as it is shown. In units of the page. */
  BXFixed horizontalOffset, verticalOffset;
} PDWatermarkParamsRec;

typedef struct PDWatermarkTextParamsRec {
  uint32_t size;  /* sizeof(PDWatermarkTextParamsRec) */
  BXText text;    /* in reading order, also Hebrew and Arabic; Arabic letters are not joined */
  PDSysFont font; /* required; see PDFindSysFont */
  /* NULL: the font's default encoding, or glyph IDs if that lacks a character of the text. */
  PDSysEncoding encoding;
  BXFixed fontSize; /* in points; above 0 */
  PDColorValueRec color;
} PDWatermarkTextParamsRec;

/* Adds what `page`, of any document, shows within its crop box, without its annotations. Raises for a damaged
 * page: see the preference RepairContent (PDEPrefGet). */
TOVK_API void PDDocAddWatermarkFromPDPage(PDDoc doc, PDPage page, const PDWatermarkParamsRec* params);
/* Adds a line of text. A subset of the font is embedded, unless it is one of the standard 14 or its license
 * forbids that. To keep a file with many different texts small, save it with kPDSaveMergeFonts and
 * kPDSaveRemoveDuplicates. Raises kBXErrBadParameter for a NULL font, an empty text, and a character that the
 * font or the encoding lacks; kBXErrFontNotEmbeddable when the text cannot be shown without embedding such a
 * font. */
TOVK_API void PDDocAddWatermarkFromText(PDDoc doc, const PDWatermarkTextParamsRec* text,
                                        const PDWatermarkParamsRec* params);

#endif
