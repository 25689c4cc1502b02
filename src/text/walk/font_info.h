/* Maps the character codes of a font to Unicode for a word finder. A code is resolved when it is first
 * shown: by the ToUnicode CMap, else by its glyph name or its character collection. The result is
 * normalized, expanded, classified and cached, so later uses cost one table lookup. */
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
  /* The characters that one code stands for. All but the first are kept in `others_`. */
  struct Meaning {
    Character first;
    uint32_t firstOther; /* index in others_ of the second character */
    uint16_t flags;      /* RunCharFlag bits */
    uint16_t count;      /* number of characters; 0 until the code is resolved */
  };

  /* If a CMap of the font cannot be read, the error is recorded on the document, and the codes that depend
   * on that CMap map to no text. */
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

  /* Returns the character's code in the finder's one-byte output encoding, if it has one. */
  std::optional<uint8_t> PDWordFontInfoOutputCode(const PDTextRunChar& character);

  /* Whether both hold glyphs of one font. Browsers split a variable font into Type 3 fonts of 255 glyphs,
   * which share its descriptor, so that nearly every word has several. */
  bool isOfSameFont(const PDWordFontInfo& other) const;
  bool isType0() const { return !names_; }
  bool hasToUnicode() const { return hasToUnicode_; }
  /* True for a simple font without ToUnicode. */
  bool readsByName() const { return names_ && !hasToUnicode_; }
  /* These two classify a code by its glyph name, for engine/legacy_engine.h. They are valid only if
   * readsByName(), and for codes already passed to meaningOf. */
  bool PDWordFontInfoIsSpaceCode(uint16_t code) const { return spaceCodes_[code & 0xFF]; }
  bool isPunctuationCode(uint16_t code) const { return punctuation_[code & 0xFF]; }

  /* How far the font's glyphs reach on each side of the baseline, in text space. */
  float ascent, descent;
  /* The size of an em in text space; not 1 for a Type 3 font whose FontMatrix leaves the scaling to the
   * font size. */
  float em = 1;
  uint64_t lastUse = 0; /* set by FontInfoCache, to find the least recently used record */

 private:
  using Page = std::array<Meaning, 256>;
  /* A cache of codes in the output encoding. The outer optional is empty until the entry is looked up; the
   * inner one is empty if the output encoding has no such code. */
  using OutputCodes = std::array<std::optional<std::optional<uint8_t>>, 256>;

  void readExtent();
  void coverStatedExtent();
  Meaning& slotOfLongCode(const ShownCode& shown);
  Meaning PDWordCodeToUnicode(const ShownCode& shown);
  ShownCode formerCode(ShownCode shown);
  String16 textByToUnicode(const ShownCode& shown) const;
  const CMapRef& PDWordFontInfoCollectionCMap();
  String16 textByCollection(const ShownCode& shown);
  String16 textByName(uint8_t code);
  void classifyByName(uint8_t code);
  std::optional<uint8_t> clientCodeOf(char32_t character);

  const PDWordFinderRec& finder_;
  const PDFont font_;
  const bool hasToUnicode_;
  const KelObj splitFont_; /* the descriptor of a Type 3 font, or null */
  std::optional<FontGlyphNames> names_;
  CMapRef textCMap_;
  /* The CMap from the font's CIDs to Unicode. Loaded on first use; holds null if there is none. */
  std::optional<CMapRef> collectionCMap_;

  Page oneByte_ = {};
  Vector<Vector<Meaning>> twoBytes_; /* indexed by a code's high byte, then its low byte */
  HashMap<uint64_t, Meaning> longer_;
  Vector<Character> others_;

  OutputCodes outputCodes_, unicodeOutputCodes_;
  /* The codes in a client's encoding of characters beyond Latin-1. Filled on first use. */
  HashMap<char32_t, std::optional<uint8_t>> clientCodes_;
  std::bitset<256> spaceCodes_, punctuation_;
};

/* A finder's cache of PDWordFontInfo, keyed by font. */
class FontInfoCache {
 public:
  /* Returns the font's record, creating it if needed. It is valid until the cache is trimmed. */
  PDWordFontInfo& PDWordFontInfoGet(const PDWordFinderRec& finder, PDFont font);
  /* Evicts the least recently used records when there are too many. Call it only between pages. */
  void PDWordFontInfoTrim();
  void PDWordFontInfoFreeAll() { records_.clear(); }

 private:
  HashMap<PDFont, std::unique_ptr<PDWordFontInfo>> records_;
  uint64_t useCounter_ = 0;
};

}  // namespace tovk
