/* The parser's operators for the graphics state and for colors. */
#include "content/parser/parser.h"
#include "objects/images/inline_image.h"
#include "support/limits.h"

namespace tovk {

const GStateRef& PDEContentParser::graphics() {
  if (!state_.graphics) {
    state_.graphics = PDEAttrIntern(working_);
    if (state_.graphics->references == 1)
      charge(sizeof(SharedGState) + working_.moreDashLengths.size() * sizeof(BXFixed));
  }
  return state_.graphics;
}

FullGState& PDEContentParser::changeGraphics(uint32_t wasSet) {
  state_.graphics = nullptr;
  working_.wasSetFlags |= wasSet;
  return working_;
}

/* Repair mode allows any number of open q operators that fits in memory: some producers never write Q. */
void PDEContentParser::opSave() {
  if (saved_.size() >= limits::parsedSaveLevels) {
    require(repairs_, err::tooComplex);
    charge(2 * sizeof(PDEParserGState)); /* a growing vector may allocate twice its size */
  }
  PDEParserFlushText();
  PDEParserMarkPainting();
  graphics();
  saved_.push_back(state_);
}

void PDEContentParser::opRestore() {
  if (saved_.empty()) return;
  keepUnusedClipText(saved_.size());
  PDEParserFlushText();
  PDEParserMarkPainting();
  textObject_.disturbed = true;
  state_ = std::move(saved_.back());
  saved_.pop_back();
  restored_ = state_.graphics;
  working_ = *restored_;
}

void PDEContentParser::opLineWidth() {
  state_.lineWidth = operands_.popNumber();
  changeGraphics(kPDELineWidthWasSet).lineWidth = BXFloatToFixed(state_.lineWidth);
}

/* Returns the unrounded operand of `w`, unless an ExtGState has set another width since. */
double PDEContentParser::exactLineWidth() const {
  const bool stillHolds = BXFloatToFixed(state_.lineWidth) == working_.lineWidth;
  return stillHolds ? state_.lineWidth : BXFixedToDouble(working_.lineWidth);
}

GStateRef PDEContentParser::scaledGraphics(double factor) {
  return scaleLines(*graphics(), factor, exactLineWidth(), state_.dash.get());
}

/* In repair mode (`repairs_`), a dash pattern that is invalid or too long is kept as it is, because viewers
 * differ on how to draw it. */
void PDEContentParser::opDash() {
  const double phase = operands_.popNumber();
  Vector<double> lengths;
  for (const PDEParserOperand& length : operands_.popArray()) {
    require(length.kind == PDEParserOperand::number, err::expectedNumber);
    lengths.push_back(length.value);
  }
  require(repairs_ || (isValidDash(lengths) && lengths.size() <= kPDEMaxDashes), err::invalidDash);
  changeGraphics(kPDEDashWasSet).setDash(lengths, phase);
  state_.dash = lengths.empty() ? nullptr : std::make_shared<ExactDash>(ExactDash{std::move(lengths), phase});
}

void PDEContentParser::opExtGState() {
  const KelObj dict = resource(atoms::ExtGState, operands_.popName());
  if (!isDict(dict)) return;
  if (const KelObj dash = entryOf(dict, atoms::D); lengthOf(dash) == 2)
    require(lengthOf(KelArrayGet(dash, 0)) <= kPDEMaxDashes || repairs_, err::invalidDash);
  FullGState& state = changeGraphics(kPDEExtGStateWasSet);
  state.extGState = extGStates_.apply(state.extGState, dict, state_.ctm);
  charge(extGStates_.takeBytes());
  if (state.extGState) state.extGState->inheritMaskResources(resourceChain_);
  applyExtGStateFields(dict, state);
  if (!isNull(entryOf(dict, atoms::D))) state_.dash = nullptr;
  if (const KelObj font = entryOf(dict, atoms::Font); lengthOf(font) == 2)
    setFont(KelArrayGet(font, 0), asNumber(KelArrayGet(font, 1)).value_or(0));
}

/* ---- Colors ---- */

PDEColorSpec& PDEContentParser::changeColor(Paint paint) {
  return paint == fill ? changeGraphics(kPDEFillColorSpaceWasSet | kPDEFillColorValueWasSet).fill
                       : changeGraphics(kPDEStrokeColorSpaceWasSet | kPDEStrokeColorValueWasSet).stroke;
}

/* The abbreviations G, RGB and CMYK are accepted too, but only if no resource has that name. */
PDEColorSpace PDEContentParser::colorSpace(std::string_view name) {
  const BXAtom atom = findAtom(name);
  const BXAtom device = atom == BXAtomNull ? BXAtomNull : inlineDeviceSpace(nameObj(atom));
  const bool isFamily = atom != BXAtomNull && (atom == atoms::Pattern || atom == device);
  KelObj space = isFamily ? nameObj(atom) : resource(atoms::ColorSpace, name);
  if (isNull(space) && device != BXAtomNull) space = nameObj(device);
  require(familyOf(space) != BXAtomNull, err::badColorSpace);
  const bool isPlainPattern = isName(space, atoms::Pattern);
  if (isPlainPattern && patternSpace_) return patternSpace_.get();
  const ColorSpaceRef made = colorSpaceOf(space);
  if (isPlainPattern) patternSpace_ = made;
  made->components(); /* called only to raise for a malformed space, which could not be written back */
  return keep(made);
}

void PDEContentParser::setDeviceNColors(Paint paint, Vector<BXFixed> values) {
  deviceNColors_[paint] = PDEObjectCreate<PDEDeviceNColorsRec>(std::move(values));
  changeColor(paint).value.deviceNColors = deviceNColors_[paint].get();
}

/* Selects `space` for filling or stroking, and sets the color to the initial color of that space. */
void PDEContentParser::setColorSpace(Paint paint, PDEColorSpace space) {
  constexpr size_t black = 3;
  PDEGraphicState& state =
      changeGraphics(paint == fill ? kPDEFillColorSpaceWasSet : kPDEStrokeColorSpaceWasSet);
  PDEColorSpec& color = paint == fill ? state.fill : state.stroke;
  color = {space, {}};
  if (space->family == atoms::DeviceCMYK) color.value.color[black] = fixedOne;
  if (space->family == atoms::Separation) color.value.color[0] = fixedOne;
  if (space->family == atoms::DeviceN)
    setDeviceNColors(paint, Vector<BXFixed>(static_cast<size_t>(space->components()), fixedOne));
}

void PDEContentParser::setDeviceColor(Paint paint, BXAtom family) {
  PDEColorSpec color = {colorSpaceNamed(family).get(), {}};
  for (int32_t i = color.space->components(); i > 0; --i) color.value.color[i - 1] = operands_.popFixed();
  changeColor(paint) = color;
}

/* Returns the current color space. Until a form sets its own, that is the one of the content that paints it.
 */
PDEColorSpace PDEContentParser::presentSpace(Paint paint) const {
  const bool isOwn =
      working_.wasSetFlags & (paint == fill ? kPDEFillColorSpaceWasSet : kPDEStrokeColorSpaceWasSet);
  if (!isOwn && inherited_.spaces[paint]) return inherited_.spaces[paint].get();
  return paint == fill ? working_.fill.space : working_.stroke.space;
}

/* A missing pattern leaves the color as it is. */
void PDEContentParser::setPattern(PDEColorSpec& color, KelObj pattern) {
  if (!isDictOrStream(pattern)) return;
  color.value.pattern = keep(PDEResourceFor<PDEPatternRec>(pattern));
  if (isStream(pattern)) color.value.pattern->inheritResources(resourceChain_);
}

void PDEContentParser::setColor(Paint paint) {
  const PDEColorSpace space = presentSpace(paint);
  PDEColorSpec& color = changeColor(paint);
  color.space = space;
  if (operands_.topIs(PDEParserOperand::name))
    setPattern(color, resource(atoms::Pattern, operands_.popName()));
  std::fill(std::begin(color.value.color), std::end(color.value.color), 0);
  const size_t count = operands_.size();
  if (color.space->hasDeviceNColors() && (count > 0 || color.space->family == atoms::DeviceN)) {
    const auto expected = static_cast<size_t>(color.space->components());
    require(count == expected, count < expected ? err::tooFewArguments : err::tooManyArguments);
    Vector<BXFixed> values(count);
    for (size_t i = count; i > 0; --i) values[i - 1] = operands_.popFixed();
    return setDeviceNColors(paint, std::move(values));
  }
  require(count <= kPDEMaxColorComponents, err::tooManyArguments);
  for (size_t i = count; i > 0; --i) color.value.color[i - 1] = operands_.popFixed();
}

}  // namespace tovk
