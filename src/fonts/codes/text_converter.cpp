/*
 * Sorts characters into classes while the text is still in a font's encoding. A converter made by
 * default looks at bytes alone. One made with a reader decodes the first code of the text and then
 * asks either the Unicode class function or the CID table of the collection. The tests for spaces,
 * punctuation and word characters are masks over the result of charClass, and nextWord cuts text
 * with the same reader.
 */
#include "fonts/codes/text_converter.h"

#include <cstring>

#include "fonts/codes/translation.h"
#include "support/text/characters.h"

namespace tovk {
namespace {

uint32_t classOfUnicode(const CMapCode& code) {
  if (code.kind != CMapKind::text && code.kind != CMapKind::longText) return kCharUnlisted;
  String bytes;
  appendMeaning(bytes, code);
  uint32_t classes = 0;
  // One code may stand for several characters, and the result unites the classes of them all. An
  // odd byte at the end is ignored.
  for (size_t i = 0; i + 1 < bytes.size(); i += 2) {
    char16_t bigEndian;
    // Copies the two bytes as they lie in memory, because BXUCS2BECharClass expects big-endian
    // order. memcpy also avoids an unaligned read.
    std::memcpy(&bigEndian, &bytes[i], sizeof bigEndian);
    classes |= BXUCS2BECharClass(bigEndian);
  }
  return classes;
}

uint32_t classOfCID(std::span<const CIDClassRange> ranges, uint32_t cid) {
  if (ranges.empty()) return kCharUnlisted;
  // Relies on ascending ranges: the first one that ends at or after the CID decides, and a CID
  // before its start lies in a gap.
  for (const CIDClassRange& range : ranges)
    if (cid <= range.last) return cid >= range.first ? range.classes : 0;
  return 0;
}

}  // namespace

PDTextConverter PDTextConverterNewCMap(PDCodeReader reader, BXAtom collection) {
  PDTextConverter converter;
  converter.kind_ = collection == BXAtomNull ? PDTextConverter::Kind::unicode : PDTextConverter::Kind::cids;
  converter.reader_ = std::move(reader);
  converter.classes_ = CJKCollectionCIDClasses(collection);
  return converter;
}

size_t PDTextConverter::length(const char* text) const {
  // Unicode text can contain single zero bytes, as in 00 41 for A, so only a pair of zeros at an
  // even offset ends it.
  if (kind_ != Kind::unicode) return std::strlen(text);
  size_t units = 0;
  while (text[2 * units] || text[2 * units + 1]) ++units;
  return units;
}

std::optional<PDTextConverter::Word> PDTextConverter::nextWord(std::string_view& text, WordEnd end) const {
  const std::string_view start = text;
  const std::string_view separator = end == WordEnd::atTab ? "\t" : " ";
  for (size_t characters = 0; !text.empty(); ++characters) {
    const std::string_view here = text;
    const std::string_view code = reader_.copy(text);
    if (end == WordEnd::atSpaceClass ? !isSpace(code) : code != separator) continue;
    // Puts the separator back. The caller must then remove it before the next call, which would
    // otherwise return an empty word and make no progress. A plain converter turns "ab cd" into
    // the word "ab" with 2 characters and leaves "cd".
    if (kind_ != Kind::plain && end != WordEnd::atSpaceClass) text = here;
    return Word{start.substr(0, start.size() - here.size()), characters};
  }
  return std::nullopt;
}

size_t PDTextConverter::lastCharacterOffset(std::string_view text) const {
  if (kind_ == Kind::plain) return text.empty() ? 0 : text.size() - 1;
  size_t offset = 0;
  // Codes can differ in length, so the last one can be found only by cutting from the front.
  for (std::string_view rest = text; !rest.empty(); reader_.copy(rest)) offset = text.size() - rest.size();
  return offset;
}

uint32_t PDTextConverter::charClass(std::string_view text) const {
  if (kind_ == Kind::plain) return 1;
  CMapCode code;
  if (!reader_.next(text, code)) return kCharUnlisted;
  return kind_ == Kind::unicode ? classOfUnicode(code) : classOfCID(classes_, code.value);
}

bool PDTextConverter::isSpace(std::string_view text) const {
  return kind_ == Kind::plain ? text.starts_with(' ') : (charClass(text) & kCharSpace) != 0;
}

bool PDTextConverter::isPunctuation(std::string_view text) const {
  return kind_ == Kind::plain || (charClass(text) & kCharWordDelimiter);
}

bool PDTextConverter::isWordCharacter(std::string_view text) const {
  return kind_ == Kind::plain ||
         (charClass(text) & (kCharLetter | kCharDigit | kCharPunctuation | kCharSpace));
}

bool PDTextConverter::isLineEnd(std::string_view text) const {
  return kind_ == Kind::plain && text.starts_with('\r');
}

}  // namespace tovk
