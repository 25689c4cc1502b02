/* Fills, strokes and clips text using PostScript fonts, or as outlines if no font is available. */
#include <algorithm>

#include "fonts/realization/substitutes.h"
#include "printing/fonts/font_setup.h"
#include "printing/fonts/text_runs.h"
#include "printing/port/text/glyph_run.h"
#include "printing/port/text/outlines.h"

namespace tovk {
namespace {

using graphics::Matrix;
using graphics::Rect;
using graphics::TextRef;

/* Text whose font and glyphs are defined in the printer. `run` is empty if the font is not a PDF font (see
 * fonts/text_runs.h). */
struct PreparedText {
  TextRef text;
  Matrix toUser;
  std::optional<GlyphRun> run;

  void write(PDPSPrintPortImpl& port, GlyphUse use) const {
    if (run) return run->write(port, use);
    auto show = [&] { PDFontPSShowTextRun(port.out, *text, toUser, showProcedure(use), port.job.client); };
    use == GlyphUse::addToPath ? show() : port.markPlates(show);
    port.written().font.reset();
  }
};

/* Returns the font matrix, including any synthetic italic. A downloaded font gets the slant that rendering
 * gives it. A printer-resident font is slanted if its name has an ",Italic" suffix, unless the printer has a
 * standard font in that style. */
Matrix fontMatrixOf(PrintJob& job, const graphics::Text& text, const IETextInstance& instance,
                    FontSource source) {
  if (source == FontSource::download) return Matrix{1, 0, 0, -1, 0, 0} * text.matrix;
  PDFont font = instance.font;
  const ResidentName name = font->isType0() ? residentNameOf(&font->glyphFont()) : printerNameOf(job, font);
  const bool isSlanted = name.style & kFontItalic;
  return Matrix{1, 0, isSlanted ? -PDFontGetSyntheticSkew(instance.font) : 0, 1, 0, 0} * instance.matrix;
}

bool showsNothing(const TextRef& text, const Matrix& toUser) {
  return !text || !text->font || text->glyphs.empty() || !(text->matrix * toUser).inverse();
}

/* Downloads the font and glyphs that the text needs. Returns nullopt if the text must be drawn as
 * outlines. */
std::optional<PreparedText> DownloadTextFonts(PDPSPrintPortImpl& port, const TextRef& text,
                                              const Matrix& toUser) {
  PrintJob& job = port.job;
  const IETextInstance* instance = textInstanceOf(*text);
  if (instance && !isWithinPrinterLimits(*instance, toUser * port.state().matrix)) return std::nullopt;
  const bool inBody = port.out.inBody();
  std::optional<PreparedText> prepared;
  port.writeAhead([&] {
    if (!instance || instance->placed.empty()) {
      if (!inBody && PDFontPSDownloadTextRun(job.stm(), *text, job.client)) prepared = {text, toUser};
      return job.fonts.countPrinterMemory();
    }
    const FontSource source = job.fonts.PSEmitFontAtFirstUse(instance->font, inBody);
    if (source == FontSource::outlines) return;
    if (auto run =
            GlyphRun::take(job, *instance, toUser, fontMatrixOf(job, *text, *instance, source) * toUser))
      prepared = {text, toUser, std::move(run)};
  });
  return prepared;
}

/* Returns a bounding box of the glyphs in user space, with a margin because the printer's font may differ.
 * Returns nullopt if no glyph has an outline. */
std::optional<Rect> boundsOf(const graphics::Text& text, const Matrix& toUser) {
  constexpr double slack = 0.25; /* the margin, in ems */
  std::optional<Rect> all;
  for (const graphics::Glyph& glyph : text.glyphs) {
    graphics::Path outline;
    if (!text.font->outline(glyph.id, outline) || outline.empty()) continue;
    Rect box = noBounds;
    for (const graphics::Point p : outline.points) box = unite(box, {p.x, p.y, p.x, p.y});
    all = unite(all.value_or(noBounds), (text.glyphMatrix(glyph) * toUser).map(outset(box, slack)));
  }
  return all;
}

void narrowClipBox(PDPSPrintPortImpl& port, const Rect& bounds) {
  port.written().clipBox = port.written().clipBox & port.state().matrix.map(bounds);
}

class ShowOp final : public MarkingOp {
 public:
  ShowOp(PDPSPrintPortImpl& port, const PreparedText& text, GlyphUse use)
      : port_(port), text_(text), use_(use) {}

  void Mark() override {
    if (use_ == GlyphUse::stroke) port_.out.print("n\n");
    text_.write(port_, use_);
  }

  void Clip() override {
    port_.out.print("n\n");
    text_.write(port_, GlyphUse::addToPath);
    port_.out.print(use_ == GlyphUse::stroke ? "strokepath W n\n" : " W n\n");
    if (use_ == GlyphUse::fill) narrowClipBox(port_, boundsOf(*text_.text, text_.toUser).value_or(Rect{}));
  }

 private:
  PDPSPrintPortImpl& port_;
  const PreparedText& text_;
  const GlyphUse use_;
};

void showText(PDPSPrintPortImpl& port, const TextRef& text, graphics::Port::ShowMode mode,
              const Matrix& toUser) {
  if (showsNothing(text, toUser)) return;
  const std::optional<PreparedText> prepared = DownloadTextFonts(port, text, toUser);
  if (!prepared) return paintOutlines(port, *text, mode, toUser);
  ShowOp fill(port, *prepared, GlyphUse::fill), stroke(port, *prepared, GlyphUse::stroke);
  if (mode & graphics::Port::showFill) port.Paint(fill);
  if (mode & graphics::Port::showStroke) port.Paint(stroke);
}

/* Clips to the texts using PostScript fonts. Returns false, leaving the clip unchanged, if any text has no
 * such font. */
bool clipInPrinterFonts(PDPSPrintPortImpl& port, const graphics::TextList& texts) {
  Vector<PreparedText> all;
  Rect bounds = noBounds;
  for (const TextRef& text : texts) {
    const std::optional<Rect> box = showsNothing(text, {}) ? std::nullopt : boundsOf(*text, {});
    if (!box) continue;
    std::optional<PreparedText> prepared = DownloadTextFonts(port, text, {});
    if (!prepared) return false;
    all.push_back(std::move(*prepared));
    bounds = unite(bounds, *box);
  }
  if (all.empty()) return true;
  port.out.print("n\n");
  for (const PreparedText& text : all) text.write(port, GlyphUse::addToPath);
  port.out.print(" W n\n");
  narrowClipBox(port, bounds);
  return true;
}

}  // namespace

void PDPSPrintPortImpl::Show(const graphics::TextList& texts, ShowMode mode, const Matrix& toUser) {
  guarded([&] {
    NewPath();
    if (!out.inBody()) job.fonts.PrintFlushFontsIfDue();
    if (!canMark() || !(mode & (showFill | showStroke))) return;
    for (const TextRef& text : texts) showText(*this, text, mode, toUser);
  });
}

/* If no glyph has an outline, the clip is left unchanged. */
void PDPSPrintPortImpl::TextClip(const graphics::TextList& texts) {
  guarded([&] {
    NewPath();
    if (!out.inBody()) job.fonts.PrintFlushFontsIfDue();
    if (canMark() && clipInPrinterFonts(*this, texts)) return;
    if (addOutlines(*this, texts)) Clip();
    NewPath();
  });
}

}  // namespace tovk
