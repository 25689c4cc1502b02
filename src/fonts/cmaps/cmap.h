/* CMaps: how a string is cut into character codes of one to four bytes, and what each code means: a CID, or a
 * text in some other encoding.
 *
 * A code is held in the upper bytes of a 32-bit word, so that codes of all lengths sort in one order, and a
 * range stretches over everything that begins with one of its codes. A CMap is three sorted vectors of
 * ranges. In the first two no ranges overlap: CMapBuilder cuts out of each what was defined again later. */
#pragma once

#include <string_view>

#include "support/memory.h"

namespace tovk {

enum class CMapKind : uint8_t {
  text = 0, /* up to 4 bytes, as a number */
  cid = 1,
  undefined = 2, /* from a notdef range */
  glyphName = 3, /* only from the reader of a one-byte encoding */
  longText = 5
};

struct CMapRange {
  uint32_t low, high; /* inclusive */
  uint32_t value;     /* of the first code; for long texts an index in longTexts */
  uint8_t length;     /* of its codes, in bytes */
  uint8_t size;       /* of the text, in bytes; for long texts what is added to the last byte */
  uint8_t font;
  CMapKind kind;
};

/* A decoded code. */
struct CMapCode {
  uint32_t code = 0;
  uint8_t length = 0;
  uint8_t font = 0; /* in CMaps that choose between fonts */
  CMapKind kind = CMapKind::undefined;
  uint8_t size = 0;   /* of a text with up to 4 bytes */
  uint32_t value = 0; /* that text, or a CID */
  String text;        /* a longer one, or a glyph name */
};

struct PDCMap : BXAlloc {
  Vector<CMapRange> mappings, undefined;
  Vector<CMapRange> codeSpace; /* in the order of definition */
  Vector<String> longTexts;
  uint8_t shortest = 0, longest = 4; /* lengths of the codespace ranges */

  /* From the CMap file. */
  String name, registry, ordering;
  int32_t supplement = 0;
  bool vertical = false;
};

/* Takes the next code off the string; false at its end. A code that the CMap does not have is undefined, with
 * value 0 and the length that fits the code space best. With `undefinedOnly` the mappings are ignored. */
bool CMapDecodeNext(const PDCMap& cmap, std::string_view& text, CMapCode& result, bool undefinedOnly = false);

/* Takes the next code off, and writes what it stands for when it fits into the buffer, whose first four bytes
 * are cleared before. Returns its size, or -1 at the end of the string. */
int32_t CMapMapNext(const PDCMap& cmap, std::string_view& text, char* buffer, size_t room,
                    uint16_t* font = nullptr);

/* Takes the next code off the string, and returns it. */
uint32_t CMapNextCode(const PDCMap& cmap, std::string_view& text);
/* By the code space alone, except for codes that are declared undefined. 0 at the end of the string. */
uint32_t CMapCodeLength(const PDCMap& cmap, std::string_view text);

}  // namespace tovk
