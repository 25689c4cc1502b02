/* The fonts of a document: their names, metrics, widths and encodings.
 *
 *     PDFont font = PDFontFromKelObj(fontDictionary);
 *     char name[128];
 *     PDFontGetName(font, name, sizeof name);
 *
 * A PDFont belongs to its document: it is never released, and stays valid until the document is closed or
 * read again with PDDocSync. It keeps what it has read of its dictionary, so later changes of the entries
 * show only after a save, when the file is opened again. Tables that were acquired from it stay valid until
 * they are given back. Every function here raises kBXErrBadParameter for anything that is not a font of an
 * open document, and for a NULL pointer unless its comment allows one. */
#ifndef TOVK_PD_FONTS_H
#define TOVK_PD_FONTS_H

#include "tovk/pd/types.h"

typedef struct PDFontRec* PDFont;

/* ---- Finding fonts ---- */

/* Returns the font of a font dictionary, the same one on every call; NULL when the dictionary's document was
 * not opened as a PDDoc. A missing Subtype is inferred from the other entries. Raises kBXErrBadFont when that
 * is impossible, when a Type 0 font has no descendant, and when a font has neither a name nor a program. */
TOVK_API PDFont PDFontFromKelObj(KelObj dictionary);
/* Returns the font dictionary; the null object for a font that stands in for a missing resource. */
TOVK_API KelObj PDFontGetKelObj(PDFont font);

enum { kPDFontOfForm = 1 /* a default resource of the interactive form or of one of its fields */ };
typedef struct PDFontFlags {
  uint32_t reserved;
  uint32_t flags; /* kPDFontOfForm */
} PDFontFlags;

/* Both callbacks return 0 to stop the enumeration. */
typedef BXBool (*PDFontEnumProc)(PDFont font, PDFontFlags* flags, void* clientData);
typedef BXBool (*PDLoadedFontEnumProc)(PDFont font, void* clientData);

/* Calls `procedure` once for each font in the resources of the pages `first` to `last` (or kPDLastPage), or
 * of all when `first` is kPDAllPages, with those of their forms, patterns and annotations. Damaged fonts and
 * pages are left out. `monitor` may be NULL. */
TOVK_API void PDDocEnumFonts(PDDoc doc, int32_t first, int32_t last, PDFontEnumProc procedure,
                             void* clientData, const BXProgressMonitorProcs* monitor, void* monitorData);
/* Calls `procedure` for each font that has been used or asked for so far, except for CIDFonts. */
TOVK_API void PDDocEnumLoadedFonts(PDDoc doc, PDLoadedFontEnumProc procedure, void* clientData);

/* ---- Name and kind ---- */

/* Copies the BaseFont, cut to `size` bytes with its terminator, and returns its full length. With a NULL
 * buffer it only returns the length. */
TOVK_API int32_t PDFontGetName(PDFont font, char* buffer, int32_t size);
/* Sets `name` to the BaseFont, decoded, and without a subset tag ("ABCDEF+") when `removeTag` is set. Does
 * nothing when `name` is NULL. */
TOVK_API void PDFontGetBXTextName(PDFont font, BXBool removeTag, BXText name);
/* Returns Type0, Type1, MMType1, Type3, TrueType, CIDFontType0, CIDFontType2, or what else the file says. */
TOVK_API BXAtom PDFontGetSubtype(PDFont font);
/* Returns whether the font descriptor has a font program; that of the CIDFont for a Type 0 font. */
TOVK_API BXBool PDFontIsEmbedded(PDFont font);

/* Returns the CIDFont of a Type 0 font. Raises kBXErrBadParameter for any other font. */
TOVK_API PDFont PDFontGetDescendantInt(PDFont font);
/* Returns the character collection as Registry-Ordering; the name Unknown for a font without one. */
TOVK_API BXAtom PDFontGetCIDSystemInfo(PDFont font);
/* Returns the Supplement of the character collection, or 0. */
TOVK_API int32_t PDFontGetCIDSystemSupplement(PDFont font);

/* ---- What draws the font ---- */

/* Returns whether the embedded program has been read, to draw or print with it. */
TOVK_API BXBool PDFontWasExtracted(PDFont font);
/* Returns whether a substitute was made up for the font when it was last drawn or printed. */
TOVK_API BXBool PDFontWasFauxed(PDFont font);

enum {
  kPDFontRealized = 1,           /* a font program has been chosen */
  kPDFontSubstitutionFailed = 2, /* no font program fits, so every code shows a bullet */
  /* The chosen program has another name than the font. Another name of the same standard font does not count:
   * Helvetica-Bold may show Arial,Bold. */
  kPDFontSubstituted = 4,
  kPDFontDefaultSubstitute = 8 /* the chosen program is the default substitute */
};
/* Returns those flags; 0 until the font is first drawn or printed. */
TOVK_API uint32_t PDFontGetRealizedFlags(PDFont font);

/* ---- Metrics ---- */

/* The Flags of a font descriptor. */
enum {
  kPDFontFixedPitch = 0x1,
  kPDFontSerif = 0x2,
  kPDFontSymbolic = 0x4,
  kPDFontScript = 0x8,
  kPDFontStandardEncoding = 0x10, /* only in the metrics of the standard fonts */
  kPDFontNonsymbolic = 0x20,
  kPDFontItalic = 0x40,
  kPDFontAllCap = 0x10000,
  kPDFontSmallCap = 0x20000,
  kPDFontForceBold = 0x40000
};

/* The first six bytes of the Panose string of a CIDFont. */
typedef struct PDFontPanose {
  uint8_t familyClass, familySubclass, familyKind, serifStyle, weight, proportion;
} PDFontPanose;

/* Lengths are in glyph units, 1000 to the em; the angle is in degrees. */
typedef struct PDFontMetrics {
  uint32_t flags;
  BXFixedRect fontBBox;
  int16_t missingWidth, stemV, stemH, capHeight, xHeight, ascent, descent, leading, maxWidth, avgWidth;
  int16_t italicAngle;
  PDFontPanose panose;
  /* For a CIDFontType2 without a program: how far its ascent lies above 88 % of the height from descent to
   * ascent, which is the usual top of CJK glyphs. 0 for other fonts. */
  int16_t cidShift;
  int16_t reserved;
} PDFontMetrics;

/* Fills the first `size` bytes of `metrics` from the font descriptor, with defaults for unusable values.
 * Raises kBXErrBadFont for a font that has no descriptor and is none of the 14 standard fonts. */
TOVK_API void PDFontGetMetrics(PDFont font, PDFontMetrics* metrics, size_t size);
/* Writes the flags and the numbers from missingWidth to italicAngle into the font descriptor, which is made
 * when there is none. The fontBBox is written only into a descriptor that lacks a FontBBox. Raises
 * kBXErrBadParameter for a Type 3 font, or when `size` is less than the record's. */
TOVK_API void PDFontSetMetrics(PDFont font, const PDFontMetrics* metrics, size_t size);
/* Gets the box around all glyphs, in glyph units. */
TOVK_API void PDFontGetBBox(PDFont font, BXFixedRect* box);
/* Gets the FontMatrix of a Type 3 font. Raises kBXErrBadParameter for any other font. */
TOVK_API void PDFontGetFontMatrix(PDFont font, BXFixedMatrix* matrix);
/* Fills 256 widths by code, in glyph units, and returns whether it found any. Of a Type 0 font it gives those
 * of the ASCII characters. */
TOVK_API BXBool PDFontGetWidths(PDFont font, int16_t* widths);

/* ---- Encodings ---- */

enum { kPDUnknownCharSet = 0, kPDStandardRomanCharSet = 1, kPDExpertCharSet = 2 };
/* Returns which glyphs the font has: one of the three values above. Symbolic fonts are unknown. */
TOVK_API int32_t PDFontGetCharSet(PDFont font);

enum {
  kPDBuiltInEncoding = -1, /* that of the font program */
  kPDMacRomanEncoding = 0,
  kPDMacExpertEncoding = 1,
  kPDWinAnsiEncoding = 2,
  kPDStandardEncoding = 3,
  kPDDocEncoding = 4,
  kPDFirstCustomEncoding = 5
};
/* Returns one of the values above, or a higher one for Differences or a CMap. Fonts of one document that have
 * the same index have the same Encoding. */
TOVK_API int32_t PDFontGetEncodingIndex(PDFont font);
/* Returns the Encoding entry when it is a name, else NULL. The library owns the text. */
TOVK_API const char* PDFontGetEncodingName(PDFont font);

/* Returns 256 glyph names by code, to be given back with PDFontEncodingArrayRelease; NULL for
 * kPDBuiltInEncoding. An entry is NULL or ".notdef" for a code without a name. It is also NULL for a
 * printable ASCII code that has its usual name, and for a code of MacExpertEncoding that has the same name in
 * the Expert encoding of PostScript. */
TOVK_API const char* const* PDFontAcquireEncodingArray(PDFont font);
/* Gives the array back. NULL is allowed. */
TOVK_API void PDFontEncodingArrayRelease(const char* const* names);
/* Returns the glyph names of PDFDocEncoding in the same form. The library owns them. */
TOVK_API const char* const* PDGetPDFDocEncoding(void);

enum { kPDUnmappedCode = 0xFFFF };
/* Returns the host code (or kPDUnmappedCode) of each of the 256 codes, to be given back with
 * PDFontXlateTableRelease; NULL for kPDBuiltInEncoding. The table is that of the Western host encoding; only
 * PDFontXlateToHost follows PDSetHostEncoding. */
TOVK_API const uint16_t* PDFontAcquireXlateTable(PDFont font);
/* Gives the table back. NULL is allowed. */
TOVK_API void PDFontXlateTableRelease(const uint16_t* table);
/* Translates `count` codes by that table, unmapped ones into spaces. Returns 0 when there is no table. */
TOVK_API BXBool PDFontXlateString(PDFont font, const uint8_t* codes, uint8_t* out, int32_t count);
/* Reorders 256 widths by font code into 256 by host code. */
TOVK_API void PDFontXlateWidths(PDFont font, const int16_t* widths, int16_t* out);

/* Translates a string shown in the font into the host encoding, by the font's ToUnicode CMap if it has one. A
 * CJK font without that CMap gives the code page of its own language instead, such as Shift-JIS. Writes at
 * most `size` bytes, without a terminator, and returns how many; with a NULL `out`, returns the size needed.
 * Raises kBXErrBadCMap or kBXErrNoCMap for a CMap that is damaged or missing. */
TOVK_API int32_t PDFontXlateToHost(PDFont font, const uint8_t* codes, int32_t length, uint8_t* out,
                                   int32_t size);
/* As PDFontXlateToHost, into UTF-16 with the high byte first. If the font has a ToUnicode CMap and the text
 * does not fit, writes what fits and returns the size needed, negated. In a simple font without that CMap, a
 * character that PDFDocEncoding lacks becomes a space; with kPDBuiltInEncoding or kPDMacExpertEncoding the
 * result is 0. */
TOVK_API int32_t PDFontXlateToUCS(PDFont font, const uint8_t* codes, int32_t length, uint8_t* out,
                                  int32_t size);

#endif
