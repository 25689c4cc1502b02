/* The text of a selection, style by style, with the spaces and line breaks between its words. */
#include <algorithm>
#include <bitset>
#include <utility>

#include "support/errors.h"
#include "support/geometry/fixed_geometry.h"
#include "support/text/host_encodings.h"
#include "support/text/unicode.h"
#include "text/selection/selection.h"

using namespace tovk;

namespace {

using ByteMarks = std::bitset<longestWord + 1>;
/* Maps the number of each selected word to the set of its selected bytes. */
using PDTextSelectHiliteSet = Map<uint32_t, ByteMarks>;

constexpr std::string_view nothing = "", space = " ", lineBreak = "\r\n";

int64_t heightOf(const BXFixedRect& box) { return int64_t{box.top} - box.bottom; }

/* Returns whether the vertical middle of the shorter word lies above or below the taller word. */
bool PDTextSelectWordsOnDifferentLines(const PDWordRec& a, const PDWordRec& b) {
  BXFixedRect lower = PDWordGetNthBoxUpright(a), taller = PDWordGetNthBoxUpright(b);
  if (heightOf(taller) < heightOf(lower)) std::swap(lower, taller);
  const int64_t middle = (int64_t{lower.top} + lower.bottom) / 2;
  return middle > taller.top || middle < taller.bottom;
}

/* Returns what separates `word` from `next`, the following selected word, in copied text. */
std::string_view separatorBetween(const PDWordRec& word, const PDWordRec& next) {
  const bool wasTurned = word.attrEx & kPDWordTurnedToBlock, hasSpace = word.attr & kPDWordBeforeSpace;
  const bool isNeighbor = next.serial == word.serial + 1;
  if (word.attr & kPDWordBeforeLineBreak && !wasTurned) return lineBreak;
  if (isNeighbor && !wasTurned) return hasSpace ? space : nothing;
  if (PDTextSelectWordsOnDifferentLines(word, next)) return lineBreak;
  const BXFixedQuad last = quadOf(word, word.quadCount - 1), first = quadOf(next, 0);
  return isNeighbor && !hasSpace && BXFixedQuadsOverlap(&last, &first) ? nothing : space;
}

/* Like separatorBetween for word finders of versions 1 and 2. Here `next` is the following word of the page,
 * selected or not. */
std::string_view legacySeparatorBetween(const PDWordRec& word, const PDWordRec& next, bool pageHasType0Font) {
  const BXFixedRect a = PDWordGetNthBoxUpright(word), b = PDWordGetNthBoxUpright(next);
  const int64_t height = std::min(heightOf(a), heightOf(b)), drop = int64_t{a.bottom} - b.bottom;
  const bool onOneLine = std::abs(drop) <= height - height / 4;
  if (!(word.attr & kPDWordEndsWithPunctuation)) {
    const bool inOneColumn = pageHasType0Font && a.left == b.left && a.right == b.right;
    return !onOneLine && !inOneColumn ? lineBreak : word.attr & kPDWordBeforeSpace ? space : nothing;
  }
  if (!onOneLine) return lineBreak;
  return word.attr & (kPDWordBeforeSpace | kPDWordBeforeLineBreak) || drop > heightOf(a) / 2 ? space
                                                                                             : nothing;
}

PDTextSelectHiliteSet marksOf(const PDTextSelectRec& selection, std::span<const PDWordRec> words) {
  PDTextSelectHiliteSet marks;
  forEachWordPart(selection, words, [&](const WordPart& part) {
    if (!part.isEmpty()) marks[part.word.serial] |= ~ByteMarks() << part.from & ~(~ByteMarks() << part.to);
    return true;
  });
  return marks;
}

/* Passes the text of a selection to a client's callback. The bool methods return false when the callback
 * stopped. */
class TextReport {
 public:
  TextReport(PDTextSelectTextProc procedure, void* clientData, bool unicode)
      : procedure_(procedure), clientData_(clientData), unicode_(unicode) {}

  void reportChain(PDTextSelect selection) {
    require(procedure_);
    while (selection && reportPage(*selection)) {
      selection = selection->nextVisited();
      if (selection && !reportPageChange()) return;
    }
  }

 private:
  bool reportPage(PDTextSelectRec& selection) {
    if (selection.pageNumber() < 0) return true;
    const AcquiredWordList list = wordsOf(selection, selection.unicode);
    const std::span<const PDWordRec> words = list->words;
    const PDTextSelectHiliteSet marks = marksOf(selection, words);
    for (auto mark = marks.begin(); mark != marks.end(); ++mark) {
      const PDWordRec& word = words[mark->first];
      std::string_view separator;
      if (const auto next = std::next(mark); next != marks.end()) {
        separator = std::exchange(lineBreakIsDue_, false) ? lineBreak
                    : list.finder()->usesLegacyEngine()
                        ? legacySeparatorBetween(word, words[mark->first + 1], list->hasType0Font)
                        : separatorBetween(word, words[next->first]);
      }
      if (!reportWord(list.finder(), word, mark->second, separator)) return false;
    }
    return true;
  }

  /* Reports the line break between two pages. If a word is hyphenated across them, the break is delayed
   * until after that word. */
  bool reportPageChange() {
    lineBreakIsDue_ = endsIgnorable_;
    return lineBreakIsDue_ || deliver({}, lineBreak);
  }

  bool reportWord(PDWordFinder finder, const PDWordRec& word, ByteMarks marks, std::string_view separator) {
    /* A selection may begin or end between the two bytes of a UTF-16 unit. The unit is selected if its
     * first byte is. */
    const auto isMarked = [&](size_t byte) { return marks[word.isUnicode() ? byte & ~size_t{1} : byte]; };
    PDStyleRec first = {word.styleRuns, word.style, 0, finder};
    for (PDStyle style = &first; style; style = style->next) {
      String bytes;
      const size_t end = style->next ? std::min<size_t>(style->next->firstByte, word.length) : word.length;
      for (size_t byte = style->firstByte; byte < end; ++byte) {
        endsIgnorable_ = word.chars[byte].type & kPDCharTypeIgnorable;
        if (isMarked(byte) && !endsIgnorable_) bytes += static_cast<char>(word.chars[byte].text);
      }
      font_ = PDStyleGetFont(style);
      size_ = PDStyleGetFontSize(style);
      PDStyleGetColor(style, &color_);
      if (!deliver(converted(bytes, word.isUnicode()), style->next ? nothing : separator)) return false;
    }
    return true;
  }

  String converted(const String& bytes, bool isUnicode) const {
    if (isUnicode == unicode_) return bytes;
    return isUnicode ? toHostEncoding(hostEncoding(), readUnicode(bytes, kBXTextUTF16BE))
                     : writeUnicode(fromHostEncoding(hostEncoding(), bytes), kBXTextUTF16BE);
  }

  bool deliver(String text, std::string_view separator) {
    for (const char character : separator) {
      if (unicode_) text += '\0';
      text += character;
    }
    const auto length = static_cast<int32_t>(text.size());
    text += '\0'; /* with the string's own terminator, this makes a UTF-16 null */
    PDColorValueRec color = color_;
    return length == 0 || procedure_(clientData_, font_, size_, &color, text.c_str(), length);
  }

  const PDTextSelectTextProc procedure_;
  void* const clientData_;
  const bool unicode_;
  PDFont font_ = nullptr;
  BXFixed size_ = 0;
  PDColorValueRec color_ = {};
  bool endsIgnorable_ = false;
  bool lineBreakIsDue_ = false;
};

/* Returns the byte of `to` that stands for `byte` of `from`. Both are the same word, in two encodings. */
int32_t sameByte(PDWordRec& from, int32_t byte, PDWordRec& to) {
  const auto startOf = [](PDWordRec& word, uint32_t character) -> int32_t {
    return character < PDWordGetNumHiliteChar(&word) ? PDWordGetByteIdxFromHiliteChar(&word, character)
                                                     : word.length;
  };
  byte = std::clamp<int32_t>(byte, 0, from.length);
  uint32_t character = 0;
  while (startOf(from, character) < byte) ++character;
  const int32_t end = startOf(from, character), endInOther = startOf(to, character);
  if (end == byte) return endInOther;
  /* inside a ligature */
  const int32_t start = startOf(from, character - 1), startInOther = startOf(to, character - 1);
  return startInOther + (byte - start) * (endInOther - startInOther) / (end - start);
}

}  // namespace

void tovk::convertToUnicode(PDTextSelectRec& selection) {
  if (selection.unicode || selection.pageNumber() < 0) return;
  const AcquiredWordList host = wordsOf(selection, false), unicode = wordsOf(selection, true);
  const auto convert = [&](int32_t word, int32_t& byte) {
    if (word >= 0 && std::cmp_less(word, std::min(host->words.size(), unicode->words.size())))
      byte = sameByte(host->words[word], byte, unicode->words[word]);
  };
  for (PDTextSelectRange& range : selection.ranges) {
    convert(range.first, range.startByte);
    convert(range.end, range.endBytes);
  }
  selection.unicode = true;
}

void PDTextSelectEnumText(PDTextSelect selection, PDTextSelectTextProc procedure, void* clientData) {
  edge([&] { TextReport(procedure, clientData, true).reportChain(selection); });
}

void PDTextSelectEnumTextUCS(PDTextSelect selection, PDTextSelectTextProc procedure, void* clientData) {
  edge([&] {
    for (PDTextSelect page = selection; page; page = page->next) convertToUnicode(*page);
    TextReport(procedure, clientData, true).reportChain(selection);
  });
}

void PDTextSelectEnumTextHost(PDTextSelect selection, PDTextSelectTextProc procedure, void* clientData) {
  edge([&] { TextReport(procedure, clientData, false).reportChain(selection); });
}
