/*
 * Converts text to and from PDFDocEncoding through one table of 256 characters, built at compile
 * time. Decoding indexes the table by byte. Encoding searches the same table for the character
 * and, if it has no byte, falls back to the parts of its decomposition.
 */
#include "support/text/pdf_doc_encoding.h"

#include <array>

#include "support/text/characters.h"
#include "support/text/code_pages.h"

namespace tovk {
namespace {

constexpr char unmapped = '\x95';

/* The Unicode character of each PDFDocEncoding byte. For most bytes the two codes are equal. */
constexpr auto characters = [] {
  std::array<char16_t, 256> table{};
  for (size_t byte = 0; byte < table.size(); ++byte) table[byte] = static_cast<char16_t>(byte);
  constexpr char16_t from18[] = u"\u02D8\u02C7\u02C6\u02D9\u02DD\u02DB\u02DA\u02DC";
  constexpr char16_t from7F[] =
      u"\uFFFD\u2022\u2020\u2021\u2026\u2014\u2013\u0192\u2044\u2039\u203A\u2212\u2030\u201E\u201C\u201D"
      u"\u2018"
      u"\u2019\u201A\u2122\uFB01\uFB02\u0141\u0152\u0160\u0178\u017D\u0131\u0142\u0153\u0161\u017E\uFFFD"
      u"\u20AC";
  for (size_t i = 0; from18[i]; ++i) table[0x18 + i] = from18[i];
  for (size_t i = 0; from7F[i]; ++i) table[0x7F + i] = from7F[i];
  table[0xAD] = replacementCharacter;
  return table;
}();

/* The byte of a character; 0 when there is none. */
char BXUnicodeToPDFDocByte(char16_t c) {
  // Byte 0xA0 is the euro sign here, so a no-break space becomes a plain one.
  if (c == 0xA0) return ' ';
  if (c == 0xFFE1) return '\xA3'; /* the fullwidth pound sign */
  // The table holds this at bytes without a character, such as 0x7F, and the search would return
  // one of those.
  if (c == replacementCharacter) return 0;
  if (c < characters.size() && characters[c] == c) return static_cast<char>(c);
  for (size_t byte = 0x18; byte <= 0xA0; ++byte)
    if (characters[byte] == c) return static_cast<char>(byte);
  return 0;
}

}  // namespace

String toPDFDocEncoding(std::u16string_view text, bool* lossy) {
  String bytes;
  bytes.reserve(text.size());
  for (char16_t c : text) {
    // Bidirectional formatting controls vanish without counting as a loss.
    if (c >= 0x202A && c <= 0x202E) continue;
    char byte = BXUnicodeToPDFDocByte(c);
    if (byte || !c) {
      bytes += byte;
      continue;
    }
    if (lossy) *lossy = true;
    const char16_t* parts = BXUnicodeDecompose(c);
    if (!parts) bytes += unmapped;
    // A letter whose accent has no byte keeps its base: a with a macron, taken apart, becomes 'a'
    // and 0x95.
    for (; parts && *parts; ++parts) {
      char part = BXUnicodeToPDFDocByte(swapUnit(*parts));
      bytes += part ? part : unmapped;
    }
  }
  return bytes;
}

String16 fromPDFDocEncoding(std::string_view bytes) {
  String16 text;
  text.reserve(bytes.size());
  for (char byte : bytes) {
    char16_t c = characters[static_cast<uint8_t>(byte)];
    // Ligatures are spelled out, so the text can be longer than the bytes, and byte 0x93 does not
    // survive a round trip.
    if (c == 0xFB01)
      text += u"fi";
    else if (c == 0xFB02)
      text += u"fl";
    else
      text += c;
  }
  return text;
}

}  // namespace tovk
