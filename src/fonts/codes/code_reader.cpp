/*
 * Cuts strings into codes, either through a CMap or, without one, byte by byte with optional glyph
 * names. Only `next` hands out what a code means; the other methods need just its length, which
 * `length` supplies.
 */
#include "fonts/codes/code_reader.h"

#include <algorithm>

namespace tovk {
namespace {

bool mapsEveryCodeToItself(const PDCMap& cmap) {
  // A single range over all 32-bit words leaves no code unmapped, so `length` can answer 2 without
  // a search.
  if (cmap.mappings.size() != 1) return false;
  const CMapRange& all = cmap.mappings[0];
  return all.kind == CMapKind::cid && all.length == 2 && all.low == 0 && all.high == UINT32_MAX &&
         all.value == 0 && all.font == 0;
}

}  // namespace

// `isIdentity_` is computed from `cmap_`, as the parameter has been moved from; `cmap_` must
// therefore be declared first.
PDCodeReader::PDCodeReader(CMapRef cmap)
    : cmap_(std::move(cmap)), isIdentity_(cmap_ && mapsEveryCodeToItself(*cmap_)) {}

bool PDCodeReader::next(std::string_view& text, CMapCode& code) const {
  if (text.empty()) return false;
  if (!cmap_) {
    const auto byte = static_cast<uint8_t>(text[0]);
    code = {.code = byte, .length = 1, .kind = CMapKind::glyphName};
    if (names_ && (*names_)[byte]) code.text = (*names_)[byte];
    text.remove_prefix(1);
    return true;
  }
  const size_t available = text.size();
  CMapDecodeNext(*cmap_, text, code);
  // The string ends inside this code, so its mapping is discarded and only the bytes present are
  // kept: a lone 81 read as the two-byte 8100 becomes code 81 of length 1, kind `undefined`.
  if (code.length > available)
    code = {.code = code.code >> 8 * (code.length - available), .length = static_cast<uint8_t>(available)};
  return true;
}

std::string_view PDCodeReader::copy(std::string_view& text) const {
  // `length` can exceed the rest of `text`; substr then stops at its end.
  const std::string_view bytes = text.substr(0, length(text));
  text.remove_prefix(bytes.size());
  return bytes;
}

uint32_t PDCodeReader::value(std::string_view& text) const {
  uint32_t number = 0;
  for (char byte : copy(text)) number = number << 8 | static_cast<uint8_t>(byte);
  return number;
}

size_t PDCodeReader::length(std::string_view text) const {
  if (text.empty()) return 0;
  if (!cmap_) return 1;
  if (isIdentity_) return 2;
  CMapCode code;
  CMapDecodeNext(*cmap_, text, code);
  return code.length;
}

size_t PDCodeReader::completeLength(std::string_view text) const {
  if (!cmap_) return text.size();
  // Rounds down to an even number: 5 bytes hold 4 bytes of complete codes.
  if (isIdentity_) return text.size() & ~size_t{1};
  size_t complete = 0;
  while (complete < text.size()) {
    const size_t needed = length(text.substr(complete));
    if (needed > text.size() - complete) break;
    complete += needed;
  }
  return complete;
}

}  // namespace tovk
