/*
 * Translates strings code by code, with one reader or with two in a row. Whole strings are
 * translated by concatenating what appendMeaning writes for each code. The run functions instead
 * stop where the font number changes, and they move the caller's text and positions forward
 * together, so that repeated calls work through a string run by run.
 */
#include "fonts/codes/translation.h"

#include <algorithm>

namespace tovk {
namespace {

// Room kept free in a run before another code is read. With the default limit of 256, no code is
// started once the run holds 252 bytes.
constexpr size_t longestCode = 4;

// Writes the low `size` bytes with the highest first: 0x1234 with size 2 gives 12 34.
void appendNumber(String& out, uint32_t value, size_t size) {
  while (size-- > 0) out += static_cast<char>(value >> 8 * size);
}

// Undefined codes count as CIDs here, so in a run they still take two bytes, although
// appendMeaning drops them.
bool isCID(const CMapCode& code) { return code.kind == CMapKind::cid || code.kind == CMapKind::undefined; }

/* Decodes the CID or text of `code` once more, with `second`. CIDs above `lastCID` become 0 first. */
CMapCode readAgain(const CMapCode& code, const PDCodeReader& second, uint32_t lastCID) {
  // A glyph name is no input for a second CMap, so the original bytes of the code are used in its
  // place.
  String bytes;
  if (isCID(code))
    appendNumber(bytes, code.value > lastCID ? 0 : code.value, 2);
  else if (code.kind == CMapKind::glyphName)
    appendNumber(bytes, code.code, code.length);
  else
    appendMeaning(bytes, code);
  std::string_view text = bytes;
  CMapCode result;
  // Decodes only the first code of the bytes. If they are empty, the result keeps its default
  // values.
  second.next(text, result);
  return result;
}

}  // namespace

void appendMeaning(String& out, const CMapCode& code) {
  switch (code.kind) {
    case CMapKind::cid: return appendNumber(out, code.value, 2);
    case CMapKind::text: return appendNumber(out, code.value, code.size);
    case CMapKind::undefined: return;
    case CMapKind::glyphName:
    case CMapKind::longText: out += code.text;
  }
}

String PDXlateWithConverter(const PDCodeReader& reader, std::string_view text) {
  String result;
  for (CMapCode code; reader.next(text, code);) appendMeaning(result, code);
  return result;
}

String PDXlateWithTwoConverters(const PDCodeReader& first, const PDCodeReader& second,
                                std::string_view text) {
  // The second reader cuts the joined output afresh. CIDs arrive as two bytes each, so it should
  // read two-byte codes after a first reader that yields CIDs.
  return PDXlateWithConverter(second, PDXlateWithConverter(first, text));
}

std::optional<CodeRun> PDXlateRunWithConverter(const PDCodeReader& reader, std::string_view& text,
                                               std::span<const BXRealPoint>& positions,
                                               const CodeRunOptions& options) {
  return PDXlateRunWithTwoConverters(reader, nullptr, text, positions, options);
}

std::optional<CodeRun> PDXlateRunWithTwoConverters(const PDCodeReader& first, const PDCodeReader* second,
                                                   std::string_view& text,
                                                   std::span<const BXRealPoint>& positions,
                                                   const CodeRunOptions& options) {
  CodeRun run;
  while (!text.empty() && run.codes.size() + longestCode < options.mostBytes &&
         run.count < options.mostCodes) {
    std::string_view rest = text;
    CMapCode code;
    first.next(rest, code);
    if (second) code = readAgain(code, *second, options.lastCID);
    // Leaves before `text` is moved, so this code begins the next run.
    if (run.font >= 0 && code.font != run.font) break;
    // Codes accepted earlier in the loop are already gone from `text` and `positions`, so a caller
    // that wants to try another way must keep copies of both.
    if (!isCID(code) && code.kind != CMapKind::text) return std::nullopt;
    run.font = code.font;
    const size_t size = isCID(code) ? 2 : code.size;
    appendNumber(run.codes, code.value, size);
    run.count += options.perByte && !isCID(code) ? size : 1;
    if (!positions.empty()) {
      run.positions.push_back(positions[0]);
      // Keeps one position per output byte. A two-byte code gets its point at the first byte and a
      // default point at the second.
      if (options.perByte) run.positions.resize(run.codes.size());
      // Moves by the bytes read, not the bytes written, because the positions belong to the source
      // text.
      positions = positions.subspan(std::min(text.size() - rest.size(), positions.size()));
    }
    text = rest;
  }
  return run;
}

}  // namespace tovk
