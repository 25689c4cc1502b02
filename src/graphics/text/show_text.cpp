/* Tj, TJ, ' and ". The strings are laid out once; then, depending on the machine's settings and callbacks,
 * they are measured, reported and painted. */
#include "graphics/text/layout.h"
#include "graphics/text/text_painter.h"
#include "graphics/text/type3.h"

namespace tovk {

void IPMachine::OpShowText(Operands operands) { ShowText(operands, MonitorEvent::showText); }
void IPMachine::OpShowTextArray(Operands operands) { ShowText(operands, MonitorEvent::showTextArray); }

void IPMachine::OpNextLineShowText(Operands operands) {
  OpNextLine(operands);
  OpShowText(operands);
}

void IPMachine::OpSetSpacingNextLineShowText(Operands operands) {
  changeState().text.wordSpacing = operands[0];
  changeState().text.charSpacing = operands[1];
  OpNextLineShowText(operands);
}

void IPMachine::ShowText(Operands operands, MonitorEvent::Kind kind) {
  const PDFont font = state().text.font;
  require(font, err::fontNotSet);
  const CompiledContent& content = operands.content();
  const graphics::Point end =
      layOutText(state().text, content, content.texts[operands.record()], textBuffers_);
  shownCharCount += static_cast<uint32_t>(textBuffers_.bytes.size());
  const auto advance = onExit([&] { changeState().text.position = end; });

  if (settings.measureBBox) IPMachineMeasureText();
  if (!contentVisible_) return;
  if (monitors())
    Monitor({kind,
             operands,
             roundOutward(mapBounds(IPTextStringBounds(state(), textBuffers_), state().ctm)),
             0,
             {}});
  if (type3Usage && font->isType3()) type3Usage->AddCodes(font->tableIndex, textBuffers_.bytes);
  if (callbacks.textProc) reportStrings(kind == MonitorEvent::showTextArray);

  const bool marks = !textBuffers_.codes.empty() && state().text.renderMode != TextRenderMode::invisible;
  if (marks && (draws_ || (settings.preloadFonts && font->isType3()))) TextPainter(*this).ShowRequest();
}

void IPMachine::IPMachineMeasureText() {
  const PDFont font = state().text.font;
  if (font->isType3() && PDFontHasEmptyBBox(font)) {
    /* The layout is moved out of textBuffers_ during the call, because glyph procedures may show text and
     * overwrite those buffers. */
    TextBuffers placed = std::move(textBuffers_);
    IPExecType3Glyph(*this, font, placed.bytes);
    textBuffers_ = std::move(placed);
  }
  AddToMarkBBox(IPTextStringBounds(state(), textBuffers_));
}

void IPMachine::reportStrings(bool fromArray) {
  TextItem item = {
      .font = state().text.font, .fromArray = fromArray, .matrix = IPTextGetRenderingMatrix(state().text)};
  bool goOn = !run_->stopped;
  const BXErrorCode failure = attempt([&] {
    for (size_t n = 0; goOn && n < textBuffers_.strings.size(); ++n) {
      const PlacedString& string = textBuffers_.strings[n];
      item.codes = std::string_view(textBuffers_.bytes).substr(string.firstByte, string.length);
      item.glyphs = std::span(textBuffers_.codes).subspan(string.firstCode, string.codeCount);
      item.firstCharacter = string.firstByte;
      item.adjustment = string.adjustment;
      item.matrix.e = item.glyphs[0].origin.x;
      item.matrix.f = item.glyphs[0].origin.y;
      item.end = string.end;
      goOn = callbacks.textProc(*this, item, callbacks.textData);
    }
  });
  stopUnless(failure, goOn);
}

}  // namespace tovk
