/* Tj, TJ, ' and ". The strings are laid out once; then, depending on the machine's settings and callbacks,
 * they are measured, reported and painted. */
#include "graphics/text/layout.h"
#include "graphics/text/text_painter.h"
#include "graphics/text/type3.h"

namespace tovk {
namespace {

/* Returns about where the text from the current position to `end` lies, in base space. Large sloping text,
 * such as a watermark, gets no bounds: they would hold much besides the text. */
graphics::Rect lineBounds(const IEGStateRec& state, graphics::Point end) {
  constexpr graphics::Rect letter = {-0.1, -0.3, 0.1, 1.1}; /* around its origin; in units of the font size */
  constexpr double steepest = 0.05, largest = 24 /* points */;
  const graphics::Matrix toUser = IPTextGetRenderingMatrix(state.text);
  const auto [across, up] = state.ctm.mapVector({toUser.a, toUser.b});
  const auto [least, most] = std::minmax({std::fabs(across), std::fabs(up)});
  if (least > steepest * most && std::hypot(least, most) > largest) return noBounds;
  const graphics::Rect first = toUser.map(letter);
  const graphics::Point advance = end - state.text.position;
  return state.ctm.map(
      unite(first, {first.x0 + advance.x, first.y0 + advance.y, first.x1 + advance.x, first.y1 + advance.y}));
}

}  // namespace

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
  lacksResource |= !font;
  require(font, err::fontNotSet);
  const CompiledContent& content = operands.content();
  const graphics::Point end =
      BuildTextArgs(state().text, content, content.texts[operands.record()], textArgs_);
  shownCharCount += static_cast<uint32_t>(textArgs_.bytes.size());
  const auto advance = onExit([&] { changeState().text.position = end; });

  if (settings.measureBBox) IPMachineMeasureText();
  if (!contentVisible_) return;
  if (monitors())
    Monitor({kind,
             operands,
             roundOutward(mapBounds(IPTextStringBounds(state(), textArgs_), state().ctm)),
             0,
             {}});
  if (type3Usage && font->isType3()) type3Usage->AddCodes(font->tableIndex, textArgs_.bytes);
  if (callbacks.textProc) ShowTextArrayElements(kind == MonitorEvent::showTextArray);
  if (draws_) execContext_->lastText = lineBounds(state(), end);
  if (draws_ || (settings.preloadFonts && font->isType3())) ShowString();
}

/* Paints the strings in textArgs_, unless they are invisible or the run mode leaves them out. */
void IPMachine::ShowString() {
  const TextParameters& text = state().text;
  if (textArgs_.codes.empty() || text.renderMode == TextRenderMode::invisible) return;
  const bool wasDrawn = execContext_->runMode == RunMode::xobjectsOnly &&
                        !IPVisibleRectsIntersect(IPTextStringBounds(state(), textArgs_));
  if (!wasDrawn) return TextPainter(*this).ShowRequest();
  if (!text.clips()) return;
  const TextRenderMode mode = std::exchange(changeState().text.renderMode, TextRenderMode::clip);
  const auto restore = onExit([&] { changeState().text.renderMode = mode; });
  TextPainter(*this).ShowRequest();
}

void IPMachine::IPMachineMeasureText() {
  const PDFont font = state().text.font;
  const bool emptyBBox = font->isType3() && PDFontHasEmptyBBox(font);
  if (emptyBBox) {
    /* The layout is moved out of textArgs_ during the call, because glyph procedures may show text and
     * overwrite those buffers. */
    IETextArgs placed = std::move(textArgs_);
    IPExecType3Glyph(*this, font, placed.bytes);
    textArgs_ = std::move(placed);
  }
  IPMachineAddToMarkBBox(IPTextStringBounds(state(), textArgs_));
}

/* Calls the text callback for each string in textArgs_. */
void IPMachine::ShowTextArrayElements(bool fromArray) {
  TextItem item = {
      .font = state().text.font, .fromArray = fromArray, .matrix = IPTextGetRenderingMatrix(state().text)};
  bool goOn = !run_->stopped;
  const BXErrorCode failure = attempt([&] {
    for (size_t n = 0; goOn && n < textArgs_.strings.size(); ++n) {
      const PlacedString& string = textArgs_.strings[n];
      item.codes = std::string_view(textArgs_.bytes).substr(string.firstByte, string.length);
      item.glyphs = std::span(textArgs_.codes).subspan(string.firstCode, string.codeCount);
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
