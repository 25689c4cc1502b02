/* System encodings: the part of a PDEFont that says how codes are read. An encoding can be written as the
 * Encoding entry of a font dictionary, and converted to the font layer's encoding to look up glyphs in a
 * system font. It is immutable. */
#pragma once

#include "content/object.h"
#include "fonts/codes/code_reader.h"
#include "platform/fonts/encoding.h"
#include "support/atoms.h"
#include "tovk/pde/system_fonts.h"

namespace tovk {

enum class PDSysEncodingKind { builtIn = 1, baseName, cmapName, cmapStream, codePage };

/* A character collection; the default is none. */
struct CIDSystemInfo {
  BXAtom registry = BXAtomNull, ordering = BXAtomNull;
  int32_t supplement = -1;

  /* Whether this is one of the PDF standard's predefined collections Japan1, GB1, Korea1 and CNS1. */
  bool isStandardCJK() const;
};
/* Returns the collection with this ordering in the registry of the PDF standard's predefined collections. */
CIDSystemInfo standardCollection(std::string_view ordering, int32_t supplement);

using SysEncodingRef = PDERef<PDSysEncodingRec>;

}  // namespace tovk

struct PDSysEncodingRec final : PDEObjectRec {
  static constexpr PDEType kind = kPDESysEncoding;
  explicit PDSysEncodingRec(tovk::PDSysEncodingKind encodingKind)
      : PDEObjectRec(kind), encodingKind(encodingKind) {}

  void threadStops() noexcept override {
    differences.reset();
    glyphNames.reset();
  }
  bool isIdentity() const {
    return cmapName == tovk::atoms::Identity_H || cmapName == tovk::atoms::Identity_V;
  }

  const tovk::PDSysEncodingKind encodingKind;
  BXAtom baseEncoding = BXAtomNull;
  std::unique_ptr<tovk::GlyphNameTable> differences; /* null for none; the names are interned, not owned */
  std::unique_ptr<tovk::GlyphNameTable> glyphNames;  /* the cache of PDSysEncodingGetGlyphNames */
  BXAtom cmapName = BXAtomNull;
  tovk::CMapRef cmap;
  int32_t codePage = -1;
  /* For a code page: the one-byte encoding that stands for it in a font dictionary, or null. */
  tovk::SysEncodingRef base;
  tovk::CIDSystemInfo collection;
  bool isVertical = false;
  bool isMultiByte = false;
  bool isUnicode = false; /* true for a UCS-2 or UTF-16 CMap */
};

namespace tovk {

/* To create an encoding from a name or a code page, library code calls the exported functions:
 * `SysEncodingRef::adopt(PDSysEncodingCreateFromCMapName(name))`. */

/* Creates an encoding from the Encoding entry of a simple font. Raises badParameter unless `entry` is
 * null, a name or a dictionary. */
SysEncodingRef PDSysEncodingCreateFromKelObj(KelObj entry);
/* Creates an encoding from an embedded CMap; returns null for the null object. Raises noCMap for a stream
 * that is no CMap, badCMap for a damaged one. */
SysEncodingRef PDSysEncodingCreateFromCMapStream(KelObj stream);
/* Creates an encoding from the Encoding entry of the font's dictionary. Raises the errors of the two
 * functions above. */
SysEncodingRef PDSysEncodingCreateFromPDEFont(const PDEFontRec& font);

inline bool PDSysEncodingIsUnicode(const PDSysEncodingRec& encoding) { return encoding.isUnicode; }
inline bool PDSysEncodingHasCJKCollection(const PDSysEncodingRec& encoding) {
  return encoding.collection.isStandardCJK();
}
inline CIDSystemInfo PDSysEncodingGetCIDSystemInfo(const PDSysEncodingRec& encoding) {
  return encoding.collection;
}

struct EncodingNameAndDifferences {
  BXAtom name;                       /* the name of the base encoding or the CMap; BXAtomNull for none */
  const GlyphNameTable* differences; /* null for none */
};
EncodingNameAndDifferences PDSysEncodingGetNameAndDifferences(const PDSysEncodingRec& encoding);

/* Raises badParameter for an encoding that is no CMap. */
const CMapRef& PDSysEncodingGetCMap(const PDSysEncodingRec& encoding);
/* Returns the glyph names of the base encoding (StandardEncoding by default) with the differences applied,
 * and ".notdef" for unused codes. Built on first use. Null for CMaps and code pages. */
const GlyphNameTable* PDSysEncodingGetGlyphNames(PDSysEncodingRec& encoding);

/* Returns, for each code, the glyph name from the font program's built-in encoding, overridden by
 * `encoding.differences`. Viewers read an Encoding without BaseEncoding in this way, so we measure and
 * embed the glyphs that they will show.
 *
 * Returns nullopt if `encoding` is not of the built-in kind, or if there is no font with built-in glyph
 * names. */
std::optional<gv::GlyphNames> builtInNames(const PDSysEncodingRec& encoding, const PDSysFontRec* font);

/* The Encoding entry for a font dictionary of `doc`. The null object for the built-in encoding without
 * differences, and for an embedded CMap. */
KelObj PDSysEncodingMakeKelObj(const PDSysEncodingRec& encoding, KelDoc doc);

/* Converts `encoding` to the font layer's encoding, for looking up glyphs in `font`. `font` may be null.
 * Returns null for an embedded CMap, and for a Unicode CMap with a TrueType font that has no Unicode cmap.
 * Raises badParameter for a code page that the font lacks. */
gv::EncodingRef PDSysEncodingAcquireGVEncoding(PDSysEncodingRec& encoding, const PDSysFontRec* font);

}  // namespace tovk
