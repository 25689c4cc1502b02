/* The font procedures that a client of PDDocPrintPages usually gives it:
 *
 *     static BXBool download(BXStm stm, PDFont font, PrintClientRec* client, uint32_t flags) {
 *       return PDFontStreamPS(font, stm, client->fontDownloadContext);
 *     }
 *     ...
 *     client.fontDownloadContext = PDFontDownloadContextCreate(&client);
 *     client.downloadFontProc = download;
 *     client.emitGlyphsProc = PDFontPSEmitGlyphsIncr;
 *     client.componentFontListProc = PDFontPSGetComponentFontList;
 *     client.flushGlyphListProc = PDFontPSFlushIncrGlyphList;
 *
 * A font reaches the printer as components: PostScript fonts of one-byte codes, with up to 256 glyphs each.
 */
#ifndef TOVK_PD_FONT_DOWNLOAD_H
#define TOVK_PD_FONT_DOWNLOAD_H

#include "tovk/pd/printing.h"

/* Remembers what one job has sent. Raises kBXErrBadParameter for NULL; returns NULL without memory. */
TOVK_API PDFontDownloadContext PDFontDownloadContextCreate(PrintClientRec* client);
TOVK_API void PDFontDownloadContextDestroy(PDFontDownloadContext context);

/* Sends a simple font with the glyphs of its codes; those of a Type 0 font follow as they are used. Returns 0
 * for a font that cannot or may not be sent, and 1 also for a standard font that the job's settings leave to
 * the printer. */
TOVK_API BXBool PDFontStreamPS(PDFont font, BXStm stm, PDFontDownloadContext context);

enum { kPDFontPSTranslateOnly = 0x1 };

struct PDFontPSInputRun {
  const uint8_t* bytes; /* codes of the PDF font */
  uint32_t length;
  const float* positions; /* NULL, or x and y for each byte; those of a code's first byte count */
  uint32_t reserved;
  uint8_t flags;
};

struct PDFontPSOutputRun {
  uint8_t* bytes;
  uint32_t capacity;
  float* positions;          /* NULL, or x and y for each glyph */
  uint32_t positionCapacity; /* in pairs */
};

/* Translates the start of a run into the codes of one component, as far as the output has room, and sends the
 * glyphs that the printer lacks. Codes without a glyph are left out. The codes of a font that was not
 * streamed stay as they are. Returns 0 when it fails. */
TOVK_API BXBool PDFontPSEmitGlyphsIncr(BXStm stm, PDFont font, const PDFontPSInputRun* input,
                                       PDFontPSOutputRun* output, uint32_t* consumed, uint32_t* written,
                                       uint32_t* positionsWritten, uint16_t* component,
                                       PrintClientRec* client);

enum { kPDFontPSSimpleComponent = 0x1 };

typedef struct PDFontPSComponent {
  const char* fontName; /* by which the page selects it */
  const char* cmapName; /* NULL for a simple font */
  const char* baseName;
  int16_t characterClass;
  uint8_t style;
  uint16_t used;
  int32_t shift;
  uint32_t flags;
} PDFontPSComponent;

struct PDFontPSComponentList {
  int32_t count;
  BXBool downloaded;             /* the font was streamed, even if it has no component yet */
  PDFontPSComponent* components; /* valid until the context next sends or forgets something */
};

TOVK_API void PDFontPSGetComponentFontList(PDFont font, PDFontPSComponentList* list, PrintClientRec* client);

/* The printer has forgotten the glyphs that were sent as they were used. */
TOVK_API void PDFontPSFlushIncrGlyphList(BXStm stm, PrintClientRec* client);

#endif
