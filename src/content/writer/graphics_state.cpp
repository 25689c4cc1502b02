/* The writer's q/Q nesting, and the operators that change the graphics state. */
#include "content/elements/inheritance.h"
#include "content/writer/writer.h"

namespace tovk {
namespace {

constexpr int colorDecimals = 3;
/* Decimals for the `cm` that undoes a soft mask's matrix. The error left in the CTM must be smaller than
 * the rounding of later coordinates. */
constexpr int returningDecimals = 12;

/* Clients may give either the empty atom or BXAtomNull for "no rendering intent". */
bool isSet(BXAtom intent) { return intent != atoms::empty && intent != BXAtomNull; }

bool isInitial(const PDEColorSpec& color) {
  return color.space->family == atoms::DeviceGray && color.value.color[0] == 0;
}

/* Returns the parameters that are not inherited, as wasSetFlags bits: those set by an operator or changed
 * by a client. */
uint32_t ownParameters(const PDEGraphicState& state) {
  if (!(state.wasSetFlags & inheritsUnset)) return ~0u;
  const auto when = [](bool condition, uint32_t bits) { return condition ? bits : 0; };
  return state.wasSetFlags | when(state.wasSetFlags & fillColor || !isInitial(state.fill), fillColor) |
         when(state.wasSetFlags & strokeColor || !isInitial(state.stroke), strokeColor) |
         when(state.dash.count > 0, kPDEDashWasSet) | when(state.lineWidth != fixedOne, kPDELineWidthWasSet) |
         when(state.miterLimit != 10 * fixedOne, kPDEMiterLimitWasSet) |
         when(state.flatness > fixedOne, kPDEFlatnessWasSet) | when(state.lineCap != 0, kPDELineCapWasSet) |
         when(state.lineJoin != 0, kPDELineJoinWasSet);
}

uint32_t ownParameters(const Painting& painting) {
  const uint32_t own = ownParameters(*painting.state);
  return painting.fill ? (own & ~fillColor) | (ownParameters(*painting.fill) & fillColor) : own;
}

/* Whether two colors are equal after rounding to the written precision. */
bool writtenAlike(const PDEColorSpec& a, const PDEColorSpec& b) {
  const bool byFamily = a.space->isDevice() || (isName(a.space->kelObj()) && isName(b.space->kelObj()));
  if (a.space != b.space && !(byFamily && a.space->family == b.space->family)) return false;
  if (a.space->family == atoms::Pattern) {
    if (a.value.pattern != b.value.pattern) return false;
    if (!a.value.pattern || !a.value.pattern->isUncolored()) return true;
  }
  const auto alike = [](BXFixed x, BXFixed y) {
    return x == y || PDEDoubleRound(BXFixedToDouble(x), colorDecimals) ==
                         PDEDoubleRound(BXFixedToDouble(y), colorDecimals);
  };
  if (!a.space->hasDeviceNColors())
    return std::equal(a.value.color, a.value.color + a.space->components(), b.value.color, alike);
  const Vector<BXFixed> first = componentsOf(a), second = componentsOf(b);
  return std::equal(first.begin(), first.end(), second.begin(), alike);
}

struct ColorOperators {
  std::string_view fill, stroke;
};

ColorOperators operatorsOf(BXAtom family) {
  switch (family) {
    case atoms::DeviceGray: return {"g", "G"};
    case atoms::DeviceRGB: return {"rg", "RG"};
    case atoms::DeviceCMYK: return {"k", "K"};
    case atoms::Pattern: return {"scn", "SCN"};
    case atoms::DeviceN:
    case atoms::Separation:
    case atoms::ICCBased: return {" scn", " SCN"};
    default: return {"sc", "SC"};
  }
}

/* Returns the decimals for writing a matrix: seven, and more if it scales down. */
int decimalsOfMatrix(const PDEDoubleMatrix& matrix) { return 7 + decimalsForShrinking(enlargement(matrix)); }

PDEDoubleMatrix asWritten(const PDEDoubleMatrix& matrix) {
  return PDEMatrixRound(matrix, decimalsOfMatrix(matrix));
}

}  // namespace

/* ---- Levels ---- */

void PDEContentWriterState::save() {
  endText();
  out_.line("q");
  saved_.push_back(tracked_);
}

void PDEContentWriterState::restore() {
  endText();
  out_.line("Q");
  tracked_ = std::move(saved_.back());
  saved_.pop_back();
}

void PDEContentWriterState::closeElementLevel() {
  if (std::exchange(elementLevelOpen_, false)) restore();
}

void PDEContentWriterState::closeStateLevel() {
  closeElementLevel();
  if (std::exchange(stateLevelOpen_, false)) restore();
}

/* For a form's content. If the element needs a parameter inherited from the form's caller, and an earlier
 * element has overwritten that parameter, writes Q (by closeStateLevel). No other operator can restore the
 * inherited value. New elements inherit only what their ExtGState leaves unset, such as the opacity at which
 * the whole form is painted. */
void PDEContentWriterState::regainInherited(const Painting& painting) {
  const PDEGraphicState& state = *painting.state;
  const uint32_t inherited = (painting.parameters | painting.passedOn) & ~ownParameters(painting);
  const bool overwritten =
      tracked_.graphics.wasSetFlags & inherited ||
      (isSet(tracked_.graphics.renderIntent) && !isSet(state.renderIntent)) ||
      (painting.text && tracked_.text.wasSetFlags & ~kPDEFontSizeWasSet & ~ownTextParameters(*painting.text));
  if (overwritten || extGStates_.step(tracked_.extGState, state.extGState).resets) closeStateLevel();
}

/* Writes the q, cm and state operators that an element needs before it paints. The element's own q may
 * already be open (`elementLevelOpen_`), but only for the second and later runs of a text element;
 * `matrix` is then the identity. */
void PDEContentWriterState::beginPainting(const Painting& given, const PDEDoubleMatrix& matrix,
                                          OwnLevel ownLevel) {
  Painting painting = given;
  if (!painting.state) painting.state = defaultState_.get();
  const bool canRegain = inheritsState_ || (flags_ & kPDEContentToForm && !penIsUnknown() && !textStaysOpen_);
  if (canRegain) regainInherited(painting);
  const auto nextExtGState = [&] {
    return extGStates_.step(tracked_.extGState, painting.state->extGState).next;
  };
  if (elementLevelOpen_ && nextExtGState() != tracked_.extGState) closeElementLevel();

  /* A soft mask is positioned by the CTM at its `gs`. So the `gs` is written under the mask's own matrix,
   * `toMask`, which the `cm` of the element then undoes with `fromMask`. */
  const WrittenExtGState* extGState = nextExtGState();
  const bool setsMask = extGState != tracked_.extGState && extGState->hasSoftMask;
  const PDEDoubleMatrix toMask = setsMask ? asWritten(extGState->maskMatrix) : identityMatrix;
  const auto fromMask = toMask != identityMatrix ? toMask.inverse() : std::nullopt;
  const bool movesMask = fromMask.has_value();
  const bool moves = matrix != identityMatrix && asWritten(matrix) != identityMatrix;
  if (ownLevel == OwnLevel::always || moves || movesMask) {
    save();
    elementLevelOpen_ = true;
  } else if ((inheritsState_ || (canRegain && extGState != tracked_.extGState)) && !stateLevelOpen_ &&
             !elementLevelOpen_) {
    save();
    stateLevelOpen_ = true;
  }

  if (movesMask) writeMatrix(toMask);
  if (setsMask) writeExtGState(extGState);
  if (painting.matrixLast) writeState(painting, extGState);
  if (movesMask && !moves)
    out_.matrix(*fromMask, returningDecimals).line("cm");
  else if (moves && !(movesMask && matrix == extGState->maskMatrix))
    writeMatrix(matrix * fromMask.value_or(identityMatrix));
  if (!painting.matrixLast) writeState(painting, extGState);
}

void PDEContentWriterState::writeState(const Painting& painting, const WrittenExtGState* extGState) {
  writeParameters(painting);
  writeIntent(painting.state->renderIntent);
  writeExtGState(extGState);
}

void PDEContentWriterState::writeMatrix(const PDEDoubleMatrix& matrix) {
  if (asWritten(matrix) != identityMatrix) out_.matrix(matrix, decimalsOfMatrix(matrix)).line("cm");
}

/* ---- Parameters ---- */

/* A parameter is written when it differs from `tracked_`. It is also written on its first use (`forced`),
 * since this stream may be appended to other streams that leave the parameter at any value. */
void PDEContentWriterState::writeParameters(const Painting& painting) {
  const FullGState& state = *painting.state;
  const uint32_t written = tracked_.graphics.wasSetFlags;
  uint32_t wanted = painting.parameters | painting.passedOn;
  if (inheritsState_) wanted &= ownParameters(painting) | written;
  if (isStencil_) wanted &= ~(fillColor | strokeColor);
  const uint32_t forced = (inheritsState_ ? wanted : painting.parameters) & ~written;

  if (wanted & fillColor)
    writeColor(painting.fill ? *painting.fill : *painting.state, fillColor, forced & fillColor);
  if (wanted & strokeColor) writeColor(*painting.state, strokeColor, forced & strokeColor);
  if (wanted & (lineParameters | kPDEFlatnessWasSet)) writeLineParameters(state, wanted, forced);
}

/* Writes the fill or stroke color of `owner`; `which` is fillColor or strokeColor. Unless `forced`, nothing
 * is written if that color is already in force. */
void PDEContentWriterState::writeColor(const SharedGState& owner, uint32_t which, bool forced) {
  const bool isFill = which == fillColor;
  const PDEColorSpec& color = isFill ? owner.fill : owner.stroke;
  PDEColorSpec& present = isFill ? tracked_.graphics.fill : tracked_.graphics.stroke;
  GStateRef& presentOwner = tracked_.colorOwners[!isFill];
  if (!forced && (presentOwner.get() == &owner || writtenAlike(color, present))) return;

  PDEColorSpaceRec& space = *color.space;
  const bool isPattern = space.family == atoms::Pattern;
  const bool isPlainPattern = isPattern && isName(space.kelObj());
  const bool sameSpace =
      &space == present.space || (isPlainPattern && isName(present.space->kelObj(), atoms::Pattern));
  const bool paintsNothing = isPattern && !color.value.pattern;
  afterShowing();
  if (!space.isDevice() && (forced || !sameSpace || paintsNothing))
    out_.name(isPlainPattern ? atoms::Pattern
                             : names_.PDEContentGetResourceName(space, PDEResourceKind::colorSpace))
        .text(isFill ? "cs " : "CS ");
  if (!paintsNothing) {
    if (!isPattern || (!isPlainPattern && color.value.pattern->isUncolored()))
      for (BXFixed component : componentsOf(color)) out_.fixed(component, colorDecimals);
    if (isPattern)
      out_.name(names_.PDEContentGetResourceName(*color.value.pattern, PDEResourceKind::pattern));
    out_.text(isFill ? operatorsOf(space.family).fill : operatorsOf(space.family).stroke);
  }
  out_.line("");
  present = color;
  presentOwner = GStateRef(&owner);
  tracked_.graphics.wasSetFlags |= which;
}

void PDEContentWriterState::writeLineParameters(const FullGState& state, uint32_t wanted, uint32_t forced) {
  static constexpr struct {
    uint32_t bit;
    int32_t PDEGraphicState::* field;
    bool isFixed;
    std::string_view name;
  } parameters[] = {{kPDEFlatnessWasSet, &PDEGraphicState::flatness, true, "i "},
                    {kPDELineWidthWasSet, &PDEGraphicState::lineWidth, true, "w "},
                    {kPDEMiterLimitWasSet, &PDEGraphicState::miterLimit, true, "M "},
                    {kPDELineJoinWasSet, &PDEGraphicState::lineJoin, false, "j "},
                    {kPDELineCapWasSet, &PDEGraphicState::lineCap, false, "J "}};
  FullGState& present = tracked_.graphics;
  uint32_t written = 0;
  for (const auto& [bit, field, isFixed, name] : parameters) {
    if (!(wanted & bit) || (!(forced & bit) && state.*field == present.*field)) continue;
    if (isFixed)
      afterShowing().fixed(state.*field, exactDecimals).text(name);
    else
      afterShowing().integer(state.*field).text(name);
    present.*field = state.*field;
    written |= bit;
  }
  if (wanted & kPDEDashWasSet && (forced & kPDEDashWasSet || !sameDash(state, present))) {
    afterShowing()
        .fixedArray(state.dashLengths(), exactDecimals)
        .fixed(state.dash.phase, exactDecimals)
        .text("d ");
    present.dash = state.dash;
    present.moreDashLengths = state.moreDashLengths;
    written |= kPDEDashWasSet;
  }
  if (written) out_.line("");
  present.wasSetFlags |= written;
}

void PDEContentWriterState::writeIntent(BXAtom intent) {
  BXAtom& present = tracked_.graphics.renderIntent;
  if (!isSet(intent) && !isSet(present)) return;
  if (!isSet(intent)) intent = atoms::RelativeColorimetric;
  if (intent != present) afterShowing().name(intent).line("ri");
  present = intent;
}

void PDEContentWriterState::writeExtGState(const WrittenExtGState* state) {
  if (state == tracked_.extGState) return;
  if (!penIsUnknown() && !textStaysOpen_) endText();
  afterShowing()
      .name(names_.PDEContentGetKelResourceName(state->dict, PDEResourceKind::extGState))
      .line("gs");
  tracked_.extGState = state;
}

}  // namespace tovk
