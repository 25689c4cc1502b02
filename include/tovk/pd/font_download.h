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
 * A font reaches the printer as components. A simple font has one, and keeps its codes. A Type 0 font becomes
 * CID-keyed fonts whose codes are glyph numbers, or at LanguageLevel 1 simple fonts of 256 glyphs each.
 *
 * After each call that sends something, the client's `printerMemory` tells about how much it took. */
#ifndef TOVK_PD_FONT_DOWNLOAD_H
#define TOVK_PD_FONT_DOWNLOAD_H

#include "tovk/pd/printing.h"

/* Makes a context that remembers what a job has sent; each job empties it. `client` and its `params` must
 * outlive it. The caller frees it with PDFontDownloadContextDestroy. Raises kBXErrBadParameter for NULL;
 * returns NULL without memory. */
TOVK_API PDFontDownloadContext PDFontDownloadContextCreate(PrintClientRec* client);
/* Frees the context, and writes nothing. NULL is ignored. Not while a job uses it. */
TOVK_API void PDFontDownloadContextDestroy(PDFontDownloadContext context);

/* Sends a simple font with the glyphs of its codes; those of a Type 0 font follow as they are used. Outlines
 * that the printer has got for another font are not sent again. Returns 0 for a font that cannot or may not
 * be sent, such as a Type 3 font, and 1 also for a font that the settings leave to the printer. Raises
 * kBXErrBadParameter for NULL, and what writing to `stm` raises. */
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
 * streamed stay as they are. `consumed` and `written` get bytes, `positionsWritten` pairs. Returns 0 for
 * codes that the font's CMap cannot read. Raises kBXErrBadParameter for NULL, and what writing to `stm`
 * raises. */
TOVK_API BXBool PDFontPSEmitGlyphsIncr(BXStm stm, PDFont font, const PDFontPSInputRun* input,
                                       PDFontPSOutputRun* output, uint32_t* consumed, uint32_t* written,
                                       uint32_t* positionsWritten, uint16_t* component,
                                       PrintClientRec* client);

enum { kPDFontPSSimpleComponent = 0x1 }; /* flags: its codes have one byte */
enum { kPDFontPSSerif = 0, kPDFontPSSansSerif = 1, kPDFontPSRoundSansSerif = 2 }; /* characterClass */

typedef struct PDFontPSComponent {
  const char* fontName;   /* under which the printer has it */
  const char* cmapName;   /* with which it is composed; may be NULL for a simple font */
  const char* baseName;   /* of its CID font; the same */
  int16_t characterClass; /* for a printer that has to choose another CID font */
  uint8_t style;          /* to be imitated: 1 italic, 2 bold, 3 both */
  uint16_t used;          /* the job sets it when text selects the component */
  int32_t shift;          /* of its baseline, in thousandths of the font size */
  uint32_t flags;
} PDFontPSComponent;

struct PDFontPSComponentList {
  int32_t count;
  BXBool downloaded;             /* a Type 0 font went as CID-keyed fonts, and no substitute in its place */
  PDFontPSComponent* components; /* the context's; valid until it next sends or forgets something */
};

/* Lists the components of a font, by the index that PDFontPSEmitGlyphsIncr returns. For a Type 0 font that
 * was not streamed they are the fonts that the printer would need. Any other such font has none, and
 * `downloaded` then stays as it is. Raises kBXErrBadParameter for NULL. */
TOVK_API void PDFontPSGetComponentFontList(PDFont font, PDFontPSComponentList* list, PrintClientRec* client);

/* Call it when a `restore` takes glyphs away: each is then sent again when it is next used. It writes
 * nothing, and does nothing for a NULL client or one without a context. */
TOVK_API void PDFontPSFlushIncrGlyphList(BXStm stm, PrintClientRec* client);

#endif
