/*
 * Translates a text instance into chunks of printer codes and shows them with explicit
 * displacements. `take` calls the client's callback until all code bytes are consumed, and copies
 * each result that has glyphs into a chunk with its font and one user-space origin per glyph.
 * `write` then selects the font of each chunk, unless the port's record says the printer has it,
 * and turns the origins into rounded steps. The limit of 200 glyphs is enforced in `take`; the
 * fixed array used for the steps relies on it.
 */
#include "printing/port/text/glyph_run.h"

#include <algorithm>

#include "printing/error_codes.h"
#include "printing/fonts/download_context.h"

namespace tovk {
namespace {

using graphics::Matrix;
using graphics::Point;

/* Limits for one show operator. Its displacement array, two numbers per glyph, is built on the operand
 * stack, which holds only 500 entries in old printers. */
constexpr size_t mostGlyphs = 200, mostCodeBytes = 4;

enum Displacements { none, alongX, alongY, alongBoth };

const char* showProcedure(GlyphUse use, Displacements displacements) {
  // The rows follow the order of `GlyphUse` and the columns that of `Displacements`, so the enums
  // and this table must change together.
  constexpr const char* names[][4] = {
      {"show", "pdfxs", "pdfys", "pdfxys"},
      {"pdf_strokepath", "pdf_xstrokepath", "pdf_ystrokepath", "pdf_xystrokepath"},
      {"pdf_charpath", "pdf_xcharpath", "pdf_ycharpath", "pdf_xycharpath"}};
  return names[static_cast<size_t>(use)][displacements];
}

/* Shows a string with explicit displacements between the glyph `origins`, which are in user space. Each
 * origin is rounded to a multiple of `unit` before the differences are taken, so that rounding errors do
 * not accumulate. */
void PSWriteShowString(PSOutput& out, std::string_view codes, std::span<const Point> origins, double unit,
                       GlyphUse use) {
  constexpr size_t glyphsPerLine = 11;
  out.print("%F %F m\n%S", origins[0].x, origins[0].y, codes);
  if (origins.size() == 1) return out.print(" %s\n", showProcedure(use, none));

  std::array<Point, mostGlyphs> steps = {};
  bool hasX = false, hasY = false;
  Point before;
  for (size_t i = 1; i < origins.size(); ++i) {
    const Point offset = origins[i] - origins[0];
    // Offsets are rounded from the first glyph, not from the previous one. With a unit of 0.01,
    // offsets of 0.333, 0.666 and 1 become 33, 67 and 100, so the steps are 0.33, 0.34 and 0.33
    // and add up to 1. Rounding each difference by itself would give 0.99.
    const Point place{std::round(offset.x / unit), std::round(offset.y / unit)};
    // Entry i - 1 is the move after glyph i - 1. The last glyph has no successor, so its entry
    // stays 0, but it is still written because the array needs one for each glyph.
    steps[i - 1] = (place - std::exchange(before, place)) * unit;
    hasX |= steps[i - 1].x != 0;
    hasY |= steps[i - 1].y != 0;
  }
  // If all glyphs share one origin, zeros are written along x; a plain show would advance by the
  // font's own widths.
  const Displacements kind = !hasY ? alongX : hasX ? alongBoth : alongY;
  out.print("\n[");
  for (size_t i = 0; i < origins.size(); ++i) {
    if (kind != alongY) out.print("%F ", steps[i].x);
    if (kind != alongX) out.print("%F ", steps[i].y);
    if ((i + 1) % glyphsPerLine == 0) out.print("\n");
  }
  out.print("] %s\n", showProcedure(use, kind));
}

/* Returns the `positions` array for a PDFontPSInputRun: x and y of each glyph's horizontal-writing origin,
 * in user space and relative to `start`. The pair is repeated for every byte of the glyph's code. */
Vector<float> positionsOf(const IETextInstance& instance, const Matrix& toUser, Point start) {
  Vector<float> positions;
  positions.reserve(2 * instance.codes.size());
  for (const PlacedCode& code : instance.placed) {
    const Point shift = instance.matrix.mapVector({code.shown.origin.x, code.shown.origin.y});
    const Point origin = toUser.map(code.origin - shift) - start;
    // With one pair per byte, a byte offset into the codes finds its position directly: the code
    // that starts at byte 4 has its pair at index 8.
    for (int i = 0; i < code.shown.length; ++i)
      positions.insert(positions.end(), {static_cast<float>(origin.x), static_cast<float>(origin.y)});
  }
  // Makes the array cover all bytes even if the lengths of the placed codes do not add up to the
  // size of the string.
  positions.resize(2 * instance.codes.size());
  return positions;
}

/* Moves each of `origins` from the glyph's horizontal-writing origin to the glyph's top center, which is
 * the origin in a vertical PostScript font. */
void ApplyVerticalDisplacements(std::span<Point> origins, PDFont font, std::string_view codes,
                                const Matrix& fontMatrix) {
  constexpr double usualTop = 0.88;
  const PDFontWidthsRec& widths = PDFontFindOrMakeWidthsRec(font);
  for (Point& origin : origins) {
    // If there are more glyphs than codes, the remaining ones count as 1 em wide. A width of 0.6
    // moves the origin by (0.3, 0.88) in glyph space.
    const double width = codes.empty() ? 1 : widths.nextHorizontal(codes).width;
    origin = origin + fontMatrix.mapVector({width / 2, usualTop});
  }
}

}  // namespace

const char* showProcedure(GlyphUse use) { return showProcedure(use, none); }

bool isWithinPrinterLimits(const IETextInstance& instance, const Matrix& toDevice) {
  constexpr double largestEm = 2e4, farthestOrigin = 1e5; /* in points */
  const Matrix em = instance.matrix * toDevice;
  // The rows of the matrix are the images of the em's two sides, so the longer one is tested,
  // whatever the rotation. The translation is covered by the test of the origins.
  return std::max(std::hypot(em.a, em.b), std::hypot(em.c, em.d)) <= largestEm &&
         std::ranges::all_of(instance.placed, [&](const PlacedCode& code) {
           return length(toDevice.map(code.origin)) <= farthestOrigin;
         });
}

std::optional<GlyphRun> GlyphRun::take(PrintJob& job, const IETextInstance& instance, const Matrix& toUser,
                                       const Matrix& fontMatrix) {
  PrintClientRec& client = job.client;
  GlyphRun run;
  // The translation is dropped because the origins already carry it, and so that equal fonts at
  // different places compare as equal in `selectFont`.
  run.fontMatrix_ = {fontMatrix.a, fontMatrix.b, fontMatrix.c, fontMatrix.d, 0, 0};
  // Requires at least one placed glyph.
  const Point start = toUser.map(instance.placed[0].origin);
  const Vector<float> positions = positionsOf(instance, toUser, start);
  uint8_t codes[mostGlyphs * mostCodeBytes];
  float places[2 * mostGlyphs];
  for (size_t at = 0; at < instance.codes.size();) {
    const PDFontPSInputRun input = {reinterpret_cast<const uint8_t*>(&instance.codes[at]),
                                    saturate<uint32_t>(instance.codes.size() - at), &positions[2 * at]};
    PDFontPSOutputRun output = {codes, sizeof codes, places, mostGlyphs};
    uint32_t consumed = 0, written = 0, glyphs = 0;
    uint16_t component = 0;
    if (!client.emitGlyphsProc(job.stm(), instance.font, &input, &output, &consumed, &written, &glyphs,
                               &component, &client)) {
      const PDFontDownloadContext context = client.fontDownloadContext;
      // The flag is cleared as it is read, so that a later failure is not mistaken for a damaged
      // font.
      require(context && std::exchange(context->metDamagedFont, false), err::fontDownloadFailed);
      return std::nullopt;
    }
    job.fonts.countPrinterMemory();
    // The counts from the callback are checked before the buffers are read. Requiring at least one
    // consumed byte guarantees that the loop ends.
    require(consumed > 0 && consumed <= input.length && written <= sizeof codes && glyphs <= mostGlyphs,
            err::textRunNotTaken);
    const std::string_view taken = std::string_view(instance.codes).substr(at, consumed);
    // Advances before the test for glyphs, so codes that produce none are skipped and not offered
    // again.
    at += consumed;
    if (glyphs == 0) continue;

    std::optional<FontSelection> font = job.fonts.selectionOf(instance.font, component);
    if (!font) return std::nullopt;
    Chunk& chunk = run.chunks_.emplace_back(Chunk{std::move(*font), String(codes, codes + written)});
    chunk.origins.reserve(glyphs);
    for (uint32_t i = 0; i < glyphs; ++i)
      chunk.origins.push_back(start + Point{places[2 * i], places[2 * i + 1]});
    if (chunk.font.isVertical)
      ApplyVerticalDisplacements(chunk.origins, instance.font, taken, run.fontMatrix_);
  }
  return run;
}

void GlyphRun::selectFont(PDPSPrintPortImpl& port, const FontSelection& font) const {
  const Matrix& m = fontMatrix_;
  std::optional<FontRecord>& written = port.written().font;
  if (written && written->font == font && written->matrix == m) return;
  const Point shift = m.mapVector({0, font.shift});
  // An upright, evenly scaled font needs only a size: a matrix of {12, 0, 0, 12} is written as 12.
  // A shift needs the full array even then.
  if (m.a == m.d && m.b == 0 && m.c == 0 && font.shift == 0)
    port.out.print("/%s %F Tf\n", font.name, m.a);
  else
    port.out.print("/%s [%F %F %F %F %F %F] Tf\n", font.name, m.a, m.b, m.c, m.d, shift.x, shift.y);
  written = {font, m};
}

void GlyphRun::write(PDPSPrintPortImpl& port, GlyphUse use) const {
  constexpr double partsOfAPoint = 100;
  const double unit =
      std::pow(10.0, std::floor(std::log10(1 / (partsOfAPoint * port.state().matrix.scale()))));
  for (const Chunk& chunk : chunks_) {
    selectFont(port, chunk.font);
    auto show = [&] { PSWriteShowString(port.out, chunk.codes, chunk.origins, unit, use); };
    // Adding to the path puts no ink on a plate, so it bypasses `markPlates`.
    use == GlyphUse::addToPath ? show() : port.markPlates(show);
  }
}

}  // namespace tovk
