/* Type 3 text on the PostScript port. Glyphs that set no color of their own are sent as a PostScript font. */
#include <algorithm>

#include "graphics/interpreter/nested_content.h"
#include "graphics/interpreter/print_port.h"
#include "graphics/text/layout.h"
#include "graphics/text/text_instance.h"
#include "graphics/text/text_painter.h"
#include "graphics/text/type3.h"

namespace tovk {
namespace {

/* Whether the glyph can go into a PostScript Type 3 font: it is small enough, and inherits nothing but the
 * color from the graphics state. */
bool canBeCached(Type3Procedures& procedures, uint8_t code, const CompiledContent& content) {
  constexpr size_t mostObjects = 30000;
  if (content.coordinates.size() + content.segments.size() + 8 * content.instructions.size() > mostObjects)
    return false;
  if (content.instructions.empty() || content.instructions[0].op != Operator::setCacheDevice)
    return procedures.outlines->add(code, content);
  return std::ranges::none_of(content.paths, &PathRecord::strokes) || content.has(Operator::setLineWidth);
}

}  // namespace

class TextPainter::PrintedGlyphs final : public Type3Source {
 public:
  PrintedGlyphs(IPMachine& machine, PDFont font, Type3Procedures& procedures)
      : machine_(machine), font_(font), procedures_(procedures) {}

  graphics::Matrix fontMatrix() const override { return procedures_.fontMatrix; }
  bool hasGlyph(uint8_t code) override { return static_cast<bool>(procedures_.procedureOf(code)); }

  Type3GlyphMetrics measure(uint8_t code) override {
    const CompiledContent& content = procedures_.procedureOf(code)->content();
    const bool hasWidth =
        !content.instructions.empty() && (content.instructions[0].op == Operator::setCacheDevice ||
                                          content.instructions[0].op == Operator::setCharWidth);
    return {hasWidth ? Operands(content, content.instructions[0])[0] : 0,
            machine_.MeasureSilently([&] { run(code); })};
  }

  /* Saves only the machine's state, not the port's: the PostScript glyph procedure has its own graphics
   * state. */
  void paint(uint8_t code) override {
    machine_.gstateStack.Push();
    const auto restore = onExit([&] { machine_.gstateStack.Pop(); });
    IEGStateRec& state = machine_.changeState();
    state.ctm = procedures_.fontMatrix * IPTextGetRenderingMatrix(state.text) * state.ctm;
    state.clipBounds = unboundedRect;
    run(code);
  }

 private:
  void run(uint8_t code) {
    IEGStateRec& state = machine_.changeState();
    state.inGlyph = state.colorIgnored = true;
    state.text = {};
    NestedContent(machine_, ContentKind::glyph, font_->fontDict).run(procedures_.procedureOf(code));
  }

  IPMachine& machine_;
  const PDFont font_;
  Type3Procedures& procedures_;
};

/* Prints the text as a Type 3 font. Returns false, having painted nothing, when the glyph procedures must
 * be run inline. */
bool TextPainter::printType3Text(Type3Procedures& procedures, const IETextInstance& text) {
  if (machine_.state().inGlyph) return false;
  for (const uint8_t code : text.codes) {
    const ParserRef& procedure = procedures.procedureOf(code);
    if (!procedure) continue;
    if (!procedure->parsed())
      NestedContent(machine_, ContentKind::glyph, text.font->fontDict).compile(*procedure);
    if (!canBeCached(procedures, code, procedure->content())) return false;
  }
  PrintedGlyphs glyphs(machine_, text.font, procedures);
  return machine_.printPort()->ShowType3(text, glyphs);
}

}  // namespace tovk
