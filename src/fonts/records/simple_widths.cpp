/*
 * Produces 256 widths in text space for a font with one-byte codes. PDFontReadSimpleWidths tries
 * the Widths array, then a standard font of the same name, and at last Helvetica. On the way it
 * also sets the font's missingWidth and, for a standard font, its box.
 */
#include "fonts/records/simple_widths.h"

#include <algorithm>
#include <cmath>

#include "document/document.h"
#include "fonts/encodings/encoding_record.h"
#include "fonts/records/problems.h"
#include "fonts/records/standard_fonts.h"
#include "fonts/records/type3.h"
#include "objects/type_tests.h"
#include "support/geometry/fixed.h"
#include "support/strings.h"

namespace tovk {
namespace {

constexpr double largestWidth = 32767; /* in text space: the largest BXFixed */

// Looks up each code by its glyph name in the font's encoding, or in the built-in encoding when
// that gives no name. Thousandths become text space: 278 is stored as 0.278.
PDFontSimpleWidths PDFontBase14Widths(PDFont font, const StandardFont& standard) {
  const PDFontEncodingRec* encoding = PDFontGetEncodingRec(font);
  const GlyphNameTable& ownNames = glyphNamesOf(standard.encoding);
  const int16_t missing = PDBase14WidthByName(standard, "space").value_or(0);
  PDFontSimpleWidths result;
  for (int code = 0; code < 256; ++code) {
    const char* name = encoding ? encoding->glyphName(static_cast<uint8_t>(code)) : nullptr;
    std::optional<int16_t> width = PDBase14WidthByName(standard, viewOf(name ? name : ownNames[code]));
    /* Symbol and ZapfDingbats lack the glyph names of a Latin encoding, so fall back on the name in the
     * font's built-in encoding. */
    if (!width && !standard.isLatin()) width = PDBase14WidthByName(standard, viewOf(ownNames[code]));
    // Codes without a glyph get the width of the space, except the control codes of ZapfDingbats,
    // which get 0.
    const bool unused = standard.encoding == NamedEncoding::zapfDingbats && code < ' ';
    result.widths[code] = width.value_or(unused ? 0 : missing) / 1000.0f;
  }
  if (standard.encoding != NamedEncoding::zapfDingbats) font->missingWidth = missing;
  return result;
}

void takeBox(PDFont font, const StandardFont& standard) {
  const auto inTextSpace = [](int16_t value) { return BXFloatToFixed(value / 1000.0); };
  font->fontBBox = {inTextSpace(standard.box.left), inTextSpace(standard.box.top),
                    inTextSpace(standard.box.right), inTextSpace(standard.box.bottom)};
}

/* Returns nullopt if Widths is not an array, or FirstChar and LastChar are invalid. */
std::optional<PDFontSimpleWidths> readWidthsArray(PDFont font, KelObj array) {
  // A missing entry counts as 0, so FirstChar 32 without LastChar fails the range check below.
  const auto codeOf = [&](BXAtom key) {
    return saturate<int32_t>(asNumber(entryOf(font->fontDict, key)).value_or(0));
  };
  const int32_t first = codeOf(atoms::FirstChar), last = codeOf(atoms::LastChar);
  if (!isArray(array) || first < 0 || first > last || last > UINT8_MAX) return std::nullopt;
  if (const auto missing = asNumber(entryOf(PDFontGetFontDescriptor(font), atoms::MissingWidth)))
    font->missingWidth = saturate<int16_t>(std::round(*missing));

  // Type 3 widths are in glyph space and go through the font matrix: with a = 0.01 and e = 0,
  // width 50 becomes 0.5. Other fonts use thousandths.
  const double scale = font->isType3() ? type3FontMatrix(font).a : 0.001;
  const double offset = font->isType3() ? type3FontMatrix(font).e : 0;
  const auto inTextSpace = [&](double width) {
    return static_cast<float>(std::clamp(width * scale + offset, -largestWidth, largestWidth));
  };
  PDFontSimpleWidths result{first, last};
  // Codes outside FirstChar to LastChar keep the missing width, but a null or absent element
  // inside that range counts as 0. With codes 32 to 126 and 90 elements, codes 122 to 126 are read
  // as 0.
  result.widths.fill(inTextSpace(font->missingWidth));
  const int32_t length = KelArrayLength(array);
  for (int32_t i = 0; i <= last - first; ++i) {
    const KelObj width = i < length ? KelArrayGet(array, i) : kelNullObj;
    result.widths[first + i] = inTextSpace(isNull(width) ? 0 : KelFloatValue(width));
  }
  return result;
}

}  // namespace

// A Widths entry takes precedence over the standard metrics, even if it turns out to be unusable.
PDFontSimpleWidths PDFontReadSimpleWidths(PDFont font) {
  std::optional<PDFontSimpleWidths> result;
  const BXErrorCode error = unlessDamaged([&] {
    const KelObj array = entryOf(font->fontDict, atoms::Widths);
    if (!isNull(array)) {
      result = readWidthsArray(font, array);
    } else if (const StandardFont* standard = PDBase14ResourceRow(font->name())) {
      result = PDFontBase14Widths(font, *standard);
      takeBox(font, *standard);
    }
  });
  // `result` is set only after a complete read, so an array that fails half way contributes no
  // widths.
  if (result) return *result;
  // A font with neither a usable width source nor a name falls back without a report, unless
  // reading raised an error.
  if (error)
    PDDocNoteErrorString(font->doc, error, nullptr);
  else if (!font->name().empty())
    PDFontReportError(font, err::badFontWidths);
  return PDFontBase14Widths(font, *findStandardFont("Helvetica"));
}

}  // namespace tovk
