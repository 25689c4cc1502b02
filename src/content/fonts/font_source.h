/* What a font has once it knows a system font: the objects of the font layer that find and measure glyphs.
 *
 * Text has two forms. A client gives it in the system encoding; runs and content streams hold the codes of
 * the font dictionary. They are the same except where `convertsText` is true. */
#pragma once

#include "content/fonts/font.h"
#include "content/fonts/system/font.h"
#include "frame/bindings/gv.h"

namespace tovk {

/* Of every glyph of a new vertical font, in thousandths of the font size. */
inline constexpr int32_t verticalAdvance = -1000;

/* The number of the font layer's encoding for UTF-16BE. */
inline constexpr int predefinedUnicode = 12;

/* At 1000 units to the em. All are empty for a program that cannot be read. */
struct PDEFontInstances {
  CGVFontInstance instance;           /* in the font's writing mode */
  CGVFontInstance horizontalInstance; /* only of vertical fonts */
  CGVTranslator translator;           /* from glyphs to codes of the system encoding */
};

struct PDEFontSource : BXAlloc, PDEFontInstances {
  explicit PDEFontSource(PDSysFontRec& sysFont) : sysFont(&sysFont) {}

  const SysFontRef sysFont;
  bool madeTheFont = false;               /* false when it was attached to an existing dictionary */
  bool suppliesWidths = false;            /* the dictionary's widths are, or will be, those of the instance */
  Vector<FontRef> components;             /* of a composite font */
  Map<uint32_t, String16> glyphToUnicode; /* by code: what the client has said that it stands for */
};

inline bool isFromSysFont(const PDEFontRec& font) { return font.source && font.source->madeTheFont; }
inline bool convertsText(const PDEFontRec& font) {
  return font.createFlags & kPDEFontCreateTwoByteCodes || (font.isComposite() && font.source);
}
/* Whether the dictionary's codes are glyph IDs, or the CIDs of a CID-keyed program. */
inline bool PDEFontUsesTwoByteCodes(const PDEFontRec& font) { return font.reader.isIdentity(); }

inline bool isBuiltIn(const PDSysEncodingRec& encoding) {
  return encoding.encodingKind == PDSysEncodingKind::builtIn && !encoding.differences;
}

/* For a font with these create flags and writing mode. */
PDEFontInstances PDEFontSetupInstances(const PDSysFontRec& sysFont, PDSysEncodingRec& encoding,
                                       uint32_t createFlags, bool vertical);
/* The Encoding entry for a font with these create flags. */
KelObj encodingEntryOf(const PDSysEncodingRec& encoding, uint32_t createFlags, KelDoc doc);

/* The font's system font, or one made from its embedded program, which it keeps; null when there is none. */
PDSysFontRec* PDEFontFindSysFont(PDEFontRec& font);
/* Raises badParameter when there is none. */
const gv::FontInstance& PDEFontGetFontInstance(const PDEFontRec& font);
/* Raises badParameter unless the font is a composite that has this component. */
PDEFontRec& PDEFontGetComponent(const PDEFontRec& font, size_t index);

/* ---- Codes and glyphs (glyphs.cpp). The font must have an instance. ---- */

/* The upper half of a composite font's glyph is the index of its component. */
inline constexpr int componentShift = 16;

struct GivenGlyph {
  std::string_view bytes; /* at least one */
  uint32_t glyph;
};
/* Takes the next code off a client's `text`, which is not empty. */
GivenGlyph nextGlyph(const PDEFontRec& font, std::string_view& text);
/* The glyph of a code of the dictionary; 0 for none. */
uint32_t glyphOf(const PDEFontRec& font, const PDEFontCode& code);
/* The horizontal advance, in whole thousandths of the font size. */
int32_t PDEFontGlyphWidth(const PDEFontRec& font, uint32_t glyph);

/* A client's text as codes of the dictionary. Any font will do but a composite. */
String dictionaryCodes(PDEFontRec& font, std::string_view text);
/* The code that a client gives for a glyph; empty when the encoding has none. */
String givenCodeOf(const PDEFontRec& font, uint32_t glyph);
/* Characters as a client's text; nothing when the font or its encoding lacks one. */
std::optional<String> encodeText(const PDEFontRec& font, std::u16string_view characters);

}  // namespace tovk
