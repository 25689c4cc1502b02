/*
 * Turns an ExtGState dictionary into an EGState. EGStateResCreate steps through keyNames, looks up
 * each entry and passes it to readValue, which checks the value and stores it. One number serves
 * as the row in that table, the case in readValue and the bit in the present mask, so all three
 * have to stay in step with EGState::Key. A missing, ignored or damaged entry leaves its bit
 * clear, and its field must then not be relied on. EffectiveBlendMode stands apart from this path,
 * so that the transparency detector can resolve blend modes by the same rules.
 */
#include "graphics/resources/ext_gstate.h"

#include "fonts/records/font_table.h"
#include "graphics/resources/damage.h"
#include "graphics/resources/halftone.h"
#include "objects/accessors.h"
#include "objects/document.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

using graphics::BlendMode;

// Compatible and Normal share one mode, so a caller cannot tell from the result which name was
// used.
constexpr std::pair<BXAtom, BlendMode> blendModes[] = {{atoms::Color, BlendMode::color},
                                                       {atoms::ColorBurn, BlendMode::colorBurn},
                                                       {atoms::ColorDodge, BlendMode::colorDodge},
                                                       {atoms::Compatible, BlendMode::normal},
                                                       {atoms::Darken, BlendMode::darken},
                                                       {atoms::Difference, BlendMode::difference},
                                                       {atoms::Exclusion, BlendMode::exclusion},
                                                       {atoms::HardLight, BlendMode::hardLight},
                                                       {atoms::Hue, BlendMode::hue},
                                                       {atoms::Lighten, BlendMode::lighten},
                                                       {atoms::Luminosity, BlendMode::luminosity},
                                                       {atoms::Multiply, BlendMode::multiply},
                                                       {atoms::Normal, BlendMode::normal},
                                                       {atoms::Overlay, BlendMode::overlay},
                                                       {atoms::Saturation, BlendMode::saturation},
                                                       {atoms::Screen, BlendMode::screen},
                                                       {atoms::SoftLight, BlendMode::softLight}};

/* Returns the blend mode with this name; empty for an unknown name. */
std::optional<BlendMode> BlendModeFromAtom(BXAtom name) {
  for (const auto& [known, mode] : blendModes)
    if (known == name) return mode;
  return std::nullopt;
}

/* As BlendModeFromAtom, but an unknown name gives Normal. */
BlendMode BlendModeValidate(BXAtom name) { return BlendModeFromAtom(name).value_or(BlendMode::normal); }

// This is the largest finite float, so a range that ends here still rejects infinity.
constexpr float noLimit = std::numeric_limits<float>::max();

float numberWithin(KelObj value, float low, float high) {
  const float number = KelFloatValue(value);
  // Written as a positive test so that a NaN, for which both comparisons are false, is rejected as
  // well.
  require(number >= low && number <= high, err::numberOutOfRange);
  return number;
}

int32_t integerWithin(KelObj value, int32_t low, int32_t high) {
  const int32_t number = KelIntegerValue(value);
  require(number >= low && number <= high, err::numberOutOfRange);
  return number;
}

// Unlike the values read by numberWithin, an alpha outside the range is not an error: 1.5 becomes
// 1 and -0.2 becomes 0.
float readAlpha(KelObj value) { return std::clamp(KelFloatValue(value), 0.0f, 1.0f); }

/* Reads a black generation or undercolor removal function. Empty for Default, which selects the port's
 * default. */
Resource<Function> readInkFunction(KelObj value) {
  return isName(value, atoms::Default) ? nullptr : Resource<Function>(value);
}

DashPattern readDash(KelObj value) {
  require(lengthOf(value) == 2, err::invalidDash);
  const KelObj lengths = KelArrayGet(value, 0);
  DashPattern dash;
  dash.count = static_cast<uint32_t>(KelArrayLength(lengths));
  // This check has to come before the copy below, because the array in DashPattern has room for
  // only maxLengths numbers.
  require(dash.count <= DashPattern::maxLengths, err::arrayLengthOutOfRange);
  KelArrayGetFloatsExact(static_cast<int32_t>(dash.count), dash.lengths.data(), lengths);
  dash.phase = KelFloatValue(KelArrayGet(value, 1));
  // The search covers the whole array, including slots beyond count, so it relies on DashPattern
  // leaving unused slots at zero.
  const auto [shortest, longest] = std::minmax_element(dash.lengths.begin(), dash.lengths.end());
  // Lengths 3 and 0 pass, but 0 and 0 fail, since a pattern without any extent would never
  // advance. An empty array is valid and means a solid line.
  require(*shortest >= 0 && (dash.count == 0 || *longest > 0) && dash.phase >= 0, err::invalidDash);
  return dash;
}

/* Reads the Font entry. Returns false when the document has no PDDoc, and therefore no font table. */
bool readFont(KelObj value, TextParameters& text) {
  require(lengthOf(value) == 2, err::numberOutOfRange);
  text.fontSize = KelFloatValue(KelArrayGet(value, 1)); /* a negative size mirrors the text, as in Tf */
  require(text.fontSize != 0, err::numberOutOfRange);
  const auto doc = static_cast<PDDoc>(KelDocGetPDDoc(KelObjGetDoc(value)));
  // The font size has already been stored at this point. The false result keeps the present bit
  // clear, so the size is not taken as set without a font.
  if (!doc) return false;
  text.font = PDFontTableFindOrAdd(doc, KelArrayGet(value, 0));
  require(text.font, err::numberOutOfRange);
  return true;
}

std::array<int32_t, 2> readHalftonePhase(KelObj value) {
  require(lengthOf(value) == 2, err::arrayLengthOutOfRange);
  return {KelIntegerValue(KelArrayGet(value, 0)), KelIntegerValue(KelArrayGet(value, 1))};
}

std::array<Resource<Function>, 4> readTransfer(KelObj value) {
  // Either an array with one function for each of four components, or a single function that the
  // loop below reads for all four.
  require(!isArray(value) || KelArrayLength(value) == 4, err::arrayLengthOutOfRange);
  std::array<Resource<Function>, 4> functions;
  for (int32_t i = 0; i < 4; ++i) {
    const KelObj function = isArray(value) ? KelArrayGet(value, i) : value;
    // Names are let through here because a transfer function may be given by name; which names are
    // valid is left to readTransferFunction.
    require(isName(function) || isDictOrStream(function), err::wrongOperandType);
    functions[i] = readTransferFunction(function);
  }
  return functions;
}

/* Reads one ExtGState entry into `made`. Returns false when the entry has to be ignored. */
bool readValue(EGState::Key key, KelObj value, EGState& made) {
  IEGStateRec& state = made.values;
  switch (key) {
    case EGState::alphaIsShape: state.alphaIsShape = KelBooleanValue(value); break;
    case EGState::blackGeneration: state.blackGeneration = readInkFunction(value); break;
    case EGState::blendMode: state.blendMode = EffectiveBlendMode(value); break;
    case EGState::strokeAlpha: state.stroke.alpha = readAlpha(value); break;
    case EGState::fillAlpha: state.fill.alpha = readAlpha(value); break;
    case EGState::dash: state.dash = readDash(value); break;
    case EGState::flatness: state.flatness = numberWithin(value, 0, 100); break;
    case EGState::font: return readFont(value, state.text);
    case EGState::halftone: state.halftone = Resource<Halftone>(value); break;
    case EGState::halftonePhase: state.halftonePhase = readHalftonePhase(value); break;
    // The range check comes before the cast, so no number without an enumerator gets into the
    // enum.
    case EGState::lineCap: state.lineCap = static_cast<graphics::LineCap>(integerWithin(value, 0, 2)); break;
    case EGState::lineJoin:
      // A number above 2 is lowered to 2 instead of being refused, so 5 is read as 2; a negative
      // number still raises.
      state.lineJoin = static_cast<graphics::LineJoin>(std::min(integerWithin(value, 0, INT32_MAX), 2));
      break;
    case EGState::lineWidth: state.lineWidth = std::fabs(numberWithin(value, -noLimit, noLimit)); break;
    case EGState::miterLimit: state.miterLimit = numberWithin(value, 1, noLimit); break;
    case EGState::strokeOverprint:
      // OP also applies to fills unless op says otherwise. This works because op comes later in
      // the key order and overwrites the fill value: with OP true and op false, only strokes
      // overprint.
      state.stroke.overprint = state.fill.overprint = KelBooleanValue(value);
      break;
    case EGState::fillOverprint: state.fill.overprint = KelBooleanValue(value); break;
    case EGState::overprintMode: state.overprintMode = integerWithin(value, 0, 1); break;
    case EGState::intent: state.intent = RenderIntentFromName(KelNameValue(value)); break;
    case EGState::strokeAdjust: state.strokeAdjust = KelBooleanValue(value); break;
    case EGState::smoothness: state.smoothness = numberWithin(value, 0, 1); break;
    // For None the dictionary becomes the null object while the present bit is still set. That
    // tells an explicit removal of the mask from a missing entry, which leaves the mask alone.
    case EGState::softMask: made.softMaskDict = isName(value, atoms::None) ? kelNullObj : value; break;
    case EGState::textKnockout: state.text.knockout = KelBooleanValue(value); break;
    case EGState::transfer: state.transfer = readTransfer(value); break;
    case EGState::undercolorRemoval: state.undercolorRemoval = readInkFunction(value); break;
  }
  return true;
}

struct KeyNames {
  BXAtom name;
  BXAtom olderName = BXAtomNull; /* used when `name` is missing */
};

/* In the order of EGState::Key. */
constexpr KeyNames keyNames[] = {{atoms::AIS},
                                 {atoms::BG2, atoms::BG},
                                 {atoms::BM},
                                 {atoms::CA},
                                 {atoms::ca},
                                 {atoms::D},
                                 {atoms::FL},
                                 {atoms::Font},
                                 {atoms::HT},
                                 {atoms::HTP},
                                 {atoms::LC},
                                 {atoms::LJ},
                                 {atoms::LW},
                                 {atoms::ML},
                                 {atoms::OP},
                                 {atoms::op},
                                 {atoms::OPM},
                                 {atoms::RI},
                                 {atoms::SA},
                                 {atoms::SM},
                                 {atoms::SMask},
                                 {atoms::TK},
                                 {atoms::TR2, atoms::TR},
                                 {atoms::UCR2, atoms::UCR}};
// This catches a missing or surplus row but not two rows in the wrong order, which would compile
// and send values to the wrong fields.
static_assert(std::size(keyNames) == EGState::undercolorRemoval + 1);

}  // namespace

BlendMode EffectiveBlendMode(KelObj entry) {
  constexpr int32_t mostNames = 10;
  if (!isArray(entry)) return BlendModeValidate(KelNameValue(entry));
  // The first known name wins: an unknown name, then Multiply, then Screen gives Multiply. Names
  // after the tenth are not looked at, so an array whose first known name is the eleventh gives
  // Normal, as does an empty array.
  for (int32_t i = 0; i < std::min(KelArrayLength(entry), mostNames); ++i)
    if (const auto mode = BlendModeFromAtom(KelNameValue(KelArrayGet(entry, i)))) return *mode;
  return BlendMode::normal;
}

Resource<EGState> EGStateResCreate(KelObj dict) {
  const KelObj type = KelDictGet(dict, atoms::Type);
  // A missing Type is accepted. A wrong one is reported, and if the report returns, the entries
  // are read all the same.
  expect(isNull(type) || isName(type, atoms::ExtGState), err::wrongOperandType);
  const Resource<EGState> made = makeResource<EGState>();
  for (size_t key = 0; key < std::size(keyNames); ++key) {
    KelObj value = KelDictGet(dict, keyNames[key].name);
    // The older key is consulted only when the newer one is missing, so TR has no effect next to
    // TR2, even if the value of TR2 turns out to be damaged.
    if (isNull(value) && keyNames[key].olderName != BXAtomNull)
      value = KelDictGet(dict, keyNames[key].olderName);
    if (isNull(value)) continue;
    // Each entry has its own guard, so one damaged value does not cost the others. A bad LW, key
    // 12, leaves bit 12 clear and the loop goes on with ML.
    const BXErrorCode error = unlessDamaged([&] {
      if (readValue(static_cast<EGState::Key>(key), value, *made)) made->present |= 1u << key;
    });
    // While content runs with an error callback this returns and the loop continues; otherwise it
    // raises and no EGState is returned.
    if (error) reportDamage(error);
  }
  return made;
}

}  // namespace tovk
