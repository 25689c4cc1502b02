/* The parsed form of a font dictionary, used to measure, decode and draw text.
 *
 * A record is built once and keeps its address until its document closes, so a PDFont is a plain pointer
 * without reference counting. Expensive parts (encoding, widths, metrics, the font program) are loaded on
 * first use. The functions here do not validate their PDFont argument; the exported ones in
 * tovk/pd/fonts.h do. */
#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "fonts/error_codes.h"
#include "support/atoms.h"
#include "support/memory.h"
#include "tovk/pd/fonts.h"

namespace tovk {

struct PDFontEncodingRec; /* fonts/encodings/encoding_record.h */
class PDFontWidthsRec;    /* fonts/records/widths.h */
struct PDFontDescInfo;    /* fonts/records/metrics.h */
struct Type3Font;         /* fonts/records/type3.h */
class PDRealizedFont;     /* fonts/realization/realized_font.h */

enum FontFlag : uint32_t {
  /* Each of these five flags means that the encoding has no glyph for that code, so the code can be
   * treated as white space. */
  kFontLacksReturn = 0x1,
  kFontLacksLineFeed = 0x2,
  kFontLacksSpace = 0x4,
  kFontLacksTab = 0x20,
  kFontLacksNull = 0x40,
  kFontGapsAreFinal = 0x80, /* the flags above were compared with the font's ToUnicode and program */

  kFontSubstitutionFailed = 0x8,   /* see PDFontMarkSubstitutionFailed */
  kFontProgramFailed = 0x200,      /* the embedded program is damaged */
  kFontProgramIgnored = 0x400,     /* see PDFontSetEmbeddedFlag */
  kFontProgramRead = 0x800,        /* the embedded program has been read */
  kFontEmptyBBox = 0x2000,         /* a Type 3 font whose FontBBox is four zeros */
  kFontKnownEmbedded = 0x10000,    /* PDFontCheckEmbedded has returned true */
  kFontKnownNotEmbedded = 0x20000, /* PDFontCheckEmbedded has returned false */
  kFontFauxed = 0x40000,           /* drawn with a substitute that imitates the font */
  kFontDefaultSubstitute = 0x80000 /* drawn with the default font, since there is no substitute */
};

enum FontStyle : uint8_t { kFontItalic = 0x1, kFontBold = 0x2 };

/* Stored in fontBBox.left while a Type 3 font's box is unknown. */
inline constexpr BXFixed unsetBBoxMarker = 0x7FFFFFFE;
/* Stored in `script` and `toUnicodeScript` until they are first needed. */
inline constexpr int32_t scriptNotDetermined = -2;

}  // namespace tovk

struct PDFontRec : tovk::BXAlloc, tovk::NotCopied {
  PDFontRec(PDDoc owner, KelObj dictionary);
  ~PDFontRec();

  bool has(tovk::FontFlag flag) const { return (flags & flag) != 0; }
  void set(tovk::FontFlag flag, bool on = true) { flags = on ? flags | flag : flags & ~uint32_t{flag}; }
  bool isType0() const { return subtype == tovk::atoms::Type0; }
  bool isType3() const { return subtype == tovk::atoms::Type3; }
  bool isCIDFont() const {
    return subtype == tovk::atoms::CIDFontType0 || subtype == tovk::atoms::CIDFontType2;
  }
  std::string_view name() const { return baseFont; }
  /* The font that has the descriptor and the glyphs: the first descendant of a Type 0 font, else this one. */
  PDFontRec& glyphFont() { return descendants.empty() ? *this : *descendants[0]; }

  const PDDoc doc;
  KelObj fontDict;            /* the null object for a font made from a name alone */
  KelObj ownerResources = {}; /* Resources of the page or form in which the font was last enumerated */
  uint32_t tableIndex = 0;    /* the position in the document's font table */
  BXAtom subtype = tovk::atoms::Type1;
  /* Not an atom: those stay with the thread, and each new document has subset tags of its own. */
  tovk::String baseFont;
  BXAtom cidSystemInfo = tovk::atoms::Unknown;
  int32_t encodingIndex = kPDBuiltInEncoding;
  int32_t charSet = kPDUnknownCharSet;
  uint32_t flags = 0;           /* FontFlag bits */
  uint32_t descriptorFlags = 0; /* the descriptor's Flags, exactly as in the file */
  uint8_t styleBits = 0;        /* FontStyle, from the name and the descriptor */
  uint8_t realizedKind = 0;     /* the FontStyle that the realized font simulates */
  uint8_t substitutionCode = 0; /* see PDFontMarkSubstitutionFailed */
  int16_t wMode = 0;            /* 1 for vertical writing */
  int16_t missingWidth = 0;
  uint16_t tempFontCode = 0; /* 1 if the font was last printed with a TrueType font built from its outlines */
  BXFixedRect fontBBox = {}; /* in text space: 1 is the font size */
  int32_t script = tovk::scriptNotDetermined;
  int32_t toUnicodeScript = tovk::scriptNotDetermined;
  tovk::Vector<PDFont> descendants; /* CIDFonts; owned by the document's font table */
  tovk::String realizedName;

  /* The remaining members are created on first use. The encoding and widths records are also held by clients
   * that have acquired them. */
  std::shared_ptr<const tovk::PDFontEncodingRec> encodingRec, toUnicodeRec;
  std::shared_ptr<const tovk::PDFontWidthsRec> widthsRec;
  std::unique_ptr<tovk::PDFontDescInfo> descInfo;
  std::unique_ptr<tovk::Type3Font> type3;
  /* The glyph ID of each CID: nullopt until the CIDToGIDMap has been read, and null for Identity. */
  std::optional<std::shared_ptr<const tovk::Vector<uint16_t>>> cidToGid;
  tovk::PDRealizedFont* realized = nullptr; /* owned by the thread's table of realized fonts */
};

namespace tovk {

/* Raises badParameter unless `font` belongs to one of the thread's open documents. */
void PDFontValidate(PDFont font);
PDFontRec& checked(PDFont font);

inline PDDoc PDFontGetDoc(PDFont font) { return font->doc; }
inline uint32_t PDFontGetTableIndex(PDFont font) { return font->tableIndex; }
inline bool PDFontIsCIDFont(PDFont font) { return font->isCIDFont(); }
inline int PDFontGetCodeBytes(PDFont font) { return font->isType0() || font->isCIDFont() ? 2 : 1; }
/* Raises badParameter unless `font` is a Type 0 font with more than `index` descendants. */
PDFont PDFontGetDescendant(PDFont font, size_t index);

/* C linkage: plug-ins call these through a function table. */
extern "C" {
int16_t PDFontGetWMode(PDFont font);
uint8_t PDFontGetStyleBits(PDFont font);
int16_t PDFontGetDescendantCount(PDFont font);
}

/* ---- The box, in text space ---- */

inline BXFixedRect PDFontCopyBBox(PDFont font) { return font->fontBBox; }
inline void PDFontSetBBox(PDFont font, const BXFixedRect& box) { font->fontBBox = box; }
inline bool PDFontHasEmptyBBox(PDFont font) { return font->has(kFontEmptyBBox); }
/* Returns the font's bounding box; all zero while the box of a Type 3 font is not known. */
FloatRect PDFontGetFloatBBox(PDFont font);

/* ---- Entries of the dictionary ---- */

/* Returns the script (a Script of fonts/codes/collections.h) of the font's character collection; nullopt
 * unless that is one of the four standard CJK collections. */
std::optional<int32_t> PDFontGetCIDScript(PDFont font);

/* Returns the FontDescriptor, or that of the first descendant if a Type 0 font has none; else the null
 * object. */
KelObj PDFontGetFontDescriptor(PDFont font);
/* The Encoding when it is a name, else the empty atom. */
BXAtom PDFontGetEncodingNameAtom(PDFont font);
bool PDFontHasEmbeddedCMap(PDFont font);
bool PDFontHasToUnicode(PDFont font);
/* The Lang of the descriptor, or BXAtomNull. */
BXAtom PDFontGetLangAtom(PDFont font);

/* ---- The embedded program ---- */

/* Like PDFontIsEmbedded, but does not validate `font`. */
bool PDFontCheckEmbedded(PDFont font);
/* While `ignored` is true, a Latin text font is treated as not embedded. Returns the previous setting.
 * Nothing in the library calls it. */
bool PDFontSetEmbeddedFlag(PDFont font, bool ignored);
inline bool PDFontEmbeddedFlagIsSet(PDFont font) { return font->has(kFontProgramIgnored); }
/* Makes the next PDFontCheckEmbedded look at the font descriptor again. */
inline void forgetWhetherEmbedded(PDFont font) {
  font->flags &= ~(kFontKnownEmbedded | kFontKnownNotEmbedded);
}
/* Records that the embedded program has been read, for PDFontWasExtracted. */
inline void PDFontMarkExtracted(PDFont font) { font->set(kFontProgramRead); }

/* ---- Realization ---- */

/* Records the name under which the font was sent to the printer, if different from its own; an empty name
 * clears it. */
inline void PDFontSetRealizedFontName(PDFont font, std::string_view name) { font->realizedName = name; }
/* Adds cannotFindFont to the document's error list. Unless the font is a Latin text font, every code of
 * the font is then drawn with the default font's glyph for `code`. */
void PDFontMarkSubstitutionFailed(PDFont font, uint8_t code);
inline void PDFontClearSubstitutionFailed(PDFont font) { font->set(kFontSubstitutionFailed, false); }
/* After PDFontMarkSubstitutionFailed, returns the one code that is drawn in place of all others. Returns
 * nullopt if each code is drawn as itself. */
inline std::optional<uint8_t> PDFontGetRealizeResult(PDFont font) {
  return font->has(kFontSubstitutionFailed) ? std::optional(font->substitutionCode) : std::nullopt;
}

/* ---- Subsets ---- */

/* Whether a name starts with six capitals and a plus sign. */
bool hasSubsetTag(std::string_view name);
std::string_view withoutSubsetTag(std::string_view name);
/* Returns the first name with a subset tag in the font dictionary, its descendant or its descriptor; empty if
 * there is none. The text is valid as long as the document. */
std::string_view PDFontDictFindSubsetTag(KelObj dictionary);
inline bool PDFontDictHasSubsetTag(KelObj dictionary) { return !PDFontDictFindSubsetTag(dictionary).empty(); }
inline bool PDFontIsSubset(PDFont font) { return PDFontDictHasSubsetTag(font->fontDict); }

}  // namespace tovk
