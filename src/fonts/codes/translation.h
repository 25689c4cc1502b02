/* Strings translated from one encoding into another by code readers. */
#pragma once

#include <optional>
#include <span>

#include "fonts/codes/code_reader.h"
#include "tovk/bx.h"

namespace tovk {

/* Appends what a code stands for: a CID as two bytes, a text or a glyph name as it is, and nothing for an
 * undefined code. */
void appendMeaning(String& out, const CMapCode& code);

/* The meanings of all codes of `text`, one after the other. */
String PDXlateWithConverter(const PDCodeReader& reader, std::string_view text);
/* The same twice: from codes to CIDs, say, and from those to Unicode. */
String PDXlateWithTwoConverters(const PDCodeReader& first, const PDCodeReader& second, std::string_view text);

/* Codes for one of the fonts that a CMap chooses between. */
struct CodeRun {
  String codes;
  Vector<BXRealPoint> positions;
  size_t count = 0;
  int font = -1; /* -1 for an empty run */
};
struct CodeRunOptions {
  size_t mostBytes = 256;
  size_t mostCodes = SIZE_MAX;
  uint32_t lastCID = UINT32_MAX; /* of the first of two readers; higher ones become 0 */
  bool perByte = false;          /* the bytes of a text count, and get a position, one by one */
};

/* Takes codes off `text` for as long as they go to the same font. `positions` is empty or has an entry for
 * each byte of `text`, and is advanced with it. Returns nothing when a code stands for a name or a long text.
 */
std::optional<CodeRun> PDXlateRunWithConverter(const PDCodeReader& reader, std::string_view& text,
                                               std::span<const BXRealPoint>& positions,
                                               const CodeRunOptions& options = {});
/* The same through two readers, of which the second chooses the font. `second` may be null. */
std::optional<CodeRun> PDXlateRunWithTwoConverters(const PDCodeReader& first, const PDCodeReader* second,
                                                   std::string_view& text,
                                                   std::span<const BXRealPoint>& positions,
                                                   const CodeRunOptions& options = {});

}  // namespace tovk
