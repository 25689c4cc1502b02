/* What the codes of a font mean to a word finder. Each code is worked out once, when it is first shown: by
 * the ToUnicode CMap, else by its glyph name or its character collection; then normalized, expanded and
 * classified. After that it costs one look into a table. */
#pragma once

#include <bitset>

#include "fonts/records/widths.h"
#include "text/engine/runs.h"
#include "text/walk/glyph_matching.h"

namespace tovk {

class PDWordFontInfo : public BXAlloc {
 public:
  struct Character {
    char32_t code;
    uint32_t classes;
  };
  struct Meaning {
    Character first;
    uint32_t firstOther; /* where the further characters stand */
    uint16_t flags;      /* RunCharFlag */
    uint16_t count;      /* of all characters; 0 until it is worked out */
  };

  /* A CMap that cannot be read is noted on the document, and its codes have no text. */
  PDWordFontInfo(const PDWordFinderRec& finder, PDFont font);

  const Meaning& meaningOf(const ShownCode& shown) {
    Meaning& meaning = shown.length == 1 ? oneByte_[shown.code & 0xFF] : slotOfLongCode(shown);
    if (meaning.count == 0) [[unlikely]]
      meaning = PDWordCodeToUnicode(shown);
    return meaning;
  }
  std::span<const Character> othersOf(const Meaning& meaning) const {
    return std::span(others_).subspan(meaning.firstOther, meaning.count - 1);
  }

  /* The code of a character of this font in the finder's one-byte encoding. */
  std::optional<uint8_t> PDWordFontInfoOutputCode(const PDTextRunChar& character);

  bool isType0() const { return !names_; }
  bool hasToUnicode() const { return hasToUnicode_; }
  /* A simple font without ToUnicode. */
  bool readsByName() const { return names_ && !hasToUnicode_; }
  /* Both are for the legacy engine, and for codes of such a font that were shown. */
  bool PDWordFontInfoIsSpaceCode(uint16_t code) const { return spaceCodes_[code & 0xFF]; }
  bool isPunctuationCode(uint16_t code) const { return punctuation_[code & 0xFF]; }

  /* How far its glyphs reach on both sides of the baseline, in text space. */
  float ascent, descent;
  float em = 1; /* in text space; the FontMatrix of a Type 3 font may leave the scaling to the font size */
  uint64_t lastUse = 0;

 private:
  using Page = std::array<Meaning, 256>;
  using OutputCodes =
      std::array<std::optional<std::optional<uint8_t>>, 256>; /* known? and then: is there one? */

  void readExtent();
  Meaning& slotOfLongCode(const ShownCode& shown);
  Meaning PDWordCodeToUnicode(const ShownCode& shown);
  String16 textByToUnicode(const ShownCode& shown) const;
  String16 textByCollection(const ShownCode& shown);
  String16 textByName(uint8_t code);
  void classifyByName(uint8_t code);

  const PDWordFinderRec& finder_;
  const PDFont font_;
  const bool hasToUnicode_;
  std::optional<FontGlyphNames> names_;
  CMapRef textCMap_;
  std::optional<CMapRef> collectionCMap_; /* looked for on first use */

  Page oneByte_ = {};
  Vector<Vector<Meaning>> twoBytes_; /* by the high byte, then by the low one */
  HashMap<uint64_t, Meaning> longer_;
  Vector<Character> others_;

  OutputCodes outputCodes_, unicodeOutputCodes_;
  std::bitset<256> spaceCodes_, punctuation_;
};

/* The records of a finder, by the fonts of its document. */
class FontInfoCache {
 public:
  /* Valid until the cache is trimmed. */
  PDWordFontInfo& PDWordFontInfoGet(const PDWordFinderRec& finder, PDFont font);
  /* Between pages: drops the records that were used longest ago, when there are too many. */
  void PDWordFontInfoTrim();
  void PDWordFontInfoFreeAll() { records_.clear(); }

 private:
  HashMap<PDFont, std::unique_ptr<PDWordFontInfo>> records_;
  uint64_t useCounter_ = 0;
};

}  // namespace tovk
