/* System encodings: how the codes of a PDEFont's text are read, apart from any document. They are PDE objects
 * of type kPDESysEncoding. */
#ifndef TOVK_PDE_SYSTEM_ENCODINGS_H
#define TOVK_PDE_SYSTEM_ENCODINGS_H

#include "tovk/pde/objects.h"

typedef struct PDSysEncodingRec* PDSysEncoding;

/* Code pages have their Windows numbers (1252, 932 and so on), except for these. */
enum {
  kPDCodePageWinSymbol = 99999,
  kPDCodePageSymbol = -999,
  kPDCodePageMacRoman = -10000,
  kPDCodePageMacJapanese = -9999,
  kPDCodePageMacSimplifiedChinese = -9998,
  kPDCodePageMacKorean = -9997,
  kPDCodePageMacTraditionalChinese = -9996
};

/* Creates a one-byte encoding. `baseName` is WinAnsiEncoding, MacRomanEncoding or MacExpertEncoding, or
 * BXAtomNull for the font's built-in encoding. `differences` is NULL, or 256 glyph names that replace those
 * of the base, NULL where a code keeps its name; they are copied. */
TOVK_API PDSysEncoding PDSysEncodingCreateFromBaseName(BXAtom baseName, const char* const* differences);
/* Creates the multi-byte encoding of a predefined CMap, such as Identity-H or UniJIS-UTF16-H. Raises
 * kBXErrBadParameter for BXAtomNull, and kBXErrNoCMap when the CMap is not installed. */
TOVK_API PDSysEncoding PDSysEncodingCreateFromCMapName(BXAtom cmapName);
/* Creates the encoding of a code page; `wMode` is 1 for vertical writing, else 0. 1252, Mac Roman and the
 * symbol pages give simple fonts; the other Windows and Macintosh pages count as multi-byte, and give Type 0
 * fonts with Identity-H. Raises kBXErrBadParameter for the numbers 0 and -1. */
TOVK_API PDSysEncoding PDSysEncodingCreateFromCodePage(int32_t codePage, int16_t wMode);

/* Returns 1 for vertical writing, 0 for horizontal. */
TOVK_API int16_t PDSysEncodingGetWMode(PDSysEncoding encoding);
/* Returns whether the encoding is the CMap Identity-H or Identity-V. */
TOVK_API BXBool PDSysEncodingIsIdentity(PDSysEncoding encoding);
/* Whether a font with this encoding is a Type 0 font. */
TOVK_API BXBool PDSysEncodingIsMultiByte(PDSysEncoding encoding);

#endif
