/* The operators that set text parameters, choose a font, and move the text position. */
#include "fonts/records/font_table.h"
#include "graphics/interpreter/machine.h"
#include "objects/dictionary.h"
#include "objects/document.h"
#include "objects/type_tests.h"

namespace tovk {

/* Caches the fonts of one resource dictionary, keyed by the bits of the name object. */
class PageFontInfo {
 public:
  HashMap<uint64_t, PDFont> fonts;
};

namespace {

// Starts a new line at `offset`, measured in the current line matrix. Only the translation
// changes, so scale and rotation carry over. With a scale of 2 at (100, 700), the offset (0, -12)
// leads to (100, 676).
void moveLine(TextParameters& text, graphics::Point offset) {
  text.position = text.lineMatrix.map(offset);
  text.lineMatrix.e = text.position.x;
  text.lineMatrix.f = text.position.y;
}

}  // namespace

/* ---- Fonts ---- */

PDFont IPMachine::GetPageFont(KelObj name) {
  if (!execContext_->pageFonts) execContext_->pageFonts = std::make_shared<PageFontInfo>();
  auto& fonts = execContext_->pageFonts->fonts;
  const auto key = std::bit_cast<uint64_t>(name);
  if (const auto known = fonts.find(key); known != fonts.end()) return known->second;

  const auto doc = static_cast<PDDoc>(KelDocGetPDDoc(document()));
  PDFont font = nullptr;
  unlessDamaged([&] {
    const KelObj dictionary = IPMachineLookupResource(atoms::Font, name);
    // A resource that is missing, damaged or not a dictionary leaves `font` null, which selects
    // the fallback below.
    if (isDict(dictionary)) font = PDFontTableFindOrAdd(doc, dictionary);
  });
  if (!font) {
    unlessDamaged([&] { ReportError(err::fontResourceNotFound, name); });
    font = PDFontTableFindOrAdd(doc, kelNullObj, "Helvetica");
  }
  // The fallback is cached as well, so a bad name is looked up and reported once and not at each
  // use.
  fonts.emplace(key, font);
  return font;
}

// Runs GetPageFont for each entry of the Font resources, so a faulty font is reported here even if
// no operator selects it.
void IPMachine::preloadFonts() {
  const KelObj fonts = dictOf(execContext_->resources, atoms::Font);
  if (isNull(fonts)) return;
  for (const KelDictItem& item : KelDictItems(fonts)) GetPageFont(KelNameFromKey(document(), item.key));
}

void IPMachine::OpSetFont(Operands operands) {
  // Looked up before changeState, so an error raised by the lookup leaves the text state as it
  // was.
  const PDFont font = GetPageFont(operands.name());
  TextParameters& text = changeState().text;
  text.font = font;
  text.fontSize = operands[0];
}

/* ---- Parameters ---- */

void IPMachine::OpSetCharSpacing(Operands operands) { changeState().text.charSpacing = operands[0]; }
void IPMachine::OpSetWordSpacing(Operands operands) { changeState().text.wordSpacing = operands[0]; }
// The operand is a percentage: 50 is stored as 0.5.
void IPMachine::OpSetHorizScale(Operands operands) { changeState().text.horizontalScale = operands[0] / 100; }
void IPMachine::OpSetLeading(Operands operands) { changeState().text.leading = operands[0]; }
void IPMachine::OpSetTextRise(Operands operands) { changeState().text.rise = operands[0]; }

void IPMachine::OpSetRenderMode(Operands operands) {
  changeState().text.renderMode = static_cast<TextRenderMode>(static_cast<int>(operands[0]));
  // Leaving the clipping modes applies the glyphs queued so far without waiting for the end of the
  // text object. A switch between two clipping modes keeps collecting.
  if (!state().text.clips()) ApplyTextClip();
}

/* ---- Position ---- */

void IPMachine::OpSetTextMatrix(Operands m) {
  // The operands replace the line matrix and are not multiplied into it. The position is the point
  // to which the new matrix maps the origin.
  TextParameters& text = changeState().text;
  text.lineMatrix = {m[0], m[1], m[2], m[3], m[4], m[5]};
  text.position = {m[4], m[5]};
}

void IPMachine::OpMoveText(Operands operands) { moveLine(changeState().text, {operands[0], operands[1]}); }

// The leading is the negated vertical offset. Operands 0 and -14 set it to 14, so a following
// OpNextLine moves by the same -14.
void IPMachine::OpMoveTextSetLeading(Operands operands) {
  changeState().text.leading = -operands[1];
  OpMoveText(operands);
}

void IPMachine::OpNextLine(Operands) {
  TextParameters& text = changeState().text;
  moveLine(text, {0, -text.leading});
}

/* ---- Metrics of a Type 3 glyph ---- */

void IPMachine::OpSetCharWidth(Operands operands) { Monitor(MonitorEvent::charWidth, operands); }

void IPMachine::OpSetCacheDevice(Operands operands) {
  /* An owner stream that is not a form is a glyph procedure, run directly and not through its font. */
  const KelObj owner = execContext_->owner;
  // In page content, or in a form outside a glyph, the operator leaves colors in force.
  if (state().inGlyph || (isStream(owner) && nameOf(owner, atoms::Subtype) != atoms::Form))
    changeState().colorIgnored = true;
  Monitor(MonitorEvent::cacheDevice, operands);
}

}  // namespace tovk
