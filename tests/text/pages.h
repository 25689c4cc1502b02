/* Pages of text for the tests, and their words as UTF-8. */
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "document/pages/page.h"
#include "document/pdf.h"
#include "raises.h"
#include "support/text/unicode.h"
#include "tovk/tovk.h"

namespace tovk {

using Objects = std::map<int, std::string>;

inline std::string streamOf(const std::string& data, const std::string& entries = "") {
  return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>\nstream\n" + data + "\nendstream";
}

struct TextPageParts {
  std::string catalog, page, resources, fonts;
  Objects objects; /* from 10 on */
};

/* One page of 600 by 800. /F is Courier. /U and the vertical /V take UTF-16 for their codes, each half as
 * wide as it is high. The text starts at (100, 700) in /F, 10 high, with lines 12 apart. */
inline Objects onePage(const std::string& text, TextPageParts parts = {}) {
  const auto unicodeFont = [](const std::string& encoding) {
    return "<</Type/Font/Subtype/Type0/BaseFont/U/Encoding/" + encoding +
           "/ToUnicode 6 0 R/DescendantFonts[5 0 R]>>";
  };
  Objects objects = {
      {1, "<</Type/Catalog/Pages 2 0 R" + parts.catalog + ">>"},
      {2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"},
      {3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents 4 0 R" + parts.page + "/Resources<<" +
              parts.resources + "/Font<</F 7 0 R/U" + unicodeFont("Identity-H") + "/V" +
              unicodeFont("Identity-V") + parts.fonts + ">>>>>>"},
      {4, streamOf("BT/F 10 Tf 12 TL 100 700 Td " + text + " ET")},
      {5,
       "<</Type/Font/Subtype/CIDFontType2/BaseFont/U/DW 500/CIDSystemInfo<</Registry(X)/Ordering(Y)"
       "/Supplement 0>>/FontDescriptor<</Type/FontDescriptor/FontName/U/Flags 4/FontBBox[0 -2400 1000 "
       "3100]>>>>"},
      {6,
       streamOf(
           "begincmap 1 begincodespacerange <0000> <FFFF> endcodespacerange 4 beginbfrange "
           "<0020> <00FF> <0020> <0370> <08FF> <0370> <0E00> <0EFF> <0E00> <3000> <30FF> <3000> endbfrange "
           "4 beginbfchar <0001> <D83DDE00> <0002> <002E002E002E> <0003> <FEFB> <2212> <2212> endbfchar "
           "endcmap")},
      {7, "<</Type/Font/Subtype/Type1/BaseFont/Courier/Encoding/WinAnsiEncoding>>"}};
  objects.merge(parts.objects);
  return objects;
}

inline std::string toUTF8(std::string_view utf16) {
  return std::string(std::string_view(writeUnicode(readUnicode(utf16, kBXTextUTF16BE), kBXTextUTF8)));
}

inline std::string textOf(PDWord word) {
  BXText text = BXTextNew();
  PDWordGetBXText(word, 0xFFFFFFFF, text);
  const Owned<char> utf8(static_cast<char*>(BXTextGetUnicodeCopy(text, kBXTextUTF8)));
  BXTextDestroy(text);
  return utf8.get();
}

/* Appends to a string: the word, then a line feed, a space, or "|" when the next one touches it. */
inline BXBool appendWord(PDWordFinder, PDWord word, int32_t, void* text) {
  const char separator = PDWordGetAttrEx(word, 1) & kPDWordLastOnLine         ? '\n'
                         : PDWordGetAttrEx(word, 2) & kPDWordBeforeSpaceOrGap ? ' '
                                                                              : '|';
  *static_cast<std::string*>(text) += textOf(word) + separator;
  return true;
}

class Finder {
 public:
  explicit Finder(PDDoc doc, int16_t version = 0, PDWordFinderOptionsRec options = {}, bool unicode = true) {
    options.size = sizeof options;
    finder_ = PDDocCreateWordFinderEx(doc, version, unicode, &options);
  }
  ~Finder() { PDWordFinderDestroy(finder_); }
  Finder(const Finder&) = delete;
  operator PDWordFinder() const { return finder_; }

  /* Of the visible words, without the last separator. */
  std::string text(int32_t page = 0) const {
    std::string all;
    PDWordFinderEnumVisibleWords(finder_, page, nullptr, appendWord, &all);
    return all.substr(0, all.size() - 1);
  }

  /* Of the first page, valid until it is read again. */
  std::vector<PDWord> words(bool byPlace = false) const {
    PDWord first, *xyTable = nullptr, *orderTable = nullptr;
    int32_t count;
    PDWordFinderAcquireWordList(finder_, 0, &first, &xyTable, &orderTable, &count);
    PDWordFinderReleaseWordList(finder_);
    PDWord* table = byPlace ? xyTable : orderTable;
    return {table, table + count};
  }

 private:
  PDWordFinder finder_;
};

inline std::string textOfPage(const std::string& text, const TextPageParts& parts = {}, int16_t version = 0,
                              const PDWordFinderOptionsRec& options = {}) {
  const TestDoc doc(onePage(text, parts));
  return Finder(doc, version, options).text();
}

/* The x of the top left and of the bottom right corner, rounded. */
inline std::pair<int, int> extentOf(const BXFixedQuad& quad) {
  return {(quad.p0.h + 0x8000) >> 16, (quad.p3.h + 0x8000) >> 16};
}

inline const TextPageParts twoLayers = {
    .catalog = "/OCProperties<</OCGs[10 0 R 11 0 R]/D<</OFF[10 0 R]>>>>",
    .resources = "/Properties<</Off 10 0 R/On 11 0 R>>",
    .objects = {{10, "<</Type/OCG/Name(off)>>"}, {11, "<</Type/OCG/Name(on)>>"}}};

}  // namespace tovk
