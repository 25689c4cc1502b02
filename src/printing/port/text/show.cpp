/* Text. Filled text is shown in a font of the printer, every glyph at the place that the interpreter gave it.
 * Stroked text and text that clips go as outlines. */
#include <algorithm>

#include "fonts/records/font.h"
#include "graphics/text/text_instance.h"
#include "printing/error_codes.h"
#include "printing/port/print_port.h"
#include "printing/port/text/outlines.h"
#include "printing/port/text/shape_fonts.h"
#include "tovk/pd/font_download.h"

namespace tovk {
namespace {

using graphics::Matrix;
using graphics::Point;

/* Old printers hold 500 operands, and an array is built of them. */
constexpr size_t mostGlyphs = 200, mostCodeBytes = 4;

/* Glyphs of one font of the printer. */
struct Chunk {
  String fontName; /* empty: that of the PDF font's object */
  String codes;
  Vector<Point> origins;
};

struct Run {
  PDFont font = nullptr;
  Matrix matrix; /* of the font */
  Vector<Chunk> chunks;
};

/* Places are rounded before their differences are taken, so that errors do not add up. */
void PSWriteShowString(PSOutput& out, const Chunk& chunk, double unit) {
  constexpr size_t numbersPerLine = 11;
  const Vector<Point>& origins = chunk.origins;
  auto step = [&](size_t i) {
    if (i + 1 == origins.size()) return Point{};
    const Point from = origins[i] - origins[0], to = origins[i + 1] - origins[0];
    return Point{(std::round(to.x / unit) - std::round(from.x / unit)) * unit,
                 (std::round(to.y / unit) - std::round(from.y / unit)) * unit};
  };
  bool hasX = false, hasY = false;
  for (size_t i = 0; i < origins.size(); ++i) {
    hasX |= step(i).x != 0;
    hasY |= step(i).y != 0;
  }
  out.print("%F %F m\n%S", origins[0].x, origins[0].y, chunk.codes);
  if (origins.size() == 1) return out.print(" show\n");
  out.print("\n[");
  for (size_t i = 0; i < origins.size(); ++i) {
    if (hasX || !hasY) out.print("%F ", step(i).x);
    if (hasY) out.print("%F ", step(i).y);
    if ((i + 1) % numbersPerLine == 0) out.print("\n");
  }
  out.print("] %s\n", !hasY ? "pdfxs" : hasX ? "pdfxys" : "pdfys");
}

class ShowOp final : public MarkingOp {
 public:
  ShowOp(PDPSPrintPortImpl& port, const graphics::TextRef& text, const Matrix& toUser, Run run)
      : port_(port), text_(text), toUser_(toUser), run_(std::move(run)) {}

  void Mark() override {
    constexpr double partsOfAPoint = 100;
    const double unit =
        std::pow(10.0, std::floor(std::log10(1 / (partsOfAPoint * port_.state().matrix.scale()))));
    for (const Chunk& chunk : run_.chunks) {
      selectFont(chunk);
      port_.markPlates([&] { PSWriteShowString(port_.out, chunk, unit); });
    }
  }

  void Clip() override {
    addOutlines(port_, {text_}, toUser_);
    port_.Clip();
  }

 private:
  void selectFont(const Chunk& chunk) {
    PSOutput& out = port_.out;
    const Matrix& m = run_.matrix;
    const FontRecord wanted{run_.font, chunk.fontName, m};
    if (port_.written().font == wanted) return;
    chunk.fontName.empty() ? PSWriteRefName(out, run_.font->fontDict) : out.print("%N", chunk.fontName);
    if (m.a == m.d && m.b == 0 && m.c == 0)
      out.print("%F Tf\n", m.a);
    else
      out.print("[%F %F %F %F 0 0] Tf\n", m.a, m.b, m.c, m.d);
    port_.written().font = wanted;
  }

  PDPSPrintPortImpl& port_;
  const graphics::TextRef text_;
  const Matrix toUser_;
  const Run run_;
};

Matrix linearPart(const Matrix& m) { return {m.a, m.b, m.c, m.d, 0, 0}; }

/* For each byte, counted from `start`. Only a vertical font of the printer finds the origins of its glyphs
 * itself. */
Vector<float> positionsOf(const IETextInstance& instance, const Matrix& toUser, bool isHorizontal,
                          Point start) {
  Vector<float> positions;
  for (const PlacedCode& code : instance.placed) {
    const Point shift =
        isHorizontal ? instance.matrix.mapVector({code.shown.origin.x, code.shown.origin.y}) : Point{};
    const Point origin = toUser.map(code.origin - shift) - start;
    for (int i = 0; i < code.shown.length; ++i)
      positions.insert(positions.end(), {static_cast<float>(origin.x), static_cast<float>(origin.y)});
  }
  positions.resize(2 * instance.codes.size());
  return positions;
}

/* Has the client translate the codes and send their glyphs. Returns false when it cannot. */
bool takeChunks(PrintJob& job, const IETextInstance& instance, const Matrix& toUser, bool hasComponents,
                Run& run) {
  PrintClientRec& client = job.client;
  const Point start = toUser.map(instance.placed[0].origin);
  const Vector<float> positions = positionsOf(instance, toUser, hasComponents, start);
  uint8_t codes[mostGlyphs * mostCodeBytes];
  float places[2 * mostGlyphs];
  for (size_t at = 0; at < instance.codes.size();) {
    const PDFontPSInputRun input = {reinterpret_cast<const uint8_t*>(&instance.codes[at]),
                                    saturate<uint32_t>(instance.codes.size() - at), &positions[2 * at]};
    PDFontPSOutputRun output = {codes, sizeof codes, places, mostGlyphs};
    uint32_t consumed = 0, written = 0, glyphs = 0;
    uint16_t component = 0;
    if (!client.emitGlyphsProc(job.stm(), instance.font, &input, &output, &consumed, &written, &glyphs,
                               &component, &client))
      return false;
    require(consumed > 0 && consumed <= input.length && written <= sizeof codes && glyphs <= mostGlyphs,
            err::textRunNotTaken);
    at += consumed;
    if (glyphs == 0) continue;
    Chunk& chunk = run.chunks.emplace_back(Chunk{.codes = String(codes, codes + written)});
    for (uint32_t i = 0; i < glyphs; ++i)
      chunk.origins.push_back(start + Point{places[2 * i], places[2 * i + 1]});
    if (!hasComponents) continue;
    PDFontPSComponentList list = {};
    client.componentFontListProc(instance.font, &list, &client);
    if (component >= list.count || !list.components[component].fontName) return false;
    chunk.fontName = list.components[component].fontName;
  }
  return true;
}

std::optional<Run> runOfFont(PDPSPrintPortImpl& port, const graphics::Text& text,
                             const IETextInstance& instance, const Matrix& toUser) {
  std::optional<Run> run;
  const bool inBody = port.out.inBody();
  port.writeAhead([&] {
    if (!inBody) port.job.fonts.PrintFlushFontsIfDue();
    const JobFonts::Form form = port.job.fonts.PSEmitFontResource(instance.font);
    if (form == JobFonts::Form::outlines) return;
    const bool hasComponents = form == JobFonts::Form::components;
    const Matrix upward = hasComponents ? Matrix{1, 0, 0, -1, 0, 0} * text.matrix : instance.matrix;
    run = Run{instance.font, linearPart(upward * toUser)};
    if (!takeChunks(port.job, instance, toUser, hasComponents, *run)) run.reset();
    port.job.fonts.noteUse(instance.font, inBody);
  });
  return run;
}

std::optional<Run> runOfShapes(PDPSPrintPortImpl& port, const graphics::Text& text, const Matrix& toUser) {
  const std::optional<String> name = defineShapeFont(port, text);
  if (!name) return std::nullopt;
  Run run{nullptr, linearPart(text.matrix * toUser)};
  for (const graphics::Glyph& glyph : text.glyphs) {
    if (run.chunks.empty() || run.chunks.back().origins.size() == mostGlyphs) run.chunks.push_back({*name});
    run.chunks.back().codes += static_cast<char>(glyph.id);
    run.chunks.back().origins.push_back(toUser.map(glyph.origin));
  }
  return run;
}

void fillText(PDPSPrintPortImpl& port, const graphics::TextRef& text, const Matrix& toUser) {
  if (!text || !text->font || text->glyphs.empty() || !port.canMark() || !(text->matrix * toUser).inverse())
    return;
  const IETextInstance* instance = textInstanceOf(*text);
  std::optional<Run> run;
  if (instance && !instance->placed.empty())
    run = instance->font->isType3() ? runOfShapes(port, *text, toUser)
                                    : runOfFont(port, *text, *instance, toUser);
  if (!run) return paintOutlines(port, {text}, graphics::Port::showFill, toUser);
  ShowOp op(port, text, toUser, std::move(*run));
  port.Paint(op);
}

}  // namespace

void PDPSPrintPortImpl::Show(const graphics::TextList& texts, ShowMode mode, const Matrix& toUser) {
  guarded([&] {
    NewPath();
    for (const graphics::TextRef& text : texts)
      if (mode & showFill) fillText(*this, text, toUser);
    if (mode & showStroke) paintOutlines(*this, texts, showStroke, toUser);
  });
}

void PDPSPrintPortImpl::TextClip(const graphics::TextList& texts) {
  guarded([&] {
    NewPath();
    addOutlines(*this, texts, {});
    if (!state().path.empty()) Clip();
    NewPath();
  });
}

}  // namespace tovk
