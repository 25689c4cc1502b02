/* The parts that a written CFF font consists of. */
#pragma once

#include "fonts/cff/description.h"

namespace tovk {

/* The strings of a font; the standard ones need no room. */
class CffStrings {
 public:
  uint16_t Id(const String& text);
  const Vector<ByteSpan>& custom() const { return custom_; }

 private:
  Map<String, uint16_t> ids_;
  Vector<ByteSpan> custom_; /* into the keys of ids_ */
};

void writeCffIndex(ByteWriter& out, const Vector<ByteSpan>& elements);

/* What names the glyphs from the second on. */
void writeCharset(ByteWriter& out, const Vector<uint16_t>& ids);
/* The glyphs from the second on with their codes, those without any last; `ids` are their names. */
void writeEncoding(ByteWriter& out, const Vector<const Vector<uint8_t>*>& codes, const Vector<uint16_t>& ids);
void writeFDSelect(ByteWriter& out, const Vector<uint8_t>& fds);

/* Dictionaries. An offset always takes the same room, so that it can be filled in later. */
void writeDictEntry(ByteWriter& out, uint16_t op, const Vector<double>& operands, bool deltas = false);
void writeDictOffset(ByteWriter& out, uint16_t op, std::initializer_list<size_t> offsets);
void writeTopDict(ByteWriter& out, const FontTopDict& top, CffStrings& strings);
void writeFontDict(ByteWriter& out, const FontFDDict& fd,
                   CffStrings& strings); /* without its Private entry */
void writePrivateDict(ByteWriter& out, const FontPrivateDict& dict);

struct CffWidths {
  double standard = 0, nominal = 0; /* defaultWidthX and nominalWidthX */
};
/* The pair that makes the charstrings shortest. */
CffWidths chooseWidths(Vector<double> widths);

}  // namespace tovk
