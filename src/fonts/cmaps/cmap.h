/* CMaps: how a string is cut into character codes of one to four bytes, and what each code means: a CID,
 * or a text in some other encoding.
 *
 * In a CMapRange, a code is held in the upper bytes of a 32-bit word, so that codes of all lengths sort in
 * one order; a range covers every word that begins with one of its codes. The vectors `mappings` and
 * `undefined` of a PDCMap are sorted and free of overlaps: where definitions overlap, CMapBuilder keeps
 * the last. */
#pragma once

#include <string_view>

#include "support/memory.h"

namespace tovk {

enum class CMapKind : uint8_t {
  text = 0, /* a text of up to 4 bytes, stored as a big-endian number */
  cid = 1,
  undefined = 2, /* from a notdef range */
  glyphName = 3, /* never in a CMap; PDCodeReader returns it for one-byte encodings */
  longText = 5
};

struct CMapRange {
  uint32_t low, high; /* inclusive */
  uint32_t value;     /* what the first code maps to; for longText, an index in PDCMap::longTexts */
  uint8_t length;     /* bytes in each code */
  uint8_t size;       /* bytes in the text; for longText, a number to add to the text's last byte */
  uint8_t font;
  CMapKind kind;
};

/* A decoded code. */
struct CMapCode {
  uint32_t code = 0;
  uint8_t length = 0;
  uint8_t font = 0; /* the font number that the CMap selects with usefont */
  CMapKind kind = CMapKind::undefined;
  uint8_t size = 0;   /* for kind `text`: the length of the text, in bytes */
  uint32_t value = 0; /* a CID, or for kind `text` the text as a big-endian number */
  String text;        /* for the kinds `longText` and `glyphName` */
};

struct PDCMap : BXAlloc {
  Vector<CMapRange> mappings, undefined;
  Vector<CMapRange> codeSpace; /* in the order of definition */
  Vector<String> longTexts;
  uint8_t shortest = 0, longest = 4; /* the shortest and longest code of the codespace ranges, in bytes */

  /* The CMapName, CIDSystemInfo and WMode that the CMap declares. */
  String name, registry, ordering;
  int32_t supplement = 0;
  bool vertical = false;
};

/* Removes the next code from `text` and decodes it; returns false if `text` is empty. An unmapped code
 * gets the kind `undefined`, value 0, and the length that fits the codespace ranges best. With
 * `undefinedOnly`, `cmap.mappings` is ignored. */
bool CMapDecodeNext(const PDCMap& cmap, std::string_view& text, CMapCode& result, bool undefinedOnly = false);

/* Removes the next code from `text`, and writes its CID (two bytes) or text to `buffer` if that fits into
 * `room` bytes. Up to four bytes of `buffer` are zeroed first. Returns the size of the CID or text, or -1
 * if `text` is empty. Nothing in the library calls it. */
int32_t CMapMapNext(const PDCMap& cmap, std::string_view& text, char* buffer, size_t room,
                    uint16_t* font = nullptr);

/* Removes the next code from `text`, and returns the code as a number. */
uint32_t CMapNextCode(const PDCMap& cmap, std::string_view& text);
/* Returns the length in bytes of the first code of `text`, going only by the codespace and notdef ranges;
 * 0 if `text` is empty. */
uint32_t CMapCodeLength(const PDCMap& cmap, std::string_view text);

}  // namespace tovk
