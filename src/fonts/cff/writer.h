/* Writes one CFF font from the glyphs of one or more fonts. A glyph that is added twice must be identical,
 * and a code of the built-in encoding must always mean the same glyph. Conflicts, and data too large for the
 * format, raise badFontProgram. */
#pragma once

#include "fonts/cff/charstring_writer.h"
#include "fonts/cff/tables.h"

namespace tovk {

class CffWrite : public CharstringWriter {
 public:
  explicit CffWrite(bool cidKeyed) : cidKeyed_(cidKeyed) {}

  /* Sets the Font DICTs that the FD indexes of the next glyphs refer to. A DICT that equals one from an
   * earlier call is stored only once. A DICT that differs from an earlier one with the same FontName is a
   * conflict. */
  void CffWriteMergeFDs(const Vector<FontFDDict>& fds);

  /* Returns the program with all glyphs added so far. `top` describes the font; its FDArray is ignored. */
  Vector<uint8_t> Write(FontTopDict top);

 protected:
  void Store(const FontGlyphInfo& info, double width, Vector<uint8_t> charstring) override;

 private:
  struct Glyph {
    String name;
    uint16_t CID;
    uint8_t FD;
    Vector<uint8_t> codes;
    double width;
    Vector<uint8_t> charstring;
  };
  struct Body;

  void CffWriteEndFont(FontTopDict& top);
  Vector<uint8_t> CffWriteEndSet(const FontTopDict& top);
  void addCodes(size_t glyph, const Vector<uint8_t>& codes);
  void dropUnusedFDs();
  void sortGlyphs();
  Vector<CffWidths> prependWidths();
  Body writeBody(CffStrings& strings);
  void writeFDArray(ByteWriter& out, const Body& body, size_t start, CffStrings& strings) const;
  ByteWriter writeHead(const FontTopDict& top, const Body& body, size_t start, CffStrings& strings) const;

  const bool cidKeyed_;
  uint64_t bytes_ = 0; /* total size of the stored charstrings */
  Vector<FontFDDict> fds_;
  Vector<uint8_t> fdMap_; /* maps the FD indexes of the last CffWriteMergeFDs call to indexes in fds_ */
  Vector<Glyph> glyphs_;
  /* These three give indexes in `glyphs_`, until sortGlyphs changes the order. */
  Map<String, size_t> byName_;
  Map<uint16_t, size_t> byCID_;
  Map<uint8_t, size_t> byCode_;
};

}  // namespace tovk
