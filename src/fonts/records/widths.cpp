/*
 * Turns the bytes of a shown string into codes, CIDs and advances, and fills the 256-entry width
 * array that PDFontGetWidths returns. A font's record is built at its first use and stored in the
 * font; reading text afterwards is const and only looks things up. A simple font indexes its
 * widths by byte, while a Type 0 font goes through its code reader to a CID and then to the widths
 * of the chosen descendant. CID widths are in thousandths of the font size and are scaled to text
 * space here. The glyph map of a Type 0 font is loaded apart from the record, when PDFontCIDToGID
 * first needs it.
 */
#include "fonts/records/widths.h"

#include <algorithm>
#include <cmath>

#include "fonts/encodings/encoding_record.h"
#include "fonts/records/simple_widths.h"
#include "fonts/shared_tables.h"
#include "objects/type_tests.h"
#include "support/streams/stream.h"

namespace tovk {
namespace {

constexpr float perGlyphUnit = 0.001f;

// Rounds halves upward, so 499.5 gives 500 and -0.5 gives 0; what exceeds 16 bits is clamped.
int16_t glyphUnits(double width) { return saturate<int16_t>(std::floor(width + 0.5)); }

/* Reads the glyph ID of each CID from a CIDToGIDMap stream; from a damaged stream, what can be read. */
Vector<uint16_t> readGlyphIDs(KelObj map) {
  Vector<uint16_t> glyphs;
  // The vector is declared outside the lambda, so the entries read before the damage are kept.
  unlessDamaged([&] {
    const IOStm stream = BXStmToIOStm(KelStreamOpenStm(map, KelStmModeDecoded), false);
    // Stops at 65536 entries, one for each possible CID. If the stream ends after a high byte, the
    // low byte counts as 0: a last byte of 0x12 gives 0x1200.
    for (int high; glyphs.size() <= UINT16_MAX && (high = stream->GetByte()) >= 0;)
      glyphs.push_back(static_cast<uint16_t>(high << 8 | std::max(stream->GetByte(), 0)));
  });
  return glyphs;
}

/* Returns the CIDToGIDMap, shared by all fonts that use its stream; null for Identity. */
std::shared_ptr<const Vector<uint16_t>> PDFontLoadCIDToGIDMap(PDFont font) {
  using GlyphIDs = Vector<uint16_t>;
  const KelObj map = entryOf(PDFontGetDescendant(font, 0)->fontDict, atoms::CIDToGIDMap);
  if (!isStream(map)) return nullptr;
  // The cast holds only as long as tables stored under the CIDToGIDMap key are GlyphIDs vectors.
  return std::static_pointer_cast<const GlyphIDs>(readSharedTable(map, atoms::CIDToGIDMap, [&] {
    return std::allocate_shared<GlyphIDs>(Allocator<GlyphIDs>(), readGlyphIDs(map));
  }));
}

/* Makes the widths of two codes of one glyph equal. `usual` wins, unless it is 0. */
void makeAgree(int16_t& usual, int16_t& second) {
  // With 250 and 0 both become 250; with 0 and 278 both become 278.
  if (usual != 0)
    second = usual;
  else
    usual = second;
}

void getSimpleWidths(PDFont font, int16_t* widths) {
  constexpr uint8_t space = ' ', hyphen = '-', macSpace = 202, windowsSpace = 160, windowsHyphen = 173;
  const PDFontSimpleWidths& simple = PDFontFindOrMakeWidthsRec(font).simple();
  // Codes outside the range keep the 0 that PDFontGetWidths put there.
  for (int code = simple.firstCode; code <= simple.lastCode; ++code)
    widths[code] = glyphUnits(simple.widths[code] * 1000.0);
  if (font->encodingIndex == kPDMacRomanEncoding) makeAgree(widths[space], widths[macSpace]);
  if (font->encodingIndex == kPDWinAnsiEncoding) {
    makeAgree(widths[space], widths[windowsSpace]);
    makeAgree(widths[hyphen], widths[windowsHyphen]);
  }
}

/* Fills `widths`, by ASCII code, for a Type 0 font. Outside the standard character collections, CIDs 1 to 95
 * are taken for the printable ASCII characters. Returns whether any width was found. */
bool getASCIIWidths(PDFont font, int16_t* widths) {
  // Only the first descendant is consulted.
  const PDFontCIDWidths& cidWidths = PDFontFindOrMakeWidthsRec(font).cidFonts()[0];
  const auto ranges = CJKCollectionUnicodeRanges(font->cidSystemInfo);
  for (const UnicodeCIDRange& range : ranges)
    for (int code = range.first; code <= range.last; ++code)
      widths[code] =
          glyphUnits(PDFontCIDWidth(cidWidths, static_cast<uint16_t>(range.firstCID + code - range.first)));
  // With a known collection the result is true even where the widths are just defaults.
  if (!ranges.empty()) return true;

  bool any = false;
  for (int code = ' '; code <= '~'; ++code) {
    // Space is CID 1, "A" is 65 - 32 + 1 = 34 and "~" is 95. Only widths listed in the table
    // count; a code without one stays 0.
    const CIDWidthRange* range =
        cidWidths.wTable ? cidWidths.wTable->find(static_cast<uint16_t>(code - ' ' + 1)) : nullptr;
    if (range) widths[code] = glyphUnits(range->width);
    any |= range != nullptr;
  }
  return any;
}

}  // namespace

// A simple font leaves cidFonts_ empty, and next() tells the two kinds of font apart by that.
PDFontWidthsRec::PDFontWidthsRec(PDFont font) : procs_(&widthsProcsForPlugIns) {
  if (!font->isType0()) {
    simple_ = PDFontReadSimpleWidths(font);
    return;
  }
  reader_ = PDFontAcquireEncodingRec(font).reader;
  vertical_ = font->wMode != 0;
  for (PDFont descendant : font->descendants) cidFonts_.push_back(PDFontMakeCIDWidths(descendant));
}

ShownCode PDFontWidthsRec::PDFontType0NextWidth(std::string_view& text, bool vertical) const {
  ShownCode shown;
  if (reader_.isIdentity() && text.size() >= 2) {
    // Two bytes, high one first: 0x01 0x41 is CID 321. A single leftover byte goes to the reader
    // instead.
    shown.cid = static_cast<uint16_t>(static_cast<uint8_t>(text[0]) << 8 | static_cast<uint8_t>(text[1]));
    shown.code = shown.cid;
    shown.length = 2;
    text.remove_prefix(2);
  } else {
    CMapCode code;
    reader_.next(text, code);
    const bool isCID = code.kind == CMapKind::cid || code.kind == CMapKind::undefined ||
                       (code.kind == CMapKind::text && code.size == 2);
    // The descendant index comes from the CMap, so it is checked before it selects an element of
    // cidFonts_.
    require(isCID && code.font < cidFonts_.size(), err::badCMap);
    shown = {code.code, static_cast<uint16_t>(code.value), code.length, code.font};
  }
  const PDFontCIDWidths& widths = cidFonts_[shown.descendant];
  if (vertical) {
    const CIDWidthRange metrics = PDFontCIDVerticalMetrics(widths, shown.cid);
    shown.width = metrics.width * perGlyphUnit;
    shown.origin = {metrics.vx * perGlyphUnit, metrics.vy * perGlyphUnit};
  } else {
    shown.width = PDFontCIDWidth(widths, shown.cid) * perGlyphUnit;
  }
  return shown;
}

float PDFontWidthsRec::advance(std::string_view text, TextSpacing spacing) const {
  // Summing in double keeps rounding errors from piling up over a long string.
  double sum = 0;
  while (!text.empty()) sum += spacing.advanceOf(next(text));
  return static_cast<float>(sum);
}

const PDFontWidthsRec& PDFontNewWidthsRec(PDFont font) {
  // The record is assigned only once it is complete, so an error raised while building it leaves
  // the font's widthsRec as it was.
  font->widthsRec = std::make_unique<PDFontWidthsRec>(font);
  return *font->widthsRec;
}

uint16_t PDFontCIDToGID(PDFont font, uint16_t cid) {
  // A null map is stored too, so that an Identity font is not looked up again at the next call.
  if (!font->cidToGid) font->cidToGid = PDFontLoadCIDToGIDMap(font);
  const Vector<uint16_t>* glyphs = font->cidToGid->get();
  // An empty map, as from an unreadable stream, acts like Identity. With a map of 100 entries, CID
  // 100 and above give glyph 0.
  if (!glyphs || glyphs->empty()) return cid;
  return cid < glyphs->size() ? (*glyphs)[cid] : uint16_t{0};
}

}  // namespace tovk

BXBool PDFontGetWidths(PDFont font, int16_t* widths) {
  using namespace tovk;
  return edge([&]() -> BXBool {
    PDFontValidate(font);
    require(widths != nullptr);
    // `widths` must have room for 256 entries; those that get no width read 0.
    std::fill_n(widths, 256, 0);
    if (font->isType0()) return getASCIIWidths(font, widths);
    getSimpleWidths(font, widths);
    return true;
  });
}
