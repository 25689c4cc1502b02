#include "objects/syntax/keyword_search.h"

#include <algorithm>

#include "objects/syntax/tokenizer.h"
#include "objects/value.h"
#include "support/limits.h"
#include "support/strings.h"

namespace tovk {
namespace {

constexpr size_t longestLabel = 64; /* bytes of "12 0 " before "obj", including white space */

/* Reads the object number and generation backwards from the end of `before`, the text that precedes "obj". */
bool readLabel(std::string_view before, Keyword& label) {
  size_t place = before.size();
  auto skipSpace = [&] {
    size_t from = place;
    while (place > 0 && classesOf(static_cast<uint8_t>(before[place - 1])) & kelWhiteSpace) --place;
    return place < from;
  };
  auto readNumber = [&](uint64_t largest, uint64_t& value) {
    size_t end = place;
    value = 0;
    for (uint64_t power = 1; place > 0 && BXisdigit(before[place - 1]); power *= 10) {
      if (end - place < 10) value += static_cast<uint64_t>(before[place - 1] - '0') * power;
      --place;
    }
    return place < end && value <= largest;
  };
  uint64_t generation, number;
  skipSpace();
  if (!readNumber(kelLastGeneration, generation) || !skipSpace() ||
      !readNumber(limits::objectNumber, number) || number == 0)
    return false;
  label.kind = Keyword::label;
  label.start -= before.size() - place;
  label.number = static_cast<uint32_t>(number);
  label.generation = static_cast<uint16_t>(generation);
  return true;
}

/* Whether one of the keywords begins at index `place` of `text`. If so, completes `keyword`, whose `start`
 * the caller has set. */
bool examine(std::string_view text, size_t place, Keyword& keyword) {
  constexpr struct {
    std::string_view word;
    Keyword::Kind kind;
  } words[] = {{"obj", Keyword::label},
               {"trailer", Keyword::trailer},
               {"xref", Keyword::table},
               {"startxref", Keyword::startxref},
               {"stream", Keyword::stream}};
  for (auto& [word, kind] : words) {
    if (text[place] != word[0] || text.substr(place, word.size()) != word) continue;
    keyword.kind = kind;
    keyword.end = keyword.start + word.size();
    std::string_view before =
        text.substr(place < longestLabel ? 0 : place - longestLabel, std::min(place, longestLabel));
    if (kind == Keyword::label) return readLabel(before, keyword);
    if (kind == Keyword::stream) { /* only at the end of a line: the word also occurs in comments */
      size_t after = text.find_first_not_of(" \t", place + word.size());
      if (after != text.npos && text[after] != '\r' && text[after] != '\n') return false;
    }
    /* A keyword must begin a token: "endstream" and "startxref" do not count. */
    return before.empty() || classesOf(static_cast<uint8_t>(before.back())) & kelEndsToken;
  }
  return false;
}

}  // namespace

/* Calls match(text, begin, from, end) on successive windows of the file until it returns true. `begin` is
 * the file offset of `text`; `from` and `end` are the indices in `text` to search between. Windows begin
 * small, since the next keyword is usually near. They overlap so that no keyword is split. */
template <class Match>
void KeywordSearch::search(uint64_t origin, Match match) {
  constexpr size_t longestWord = 16;
  size_t room = 256;
  for (uint64_t next = origin;;) {
    uint64_t begin = next - std::min<uint64_t>(longestLabel, next - origin);
    input_.SeekTo(begin);
    window_.resize(room);
    size_t size = input_.Read(window_.data(), room);
    size_t end = size < room ? size : size - longestWord;
    if (match(std::string_view(window_.data(), size), begin, static_cast<size_t>(next - begin), end) ||
        size < room)
      return;
    next = begin + end;
    room = std::min<size_t>(room * 4, 0x10000);
  }
}

Keyword KeywordSearch::next(uint64_t place) {
  Keyword keyword;
  search(place, [&](std::string_view text, uint64_t begin, size_t from, size_t end) {
    for (size_t n = from; n < end; ++n) {
      keyword.start = begin + n;
      if (examine(text, n, keyword)) return true;
    }
    keyword.kind = Keyword::none;
    return false;
  });
  return keyword;
}

uint64_t KeywordSearch::findEnd(std::string_view word, uint64_t place, uint64_t limit) {
  uint64_t found = 0;
  search(place, [&](std::string_view text, uint64_t begin, size_t from, size_t) {
    size_t at = text.find(word, from);
    if (at == text.npos)
      return begin + text.size() >= word.size() && begin + text.size() - word.size() >= limit;
    if (begin + at < limit) found = begin + at + word.size();
    return true;
  });
  return found;
}

}  // namespace tovk
