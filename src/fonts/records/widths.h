/* The advance of every character code of a font. One pass over a string gives its codes, their CIDs and their
 * widths, and allocates nothing:
 *
 *     const PDFontWidthsRec& widths = PDFontFindOrMakeWidthsRec(font);
 *     while (!text.empty()) {
 *       const ShownCode code = widths.next(text);
 *       pen += code.width;
 *     }
 *
 * Lengths are in text space: 1 is the font size. A record lives until the font's document closes. */
#pragma once

#include <array>

#include "fonts/codes/code_reader.h"
#include "fonts/records/cid_widths.h"
#include "fonts/records/font.h"

namespace tovk {

struct ShownCode {
  uint32_t code = 0;       /* the code's bytes as a big-endian number */
  uint16_t cid = 0;        /* in a simple font, equal to `code` */
  uint8_t length = 1;      /* in bytes */
  uint8_t descendant = 0;  /* index of the CIDFont within a Type 0 font */
  float width = 0;         /* the advance along the writing direction; negative in vertical writing */
  BXRealPoint origin = {}; /* the position vector of vertical writing; zero in horizontal writing */

  /* Whether word spacing applies to this code. */
  bool isSpace() const { return code == ' ' && length == 1; }
};

/* Character and word spacing, already divided by the font size. */
struct TextSpacing {
  float character = 0, word = 0;

  float advanceOf(const ShownCode& code) const {
    return code.width + character + (code.isSpace() ? word : 0);
  }
};

struct PDFontSimpleWidths {
  int firstCode = 0, lastCode = 255; /* FirstChar and LastChar */
  std::array<float, 256> widths = {};
};

struct PDFontWidthsProcs;

class PDFontWidthsRec : public BXAlloc {
 public:
  explicit PDFontWidthsRec(PDFont font);

  /* Removes the next code from `text`, which must not be empty. Raises badCMap for a code that selects no
   * CID. */
  ShownCode next(std::string_view& text) const {
    if (!cidFonts_.empty()) return PDFontType0NextWidth(text, vertical_);
    const auto byte = static_cast<uint8_t>(text[0]);
    text.remove_prefix(1);
    return {.code = byte, .cid = byte, .width = simple_.widths[byte]};
  }
  /* Like next(), but returns the horizontal width even for a vertical font. */
  ShownCode nextHorizontal(std::string_view& text) const {
    return vertical_ ? PDFontType0NextWidth(text, false) : next(text);
  }
  /* Returns the total advance of a string, in text space. */
  float advance(std::string_view text, TextSpacing spacing = {}) const;

  bool isVertical() const { return vertical_; }
  const PDCodeReader& reader() const { return reader_; }
  const PDFontSimpleWidths& simple() const { return simple_; }          /* zeros for a Type 0 font */
  const Vector<PDFontCIDWidths>& cidFonts() const { return cidFonts_; } /* empty for a simple font */

 private:
  ShownCode PDFontType0NextWidth(std::string_view& text, bool vertical) const;

  [[maybe_unused]] const PDFontWidthsProcs* procs_; /* must be first: plug-ins call through it */
  PDCodeReader reader_;
  bool vertical_ = false;
  Vector<PDFontCIDWidths> cidFonts_;
  PDFontSimpleWidths simple_;
};

/* Builds the font's widths record. Unusable widths add an error to the document's error list, and are
 * replaced by those of Helvetica. Raises bytesNotReady and, for a Type 0 font, the errors of
 * PDFontAcquireEncodingRec; the next call then tries again. */
const PDFontWidthsRec& PDFontNewWidthsRec(PDFont font);
inline const PDFontWidthsRec& PDFontFindOrMakeWidthsRec(PDFont font) {
  return font->widthsRec ? *font->widthsRec : PDFontNewWidthsRec(font);
}

/* Returns the width of each code of a simple font, in text space. */
inline const std::array<float, 256>& PDFontGetFixedWidths(PDFont font) {
  return PDFontFindOrMakeWidthsRec(font).simple().widths;
}

/* Returns the glyph ID for a CID of a Type 0 font, using the CIDToGIDMap of the font's CIDFont. */
uint16_t PDFontCIDToGID(PDFont font, uint16_t cid);

/* ---- For plug-ins ---- */

/* The first member of a PDFontWidthsRec points to this table. Each procedure but `release` reads one code
 * at `*text`, advances `*text` past the code, and reduces `*length` accordingly. */
struct PDFontWidthsProcs {
  using Record = const PDFontWidthsRec*;
  int32_t (*glyphUnitWidth)(Record record, const uint8_t** text, int32_t* length);
  BXFixed (*nextWidth)(Record record, const uint8_t** text, int32_t* length);
  float (*nextWidthFloat)(Record record, const uint8_t** text, int32_t* length);
  float (*nextHorizontalWidthFloat)(Record record, const uint8_t** text, int32_t* length);
  BXFixed (*nextWidthWithVector)(Record record, const uint8_t** text, int32_t* length, BXFixed* width,
                                 BXFixedPoint* vector);
  float (*nextWidthWithVectorFloat)(Record record, const uint8_t** text, int32_t* length, float* width,
                                    BXRealPoint* vector);
  void (*release)(Record record);
};
extern const PDFontWidthsProcs widthsProcsForPlugIns;
/* Returns the font's widths record for a plug-in. The record stays valid until it is passed to
 * PDFontWidthsProcs::release. */
extern "C" const PDFontWidthsRec* PDFontAcquireWidthsRec(PDFont font);

}  // namespace tovk
