/* The widths record as plug-ins see it: a table of plain procedures. */
#include <cmath>

#include "fonts/records/doc_resources.h"
#include "support/geometry/fixed.h"

namespace tovk {
namespace {

using Record = PDFontWidthsProcs::Record;

// Reads one code through a view of the plug-in's bytes. The pointer and the length change only
// after the read has succeeded, so an error leaves both as they were. A two-byte code taken from 5
// bytes moves `*text` by 2 and leaves 3.
ShownCode take(Record record, const uint8_t** text, int32_t* length, bool horizontal = false) {
  return edge([&] {
    require(record && text && *text && length && *length > 0);
    std::string_view rest(reinterpret_cast<const char*>(*text), static_cast<size_t>(*length));
    const ShownCode code = horizontal ? record->nextHorizontal(rest) : record->next(rest);
    *text += code.length;
    *length -= code.length;
    return code;
  });
}

int32_t glyphUnitWidth(Record record, const uint8_t** text, int32_t* length) {
  // Thousandths of the font size, rounded: a width of 0.5 gives 500.
  return saturate<int32_t>(std::floor(take(record, text, length).width * 1000.0 + 0.5));
}

BXFixed nextWidth(Record record, const uint8_t** text, int32_t* length) {
  return BXFloatToFixed(take(record, text, length).width);
}

float nextWidthFloat(Record record, const uint8_t** text, int32_t* length) {
  return take(record, text, length).width;
}

float nextHorizontalWidthFloat(Record record, const uint8_t** text, int32_t* length) {
  return take(record, text, length, true).width;
}

BXFixed nextWidthWithVector(Record record, const uint8_t** text, int32_t* length, BXFixed* width,
                            BXFixedPoint* vector) {
  const ShownCode code = take(record, text, length);
  // Both outputs are optional. The width is also the return value, so a caller that needs no
  // vector can pass null twice.
  if (width) *width = BXFloatToFixed(code.width);
  if (vector) *vector = {BXFloatToFixed(code.origin.x), BXFloatToFixed(code.origin.y)};
  return BXFloatToFixed(code.width);
}

float nextWidthWithVectorFloat(Record record, const uint8_t** text, int32_t* length, float* width,
                               BXRealPoint* vector) {
  const ShownCode code = take(record, text, length);
  if (width) *width = code.width;
  if (vector) *vector = code.origin;
  return code.width;
}

// Ends the hold that PDFontAcquireWidthsRec placed on the record.
void release(Record record) { releaseClientHold(record); }

}  // namespace

// The entries are matched to the struct by position. Several share one signature, so the compiler
// would not notice if two of them were swapped.
const PDFontWidthsProcs widthsProcsForPlugIns = {
    glyphUnitWidth,           nextWidth, nextWidthFloat, nextHorizontalWidthFloat, nextWidthWithVector,
    nextWidthWithVectorFloat, release};

const PDFontWidthsRec* PDFontAcquireWidthsRec(PDFont font) {
  return edge([&] {
    // Must come before the hold: it checks the font, and it may be what creates the widthsRec that
    // the next line passes on.
    const PDFontWidthsRec* record = &PDFontFindOrMakeWidthsRec(&checked(font));
    holdForClient(record, font->widthsRec);
    return record;
  });
}

}  // namespace tovk
