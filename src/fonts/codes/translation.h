/* Strings translated from one encoding into another by code readers. */
#pragma once

#include <optional>
#include <span>

#include "fonts/codes/code_reader.h"
#include "tovk/bx.h"

namespace tovk {

/* Appends the decoded value of a code: a CID as two bytes, text or a glyph name unchanged, and nothing for
 * an undefined code. */
void appendMeaning(String& out, const CMapCode& code);

/* Decodes all codes of `text` and concatenates the results (see appendMeaning). */
String PDXlateWithConverter(const PDCodeReader& reader, std::string_view text);
/* Translates with `first`, then with `second`: for example from codes to CIDs, and from CIDs to Unicode. */
String PDXlateWithTwoConverters(const PDCodeReader& first, const PDCodeReader& second, std::string_view text);

/* Consecutive codes that a CMap maps to the same font number (usefont). */
struct CodeRun {
  String codes;
  Vector<BXRealPoint> positions;
  size_t count = 0;
  int font = -1; /* the font number; -1 for an empty run */
};
struct CodeRunOptions {
  size_t mostBytes = 256;
  size_t mostCodes = SIZE_MAX;   /* no caller needs a lower limit today */
  uint32_t lastCID = UINT32_MAX; /* only with two readers: the first reader's CIDs above this become 0 */
  bool perByte = false;          /* counts and positions are per byte of text, not per code */
};

/* Removes codes from the front of `text` for as long as they map to one font number, and returns them
 * translated. `positions` is empty or has one entry per byte of `text`; the entries of the removed bytes
 * are removed too. Returns nullopt if a code maps to a glyph name or to CMapKind::longText. */
std::optional<CodeRun> PDXlateRunWithConverter(const PDCodeReader& reader, std::string_view& text,
                                               std::span<const BXRealPoint>& positions,
                                               const CodeRunOptions& options = {});
/* Like PDXlateRunWithConverter, but decodes each result of `first` again with `second`, which then also
 * gives the font number. `second` may be null. */
std::optional<CodeRun> PDXlateRunWithTwoConverters(const PDCodeReader& first, const PDCodeReader* second,
                                                   std::string_view& text,
                                                   std::span<const BXRealPoint>& positions,
                                                   const CodeRunOptions& options = {});

}  // namespace tovk
