/*
 * Decodes character codes by looking up four-byte words in a CMap's sorted ranges. CMapDecodeNext
 * does the work: it packs the next bytes into a word, searches the mappings and then the notdef
 * ranges, and falls back on the codespace for the length of an unmapped code. The other public
 * functions wrap it and keep only part of its result.
 */
#include "fonts/cmaps/cmap.h"

#include <algorithm>

namespace tovk {
namespace {

const CMapRange* find(const Vector<CMapRange>& ranges, uint32_t code) {
  // Finds the first range that ends at or after `code`. As ranges are sorted and don't overlap, no
  // other range can contain it, so one check of `low` settles the matter.
  auto range = std::lower_bound(ranges.begin(), ranges.end(), code,
                                [](const CMapRange& r, uint32_t c) { return r.high < c; });
  return range != ranges.end() && range->low <= code ? &*range : nullptr;
}

/* Returns how many leading bytes of `code` each lie between the corresponding bytes of the range's bounds. */
int matchingBytes(const CMapRange& range, uint32_t code) {
  int bytes = 0;
  for (int shift = 24; bytes < range.length; shift -= 8, ++bytes) {
    const uint8_t byte = static_cast<uint8_t>(code >> shift);
    if (byte < static_cast<uint8_t>(range.low >> shift) || byte > static_cast<uint8_t>(range.high >> shift))
      break;
  }
  return bytes;
}

/* Returns the length in bytes of an unmapped code: the length of the codespace range that matches the most
 * leading bytes of `code`. */
uint8_t lengthOfUnknown(const PDCMap& cmap, uint32_t code, uint8_t shortest, uint8_t longest) {
  uint8_t length = shortest;
  int best = 0;
  if (shortest == longest) return length;
  for (const CMapRange& range : cmap.codeSpace) {
    const int score = matchingBytes(range, code);
    // On a tie the shorter range wins, and a score of 0 changes nothing, so a code that fits
    // nowhere gets `shortest`. With ranges <00>-<80> and <8140>-<9FFC>, the bytes 81 30 score 0
    // and 1, which gives length 2.
    if (score > best || (score == best && score > 0 && range.length < length)) {
      best = score;
      length = range.length;
    }
  }
  return length;
}

}  // namespace

bool CMapDecodeNext(const PDCMap& cmap, std::string_view& text, CMapCode& result, bool undefinedOnly) {
  result = {};
  if (text.empty()) return false;
  const uint8_t shortest = std::max<uint8_t>(cmap.shortest, 1), longest = std::max(cmap.longest, shortest);
  uint32_t code = 0;
  // Bytes beyond the end of `text` stay zero, so a truncated code is still looked up as a full
  // word.
  for (size_t i = 0; i < std::min<size_t>(longest, text.size()); ++i)
    code |= uint32_t{static_cast<uint8_t>(text[i])} << (24 - 8 * i);

  const CMapRange* range = undefinedOnly ? nullptr : find(cmap.mappings, code);
  if (!range) range = find(cmap.undefined, code);
  result.length = range ? range->length : lengthOfUnknown(cmap, code, shortest, longest);
  // The length must be 1 to 4 here, since a shift by 32 bits is undefined; hence `shortest` is
  // raised to at least 1 above.
  result.code = code >> (32 - 8 * result.length);
  if (range) {
    // The shift drops the bytes that follow the code: in a two-byte range from <0020>, the word
    // 00254142 gives offset 5.
    const uint32_t offset = (code - range->low) >> (32 - 8 * range->length);
    result.font = range->font;
    result.kind = range->kind;
    result.size = range->size;
    if (range->kind == CMapKind::longText) {
      result.text = cmap.longTexts[range->value];
      result.text.back() = static_cast<char>(static_cast<uint8_t>(result.text.back()) + range->size + offset);
    } else {
      // All codes of a notdef range share one value, so the offset is left out.
      result.value = range->value + (range->kind == CMapKind::undefined ? 0 : offset);
    }
  }
  // `result.length` may exceed what was left of `text`; PDCodeReader::next relies on this to
  // recognize a truncated code.
  text.remove_prefix(std::min<size_t>(result.length, text.size()));
  return true;
}

int32_t CMapMapNext(const PDCMap& cmap, std::string_view& text, char* buffer, size_t room, uint16_t* font) {
  CMapCode code;
  if (!CMapDecodeNext(cmap, text, code)) return -1;
  if (font) *font = code.font;
  std::fill_n(buffer, std::min<size_t>(room, 4), '\0');
  if (code.kind == CMapKind::longText) {
    // A text that doesn't fit is not copied even in part, but its size is still returned, so the
    // caller must compare it with `room`.
    if (code.text.size() <= room) std::copy(code.text.begin(), code.text.end(), buffer);
    return static_cast<int32_t>(code.text.size());
  }
  const uint8_t size = code.kind == CMapKind::text ? code.size : 2;
  if (size <= room)
    for (uint8_t i = 0; i < size; ++i) buffer[i] = static_cast<char>(code.value >> 8 * (size - 1 - i));
  return size;
}

uint32_t CMapNextCode(const PDCMap& cmap, std::string_view& text) {
  CMapCode code;
  CMapDecodeNext(cmap, text, code);
  return code.code;
}

uint32_t CMapCodeLength(const PDCMap& cmap, std::string_view text) {
  CMapCode code;
  CMapDecodeNext(cmap, text, code, true);
  return code.length;
}

}  // namespace tovk
