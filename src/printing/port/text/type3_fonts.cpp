/* Writes PDF Type 3 fonts as PostScript Type 3 fonts, so that the printer can cache their glyphs. A font
 * is defined empty, and each glyph is added just before its first use, by drawing its content through the
 * port into a procedure. */
#include "fonts/encodings/encoding_record.h"
#include "printing/fonts/font_names.h"
#include "printing/port/text/glyph_run.h"

namespace tovk {
namespace {

using graphics::Matrix;

/* Defines the font without glyphs. FontBBox is all zeros, meaning unknown, because the FontBBox in the
 * document is often wrong. */
void EmitType3Font(PSOutput& out, PDFont font, const Matrix& fontMatrix) {
  out.print("10 dict begin\nT3Defs\n/FontType 3 def\n/FontName /%s def\n/FontMatrix ",
            fontResourceName(font));
  PSWriteMatrix(out, fontMatrix);
  out.print(
      "def\n/FontBBox [0 0 0 0] def\n/Encoding [256 nND] def\n"
      "/GlyphProcs 257 dict dup /.notdef {250 0 d0} bind put def\n"
      "FontName currentdict end\ndefinefont pop\n");
}

/* Returns the glyph name for a code. A code without a name gets ".c<code>", so that ".notdef" is never
 * redefined. So does a name over 127 bytes, the limit of PostScript names. */
String glyphNameOf(PDFont font, uint8_t code) {
  constexpr size_t longestName = 127;
  const char* given = PDFontEncodingArray(font, true).GetName(code);
  const std::string_view name = given ? given : ".notdef";
  return name == ".notdef" || name.size() > longestName ? ".c" + String(std::to_string(code)) : String(name);
}

void Type3GlyphMetricsHook(PSOutput& out, const Type3GlyphMetrics& metrics) {
  const graphics::Rect& box = metrics.bounds;
  if (box.empty() || isUnbounded(box)) return out.print("%F 0 setcharwidth\n", metrics.width);
  out.print("%F 0 %F %F %F %F setcachedevice\n", metrics.width, box.x0, box.y0, box.x1, box.y1);
}

/* Adds one glyph procedure to the font. Returns false if the glyph's content is damaged. */
bool writeGlyphProc(PDPSPrintPortImpl& port, PDFont font, Type3Source& glyphs, uint8_t code,
                    const Matrix& toDevice) {
  return port.writeUnlessDamaged([&] {
    const Type3GlyphMetrics metrics = glyphs.measure(code);
    port.out.print("/%s %d %N", fontResourceName(font), code, glyphNameOf(font, code));
    port.writeBody({.isGlyph = true, .colorForbidden = true, .toDevice = toDevice}, [&] {
      Type3GlyphMetricsHook(port.out, metrics);
      glyphs.paint(code);
    });
    port.out.print(" bind pdf_addglyph\n");
  });
}

/* Adds the glyphs of `text` that the printer lacks to its font. `defined` holds, for each character code,
 * the save level in which its glyph was added. Returns false if a glyph's content is damaged. */
bool WriteGlyphProcs(PDPSPrintPortImpl& port, const IETextInstance& text, Type3Source& glyphs,
                     std::array<SaveMark, 256>& defined) {
  const Matrix toDevice = glyphs.fontMatrix() * text.matrix * port.state().matrix;
  for (const uint8_t code : text.codes) {
    if (port.job.levels.holds(defined[code]) || !glyphs.hasGlyph(code)) continue;
    if (!writeGlyphProc(port, text.font, glyphs, code, toDevice)) return false;
    defined[code] = port.job.levels.mark();
  }
  return true;
}

class Type3ShowOp final : public MarkingOp {
 public:
  Type3ShowOp(PDPSPrintPortImpl& port, const GlyphRun& run) : port_(port), run_(run) {}

  void Mark() override { run_.write(port_, GlyphUse::fill); }
  /* A glyph may be an image, which adds nothing to a clipping path. */
  bool clipsExactly() const override { return false; }
  void Clip() override {
    port_.out.print("n\n");
    run_.write(port_, GlyphUse::addToPath);
    port_.out.print(" W n\n");
  }

 private:
  PDPSPrintPortImpl& port_;
  const GlyphRun& run_;
};

std::optional<GlyphRun> PrintDownloadType3Glyphs(PDPSPrintPortImpl& port, const IETextInstance& text,
                                                 Type3Source& glyphs, bool forBody) {
  PrintJob& job = port.job;
  std::array<SaveMark, 256>& defined = job.fonts.emitType3Font(
      text.font, forBody, [&] { EmitType3Font(port.out, text.font, glyphs.fontMatrix()); });
  if (!WriteGlyphProcs(port, text, glyphs, defined)) return std::nullopt;
  return GlyphRun::take(job, text, {}, text.matrix);
}

}  // namespace

bool PDPSPrintPortImpl::ShowType3(const IETextInstance& text, Type3Source& glyphs) {
  constexpr double largestGlyphUnit = 2e4; /* in points: the longest that one unit of glyph space may be */
  const Matrix glyph = glyphs.fontMatrix() * text.matrix * state().matrix;
  if (std::max(std::hypot(glyph.a, glyph.b), std::hypot(glyph.c, glyph.d)) > largestGlyphUnit ||
      !isWithinPrinterLimits(text, state().matrix))
    return false;
  bool handled = true;
  guarded([&] {
    if (!canMark() || !(glyphs.fontMatrix() * text.matrix).inverse()) return;
    NewPath();
    if (!out.inBody()) job.fonts.PrintFlushFontsIfDue();
    std::optional<GlyphRun> run;
    writeAhead([&, forBody = out.inBody()] { run = PrintDownloadType3Glyphs(*this, text, glyphs, forBody); });
    handled = run.has_value();
    if (!run) return;
    Type3ShowOp op(*this, *run);
    Paint(op);
  });
  return handled;
}

}  // namespace tovk
