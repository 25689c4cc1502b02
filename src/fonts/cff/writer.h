/* Writes one CFF font, out of the glyphs of one font or of several. A glyph that comes again must be the
 * same, and a code of the built-in encoding must always mean the same glyph; whatever does not fit together,
 * or outgrows the format, raises badFontProgram. */
#pragma once

#include "fonts/cff/charstring_writer.h"

namespace tovk {

class CffWrite : public CharstringWriter {
 public:
  explicit CffWrite(bool cidKeyed) : cidKeyed_(cidKeyed) {}

  /* Says which font dictionaries the next glyphs refer to. One that an earlier font had too becomes one with
   * it; another one under the same name does not go with it. */
  void MergeFDs(const Vector<FontFDDict>& fds);

  /* `top` describes the font; its FDArray does not count. */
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

  void AddCodes(size_t glyph, const Vector<uint8_t>& codes);
  void DropUnusedFDs();

  const bool cidKeyed_;
  uint64_t bytes_ = 0; /* of all charstrings */
  Vector<FontFDDict> fds_;
  Vector<uint8_t> fdMap_; /* from the present font's to ours */
  Vector<Glyph> glyphs_;
  Map<String, size_t> byName_;
  Map<uint16_t, size_t> byCID_;
  Map<uint8_t, size_t> byCode_;
};

}  // namespace tovk
