/* Removes punctuation from words and host-encoded strings, for searching. */
#include <algorithm>
#include <array>
#include <string_view>

#include "support/errors.h"
#include "support/text/host_encodings.h"
#include "text/words/word.h"
#include "tovk/pd/preferences.h"

namespace tovk {
namespace {

/* The character types of the Western host encoding. */
constexpr std::array<uint16_t, 256> WXEEncInfo = [] {
  constexpr uint16_t separator = kPDCharTypeSeparator | kPDCharTypePunctuation;
  constexpr uint16_t accented = kPDCharTypeLetter | kPDCharTypeDiacritic;
  std::array<uint16_t, 256> types = {};
  const auto setRange = [&](int first, int last, uint16_t type) {
    std::fill(types.begin() + first, types.begin() + last + 1, type);
  };
  const auto set = [&](std::string_view codes, uint16_t type) {
    for (const char code : codes) types[static_cast<uint8_t>(code)] = type;
  };
  setRange(0x20, 0xBF, separator);
  setRange('0', '9', kPDCharTypeDigit);
  setRange('A', 'Z', kPDCharTypeLetter);
  setRange('a', 'z', kPDCharTypeLetter);
  setRange(0xC0, 0xFF, accented);
  set(" \xA0", separator | kPDCharTypeSpace);
  set("!:;?", separator | kPDCharTypePhraseEnd);
  set(",", separator | kPDCharTypePhraseEnd | kPDCharTypeComma);
  set(".", separator | kPDCharTypePhraseEnd | kPDCharTypeFullStop);
  set("-\xAD", separator | kPDCharTypeHyphen);
  set("'\x92", kPDCharTypePunctuation);
  set("^~\x88\x98", separator | kPDCharTypeDiacritic);
  set("`\xA8\xAF\xB4\xB8", kPDCharTypePunctuation | kPDCharTypeDiacritic);
  set("\x8A\x8C\x8E\x9A\x9C\x9E\x9F", accented);
  set("\xB5\xC6\xDE\xDF\xE6\xFE", kPDCharTypeLetter);
  set("\xD7\xF7", separator);
  return types;
}();

constexpr uint16_t numberMarks = kPDCharTypeComma | kPDCharTypeFullStop | kPDCharTypeHyphen;

bool isLoosePunctuation(uint16_t type) {
  return (type & (kPDCharTypePunctuation | kPDCharTypeAttached)) == kPDCharTypePunctuation;
}

/* Whether a UTF-16 unit is an ideograph or kana. The character classes do not tell these from signs and
 * brackets. */
bool isCJKLetter(int unit) {
  static constexpr std::pair<int, int> ranges[] = {{0x3005, 0x3007}, {0x3041, 0x30FA}, {0x30FC, 0x312F},
                                                   {0x31F0, 0x31FF}, {0x3400, 0x9FFF}, {0xD840, 0xD87F},
                                                   {0xF900, 0xFAFF}, {0xFF66, 0xFF9F}};
  return std::ranges::any_of(ranges, [&](auto range) { return unit >= range.first && unit <= range.second; });
}

/* ---- Words ---- */

/* Trims the punctuation from both ends of a word, and removes the hyphen of a word that spans lines. */
class WordFilter {
 public:
  WordFilter(const PDWordRec& word, size_t size)
      : chars_(word.bytes().first(std::min<size_t>(word.length, size))),
        isUnicode_(word.isUnicode()),
        isNumber_((word.attr & (kPDWordHasDigit | kPDWordHasLetter | kPDWordHasUpperCase)) ==
                  kPDWordHasDigit) {}

  size_t copyTo(char* buffer) const {
    const size_t step = isUnicode_ ? 2 : 1;
    size_t first = 0, end = chars_.size(), length = 0;
    while (first < end && !canStart(first, first + step)) first += step;
    while (end > first + step && !canEnd(chars_[end - 1])) --end;
    for (; first < end; ++first) {
      const PDWordChar& byte = chars_[first];
      if (byte.type & kPDCharTypeIgnorable || (isRaw(byte) && !rawIs(byte, alphanumeric))) continue;
      buffer[length++] = static_cast<char>(byte.text);
    }
    return length;
  }

 private:
  static constexpr uint16_t alphanumeric = kPDCharTypeLetter | kPDCharTypeDigit;

  /* Whether the byte is a character code that its font maps to no text. rawIs classifies it as ASCII. */
  bool isRaw(const PDWordChar& byte) const {
    return !isUnicode_ && byte.type & kPDCharTypeUnmapped && byte.encFlags != kPDCharMapped;
  }
  /* Whether an ideograph or kana begins at the byte. These have text, but no character class. */
  bool isIdeograph(size_t at) const {
    const PDWordChar& byte = chars_[at];
    const bool isFirstByte = byte.advance != 0, hasText = byte.encFlags == kPDCharMapped;
    if (!isFirstByte || !hasText || !(byte.type & kPDCharTypeUnmapped)) return false;
    const uint8_t second = at + 1 < chars_.size() ? chars_[at + 1].text : 0;
    const char host[] = {static_cast<char>(byte.text), static_cast<char>(second)};
    return isCJKLetter(isUnicode_ ? byte.text << 8 | second : fromHostEncoding(hostEncoding(), {host, 2})[0]);
  }
  bool rawIs(const PDWordChar& byte, uint16_t types) const {
    return isRaw(byte) && byte.text < 0x80 && WXEEncInfo[byte.text] & types;
  }
  bool isDigit(const PDWordChar& byte) const {
    return byte.type & kPDCharTypeDigit || rawIs(byte, kPDCharTypeDigit);
  }
  bool canStart(size_t at, size_t next) const {
    const PDWordChar& byte = chars_[at];
    if (isNumber_)
      return isDigit(byte) || (byte.type & numberMarks && next < chars_.size() && isDigit(chars_[next]));
    return byte.type & (alphanumeric | kPDCharTypeUpperCase | kPDCharTypeLigature | kPDCharTypeDiacritic) ||
           isIdeograph(at) || rawIs(byte, alphanumeric);
  }
  bool canEnd(const PDWordChar& byte) const {
    if (byte.type & kPDCharTypeHyphen || isLoosePunctuation(byte.type)) return false;
    return !isRaw(byte) || rawIs(byte, isNumber_ ? uint16_t{kPDCharTypeDigit} : alphanumeric);
  }

  const std::span<const PDWordChar> chars_;
  const bool isUnicode_, isNumber_;
};

/* ---- Strings ---- */

/* Reads zero-terminated text in the host encoding, one character (of one or more bytes) at a time. */
class HostCharacters {
 public:
  HostCharacters(const uint16_t* types, const char* text)
      : types_(types ? types : WXEEncInfo.data()), rest_(text) {}

  bool atEnd() const { return rest_.empty(); }
  std::string_view peek() const { return rest_.substr(0, atEnd() ? 0 : 1 + PDHostMBLen(rest_.data())); }
  std::string_view take() {
    const std::string_view character = peek();
    rest_.remove_prefix(character.size());
    return character;
  }
  /* Returns the kPDCharType bits; 0 for a multi-byte character. */
  uint16_t typeOf(std::string_view character) const {
    return character.size() == 1 ? types_[static_cast<uint8_t>(character[0])] : 0;
  }
  bool digitFollows() const { return typeOf(peek()) & kPDCharTypeDigit; }

 private:
  const uint16_t* types_;
  std::string_view rest_;
};

String withoutPunctuation(HostCharacters text) {
  String out;
  size_t kept = 0; /* length of `out` without its trailing space or punctuation */
  bool inWord = false;
  while (!text.atEnd()) {
    const std::string_view character = text.take();
    const uint16_t type = text.typeOf(character);
    const bool startsNumber = !inWord && type & numberMarks && text.digitFollows();
    if (type & kPDCharTypeSpace) {
      out.resize(kept);
      if (kept > 0) out += character;
      inWord = false;
    } else if (isLoosePunctuation(type) && !startsNumber) {
      if (inWord) out += character;
    } else {
      out += character;
      kept = out.size();
      inWord = true;
    }
  }
  out.resize(kept);
  return out;
}

/* Whether `character` is a full-width letter or digit in Shift JIS. */
bool isFullWidthAlphanumeric(std::string_view character) {
  if (character.size() != 2 || character[0] != '\x82') return false;
  const auto code = static_cast<uint8_t>(character[1]);
  return (code >= 0x4F && code <= 0x58) || (code >= 0x60 && code <= 0x79) || (code >= 0x81 && code <= 0x9A);
}

bool scriptChangesWords(std::string_view previous, std::string_view character) {
  return !previous.empty() && (previous.size() > 1 || character.size() > 1) &&
         !(isFullWidthAlphanumeric(previous) && isFullWidthAlphanumeric(character));
}

/* Copies `text` to `out`, with a space at each word boundary that lacks one. `room` is in bytes, without the
 * terminating zero. Returns the number of spaces inserted. */
uint16_t splitWords(HostCharacters text, char* out, size_t room) {
  uint16_t inserted = 0;
  size_t length = 0;
  std::string_view previous; /* empty at the start and after a space */
  bool spacePending = false;
  while (!text.atEnd()) {
    const std::string_view character = text.take();
    const uint16_t type = text.typeOf(character), previousType = text.typeOf(previous);
    const bool isSpace = type & kPDCharTypeSpace;
    const bool addsSpace = !isSpace && (spacePending || scriptChangesWords(previous, character));
    if (length + addsSpace + character.size() > room) break;
    if (addsSpace) out[length++] = ' ';
    inserted += addsSpace;
    length += character.copy(out + length, character.size());

    const bool separates = (type & (kPDCharTypeSeparator | kPDCharTypeAttached)) == kPDCharTypeSeparator;
    const bool inNumber = type & (kPDCharTypeComma | kPDCharTypeFullStop) &&
                          previousType & kPDCharTypeDigit && text.digitFollows();
    spacePending =
        !isSpace && separates && !inNumber && previousType & (kPDCharTypeLetter | kPDCharTypeDigit);
    previous = isSpace ? std::string_view() : character;
  }
  out[length] = 0;
  return inserted;
}

}  // namespace
}  // namespace tovk

using namespace tovk;

BXBool PDWordFilterWord(PDWord word, char* buffer, int16_t size, uint16_t* length) {
  return edge([&] {
    require(word && buffer && length && size >= 1);
    *length = static_cast<uint16_t>(WordFilter(*word, size).copyTo(buffer));
    terminateWordText(buffer, *length, size);
    return *length < word->length;
  });
}

BXBool PDWordFilterString(const uint16_t* charTypes, char* out, const char* in) {
  return edge([&] {
    require(out && in);
    const String filtered = withoutPunctuation({charTypes, in});
    const bool changed = filtered.size() != std::string_view(in).size();
    std::copy_n(filtered.c_str(), filtered.size() + 1, out);
    return changed;
  });
}

uint16_t PDWordSplitString(const uint16_t* charTypes, char* out, const char* in, uint16_t size) {
  return edge([&] {
    require(out && in && size > 0);
    return splitWords({charTypes, in}, out, size - 1u);
  });
}
