/* Writes the data structures of a CFF font. */
#pragma once

#include "fonts/cff/description.h"

namespace tovk {

/* The strings of a font that are not among the standard strings of CFF. */
struct CffStrings {
  Map<String, uint16_t> ids;
  Vector<ByteSpan> custom; /* the same strings in ID order; they point into the keys of `ids` */
};
/* Returns the string ID of `text`, and adds the text to `strings` if it is new. */
uint16_t CffWriteStringId(CffStrings& strings, const String& text);

/* Returns how many bytes, 1 to 4, are needed to write offsets up to `largest`. */
inline uint8_t cffOffsetSize(size_t largest) {
  return largest < 0x100 ? 1 : largest < 0x10000 ? 2 : largest < 0x1000000 ? 3 : 4;
}
void writeCffIndex(ByteWriter& out, const Vector<ByteSpan>& elements);

/* `ids` are the string IDs or CIDs of all glyphs but .notdef. */
void writeCharset(ByteWriter& out, const Vector<uint16_t>& ids);
/* `codes` and `ids` are the codes and string IDs of all glyphs but .notdef. Unencoded glyphs must come
 * last. */
void writeEncoding(ByteWriter& out, const Vector<const Vector<uint8_t>*>& codes, const Vector<uint16_t>& ids);
void writeFDSelect(ByteWriter& out, const Vector<uint8_t>& fds);

/* These write DICT data, each number in its shortest form. */
void writeDictEntry(ByteWriter& out, uint16_t op, const Vector<double>& operands, bool deltas = false);
void writeDictOffset(ByteWriter& out, uint16_t op, std::initializer_list<size_t> offsets);
void writeTopDict(ByteWriter& out, const FontTopDict& top, CffStrings& strings);
/* Writes all entries of a Font DICT except Private. */
void writeFontDict(ByteWriter& out, const FontFDDict& fd, CffStrings& strings);
void writePrivateDict(ByteWriter& out, FontPrivateDict dict);

struct CffWidths {
  double standard = 0, nominal = 0; /* defaultWidthX and nominalWidthX */
};
/* Returns the default and nominal width that make the charstrings of glyphs with these widths shortest. */
CffWidths chooseWidths(Vector<double> widths);

}  // namespace tovk
