/* Downloads fonts to a PostScript printer. A client of PDDocPrintPages usually sets its font callbacks so:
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
 * In the printer, a PDF font is represented by one or more PostScript fonts, its "components". A simple
 * font has one component, and keeps its character codes. A Type 0 font becomes CID-keyed fonts whose codes
 * are glyph numbers. At LanguageLevel 1, and when its program is a name-keyed CFF font, it becomes simple
 * fonts of 256 glyphs each.
 *
 * After each call that sends something, the client's `printerMemory` holds an estimate of the printer
 * memory that was used, in bytes. */
#ifndef TOVK_PD_FONT_DOWNLOAD_H
#define TOVK_PD_FONT_DOWNLOAD_H

#include "tovk/pd/printing.h"

/* Creates a context that remembers which fonts and glyphs a job has sent. Each job starts by emptying it.
 * `client` and its `params` must outlive the context. The caller frees it with
 * PDFontDownloadContextDestroy. Raises kBXErrBadParameter for NULL; returns NULL if out of memory. */
TOVK_API PDFontDownloadContext PDFontDownloadContextCreate(PrintClientRec* client);
/* Frees the context, and writes nothing. NULL is ignored. Must not be called while a job uses the context. */
TOVK_API void PDFontDownloadContextDestroy(PDFontDownloadContext context);

/* Downloads a font. A simple font is sent with the glyphs of all its codes. The glyphs of a Type 0 font
 * are sent later, by PDFontPSEmitGlyphsIncr. Outlines that were sent for another font are not sent again.
 * Returns 0 for a font that cannot or may not be sent, such as a Type 3 font, and 1 if the font was sent
 * or the settings leave it to the printer. Raises kBXErrBadParameter for NULL, and what writing to `stm`
 * raises. */
TOVK_API BXBool PDFontStreamPS(PDFont font, BXStm stm, PDFontDownloadContext context);

/* A bit of PDFontPSInputRun.flags: translate the codes, but send no glyphs. */
enum { kPDFontPSTranslateOnly = 0x1 };

struct PDFontPSInputRun {
  const uint8_t* bytes; /* codes of the PDF font */
  uint32_t length;
  const float* positions; /* NULL, or x and y for each byte; a glyph gets those of its code's first byte */
  uint32_t reserved;
  uint8_t flags;
};

struct PDFontPSOutputRun {
  uint8_t* bytes;
  uint32_t capacity;
  float* positions;          /* NULL, or x and y for each glyph */
  uint32_t positionCapacity; /* in pairs */
};

/* Translates the start of a run into the codes of one component, as far as the output has room, and sends
 * the glyphs that the printer lacks. Codes without a glyph are left out. The codes of a font that was not
 * downloaded stay as they are. `consumed` gets the number of input bytes read, `written` the number of
 * output bytes, `positionsWritten` the number of x and y pairs, and `component` the index of the
 * component. Returns 0 if the font is damaged, or if its CMap cannot read a code. Raises kBXErrBadParameter
 * for NULL, and what writing to `stm` raises. */
TOVK_API BXBool PDFontPSEmitGlyphsIncr(BXStm stm, PDFont font, const PDFontPSInputRun* input,
                                       PDFontPSOutputRun* output, uint32_t* consumed, uint32_t* written,
                                       uint32_t* positionsWritten, uint16_t* component,
                                       PrintClientRec* client);

/* A bit of PDFontPSComponent.flags: the component is a simple font, with codes of one byte. */
enum { kPDFontPSSimpleComponent = 0x1 };
/* Values of PDFontPSComponent.characterClass. */
enum { kPDFontPSSerif = 0, kPDFontPSSansSerif = 1, kPDFontPSRoundSansSerif = 2 };

typedef struct PDFontPSComponent {
  const char* fontName;   /* the component's name in the printer */
  const char* cmapName;   /* the name of its CMap; may be NULL for a simple font */
  const char* baseName;   /* the name of its CIDFont; may be NULL for a simple font */
  int16_t characterClass; /* the kind of typeface, for choosing a substitute CIDFont */
  uint8_t style;          /* the style to synthesize: 1 italic, 2 bold, 3 both */
  uint16_t used;          /* the job sets it when text selects the component */
  int32_t shift;          /* the baseline shift, in thousandths of the font size */
  uint32_t flags;
} PDFontPSComponent;

struct PDFontPSComponentList {
  int32_t count;
  BXBool downloaded;             /* a Type 0 font itself, not a substitute, was sent as CID-keyed fonts */
  PDFontPSComponent* components; /* owned by the context; valid until the next font operation */
};

/* Lists the components of a font, by the index that PDFontPSEmitGlyphsIncr returns. For a Type 0 font that
 * was not downloaded, they are the fonts that the printer must have. A simple font that was not downloaded
 * has no components, and `downloaded` is then left unchanged. Raises kBXErrBadParameter for NULL. */
TOVK_API void PDFontPSGetComponentFontList(PDFont font, PDFontPSComponentList* list, PrintClientRec* client);

/* Call this when a `restore` removes downloaded glyphs, so that each is sent again when next used. Writes
 * nothing, and does nothing for a NULL client or one without a context. */
TOVK_API void PDFontPSFlushIncrGlyphList(BXStm stm, PrintClientRec* client);

#endif
