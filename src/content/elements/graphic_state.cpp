/*
 * Turns graphics states into shared, immutable records and provides the helpers that build,
 * compare, scale and visit them. A client's record is validated, the ExtGState parameters that
 * have fields here are moved into those fields, and the result is looked up in the thread's table.
 * Equal states thus end up at one address. To change a state, code fills a FullGState copy and
 * interns that. The table holds plain pointers without a reference, so a state leaves it when its
 * last user lets go.
 */
#include "content/elements/graphic_state.h"

#include <algorithm>
#include <cstring>

#include "content/state.h"

namespace tovk {
namespace {

/* Keeps a graphics state small, since the parser and the writer copy it often. */
constexpr size_t mostDashLengths = 256;

/* Calls `visit` for each PDE object that `state` points to. */
template <class Visit>
void forEachObject(const PDEGraphicState& state, Visit visit) {
  // Reference counting and hashing both rely on this list. An object pointer that is added to the
  // state must be added here and to Equal.
  const PDEObject objects[] = {
      state.fill.space,   state.fill.value.deviceNColors,   state.fill.value.pattern,
      state.stroke.space, state.stroke.value.deviceNColors, state.stroke.value.pattern,
      state.extGState};
  for (const PDEObject object : objects)
    if (object) visit(*object);
}

/* Compares the whole `color` arrays, not just the components in use, because counting those would mean
 * reading the color space from the file. */
bool sameFields(const PDEColorSpec& a, const PDEColorSpec& b) {
  return a.space == b.space && a.value.deviceNColors == b.value.deviceNColors &&
         a.value.pattern == b.value.pattern &&
         memcmp(a.value.color, b.value.color, sizeof a.value.color) == 0;
}

/* Checks the handles in a client's color. A missing color space becomes DeviceGray. */
void checkColor(PDEColorSpec& color) {
  if (!color.space) color.space = deviceGray();
  checked(color.space);
  checkedOrNull(color.value.deviceNColors);
  checkedOrNull(color.value.pattern);
}

/* Applies the D entry of an ExtGState, unless it is malformed. Repair mode keeps even invalid lengths, as it
 * does for the d operator, so that each viewer goes on treating them in its own way. */
void applyDash(KelObj pattern, FullGState& state) {
  // The entry must have the form [lengths phase], for example [[3 2] 0].
  if (lengthOf(pattern) != 2 || !isArray(KelArrayGet(pattern, 0))) return;
  Vector<double> lengths;
  // A length that is not a number counts as 0, so [3 /X] becomes 3 0 and the later lengths keep
  // their places.
  for (KelObj length : elementsOf(KelArrayGet(pattern, 0))) lengths.push_back(asNumber(length).value_or(0));
  if (!isValidDash(lengths) && !contentState().repairContent) return;
  state.setDash(lengths, asNumber(KelArrayGet(pattern, 1)).value_or(0));
  state.wasSetFlags |= kPDEDashWasSet;
}

/* Converts a length to 16.16, without rounding a positive one to 0. */
BXFixed lengthToFixed(double length) {
  // For example, 0.000001 is about 0.07 units of 1/65536 and would round to 0; it becomes 1 unit
  // instead. This matters because a line width of 0 means the thinnest line of the device, and a
  // dash pattern of nothing but zeros is invalid. Zero and negative lengths are converted as they
  // are.
  return length > 0 ? std::max(1, BXFloatToFixed(length)) : BXFloatToFixed(length);
}

}  // namespace

Vector<BXFixed> FullGState::dashLengths() const {
  Vector<BXFixed> all(dash.lengths, dash.lengths + dash.count);
  all.insert(all.end(), moreDashLengths.begin(), moreDashLengths.end());
  return all;
}

void FullGState::setDash(std::span<const double> lengths, double phase) {
  // Checked before anything is changed, so a pattern that is too long leaves the old one intact.
  require(lengths.size() <= mostDashLengths, err::tooComplex);
  dash = {BXFloatToFixed(phase), 0, {}};
  moreDashLengths.clear();
  for (double length : lengths) {
    // The record's own array fills up first and the rest overflows: of kPDEMaxDashes + 2 lengths,
    // the last two go to `moreDashLengths`. dashLengths joins the two parts in the same order.
    if (dash.count < kPDEMaxDashes)
      dash.lengths[dash.count++] = lengthToFixed(length);
    else
      moreDashLengths.push_back(lengthToFixed(length));
  }
}

SharedGState::SharedGState(const FullGState& state) : FullGState(state) {
  // An object that the state points to twice, such as one color space for fill and stroke, gets
  // two references here and loses two in PDEAttrRelease.
  forEachObject(*this, [](PDEObjectRec& object) { object.AddReference(); });
}

void PDEAttrRelease(const SharedGState* state) noexcept {
  // Erasing looks the state up by hashing and comparing its fields, so it has to happen while the
  // state still exists.
  contentState().graphicStates->states.erase(state);
  forEachObject(*state, [](PDEObjectRec& object) { object.DropReference(); });
  delete state;
}

size_t PDEAttrTable::Hash::operator()(const FullGState* state) const noexcept {
  // Whatever is mixed in here must also be compared by Equal, or equal states could land in
  // different places and be stored twice. Null pointers are skipped, so the hash does not tell
  // which slot an object is in; Equal does.
  uint64_t hash = state->wasSetFlags;
  const auto mix = [&](auto value) { hash = (hash ^ static_cast<uint64_t>(value)) * 0x9E3779B97F4A7C15; };
  forEachObject(*state, [&](PDEObjectRec& object) { mix(reinterpret_cast<uintptr_t>(&object)); });
  for (BXFixed value : state->fill.value.color) mix(value);
  for (BXFixed value : state->stroke.value.color) mix(value);
  // Stops at `count`, as sameDash does, so leftover values behind the pattern do not matter.
  for (int32_t i = 0; i < state->dash.count; ++i) mix(state->dash.lengths[i]);
  for (BXFixed length : state->moreDashLengths) mix(length);
  for (int32_t value : {state->dash.phase, state->lineWidth, state->miterLimit, state->flatness,
                        state->lineCap, state->lineJoin})
    mix(value);
  mix(state->renderIntent);
  // Multiplication carries changes only toward the higher bits, so the upper half is folded into
  // the lower one.
  return hash ^ hash >> 32;
}

bool PDEAttrTable::Equal::operator()(const FullGState* a, const FullGState* b) const noexcept {
  // Objects are compared by address. Two ExtGStates with equal dictionaries but different objects
  // therefore make different states.
  return a->wasSetFlags == b->wasSetFlags && sameFields(a->fill, b->fill) &&
         sameFields(a->stroke, b->stroke) && sameDash(*a, *b) && a->lineWidth == b->lineWidth &&
         a->miterLimit == b->miterLimit && a->flatness == b->flatness && a->lineCap == b->lineCap &&
         a->lineJoin == b->lineJoin && a->renderIntent == b->renderIntent && a->extGState == b->extGState;
}

GStateRef PDEAttrIntern(const FullGState& state) {
  auto& states = contentState().graphicStates->states;
  // The key may be a temporary FullGState, but the table holds nothing but SharedGStates, which is
  // what makes the cast below valid.
  if (const auto found = states.find(&state); found != states.end())
    return GStateRef(static_cast<const SharedGState*>(*found));
  // The reference is taken before the insertion, so the new state is freed if inserting it fails.
  const GStateRef shared(new SharedGState(state));
  states.insert(shared.get());
  return shared;
}

GStateRef graphicStateFromClient(const PDEGraphicState* given, size_t size) {
  FullGState state = takeRecord(given, size);
  // `count` bounds the later loops over `dash.lengths`, so a wrong one would make them read
  // outside the array.
  require(state.dash.count >= 0 && state.dash.count <= kPDEMaxDashes);
  checkColor(state.fill);
  checkColor(state.stroke);
  if (state.extGState) {
    // The ExtGState's values override the client's fields: with lineWidth 1 and an LW of 5, the
    // state gets width 5. This has to precede the next line, which swaps in the ExtGState without
    // those parameters.
    applyExtGStateFields(checked(state.extGState).kelObj(), state);
    state.extGState = state.extGState->withoutFields();
  }
  // Comes after the ExtGState is applied, so it covers an ML below 1 too. A record filled with
  // zeros gets the default limit of 10.
  if (state.miterLimit < fixedOne) state.miterLimit = defaultGraphicState().miterLimit;
  return PDEAttrIntern(state);
}

PDEGraphicState defaultGraphicState() {
  PDEGraphicState state = {};
  state.fill.space = state.stroke.space = deviceGray();
  state.lineWidth = fixedOne;
  state.miterLimit = 10 * fixedOne;
  return state;
}

void applyExtGStateFields(KelObj dict, FullGState& state) {
  const auto apply = [&](BXAtom key, uint32_t flag, int32_t& field, int32_t (*convert)(double)) {
    // An entry that is missing or not a number leaves both the field and its flag alone.
    const auto number = asNumber(entryOf(dict, key));
    if (!number) return;
    field = convert(*number);
    state.wasSetFlags |= flag;
  };
  apply(atoms::LW, kPDELineWidthWasSet, state.lineWidth, BXFloatToFixed);
  apply(atoms::ML, kPDEMiterLimitWasSet, state.miterLimit, BXFloatToFixed);
  apply(atoms::FL, kPDEFlatnessWasSet, state.flatness, BXFloatToFixed);
  // Cap and join are plain integers, not 16.16 numbers: an LC of 2 is stored as 2, while an LW of
  // 2 is stored as 131072.
  apply(atoms::LC, kPDELineCapWasSet, state.lineCap, saturate<int32_t>);
  apply(atoms::LJ, kPDELineJoinWasSet, state.lineJoin, saturate<int32_t>);
  applyDash(entryOf(dict, atoms::D), state);
  if (const BXAtom intent = nameOf(dict, atoms::RI); intent != BXAtomNull) {
    state.renderIntent = intent;
    state.wasSetFlags |= kPDERenderIntentWasSet;
  }
}

bool isValidDash(std::span<const double> lengths) {
  // An empty pattern is a solid line. It also has to be handled before the search below, whose
  // results could not be dereferenced.
  if (lengths.empty()) return true;
  const auto [shortest, longest] = std::minmax_element(lengths.begin(), lengths.end());
  // So 0 3 is valid, but 0 0 and -1 3 are not.
  return *shortest >= 0 && *longest > 0;
}

bool sameDash(const FullGState& a, const FullGState& b) {
  // The counts are compared before the lengths, so that both arrays are read over the same range.
  return a.dash.phase == b.dash.phase && a.dash.count == b.dash.count &&
         std::equal(a.dash.lengths, a.dash.lengths + a.dash.count, b.dash.lengths) &&
         a.moreDashLengths == b.moreDashLengths;
}

// With factor 0.5, a line width of 3 and dashes 4 2 at phase 1 become 1.5 and 2 1 at phase 0.5.
// The other fields are kept.
GStateRef scaleLines(const FullGState& state, double factor, double lineWidth, const ExactDash* dash) {
  FullGState scaled = state;
  scaled.lineWidth = lengthToFixed(lineWidth * factor);
  ExactDash pattern = {{}, BXFixedToDouble(state.dash.phase)};
  for (BXFixed length : state.dashLengths()) pattern.lengths.push_back(BXFixedToDouble(length));
  // The exact pattern replaces the one rebuilt from rounded values, because a large factor would
  // magnify the rounding error.
  if (dash) pattern = *dash;
  for (double& length : pattern.lengths) length *= factor;
  scaled.setDash(pattern.lengths, pattern.phase * factor);
  return PDEAttrIntern(scaled);
}

void PDEColorEnumResources(const PDEColorSpec& color, PDEResourceVisitor& visitor) {
  // A device color space is not reported as a resource, and the color's pattern is then not looked
  // at either.
  if (!color.space || color.space->isDevice()) return;
  visitor.visit(*color.space);
  if (color.value.pattern) visitor.visit(*color.value.pattern);
}

void PDEGStateEnumResources(const GStateRef& state, PDEResourceVisitor& visitor) {
  if (!state) return;
  PDEColorEnumResources(state->fill, visitor);
  PDEColorEnumResources(state->stroke, visitor);
  if (state->extGState) visitor.visit(*state->extGState);
}

void PDEGStateDumpColor(PDEObject owner, const PDEColorSpec& color, const char* label, const PDEDump& out) {
  PDEObjectDump(color.space, out.depth, out.procedure, out.clientData);
  const BXFixed* values = color.value.color;
  // Prints the first four components as raw 16.16 values in hexadecimal, whether or not the color
  // space uses them.
  out.print(owner, "%s: %x %x %x %x", label, values[0], values[1], values[2], values[3]);
}

}  // namespace tovk

using namespace tovk;

void PDEDefaultGState(PDEGraphicState* state, uint32_t size) {
  edge([&] {
    require(size >= sizeof *state);
    giveRecord(defaultGraphicState(), state, size);
    // Unlike defaultGraphicState, this hands the caller references to the objects in the record.
    forEachObject(*state, [](PDEObjectRec& object) { object.AddReference(); });
  });
}

void PDEAttrEnumTable(PDEAttrEnumProc procedure, void* clientData) {
  edge([&] {
    require(procedure);
    // The states are collected first, each with a reference, since the callback may create or
    // release states and so change the table during the walk.
    Vector<GStateRef> states;
    for (const FullGState* state : contentState().graphicStates->states)
      states.emplace_back(static_cast<const SharedGState*>(state));
    for (const GStateRef& state : states) {
      const PDEGraphicState* record = state.get();
      // Leaves out the reference that `states` holds, so the client sees the count from before the
      // call. The size is that of the public record, which does not include `moreDashLengths`.
      procedure(record, state->references - 1, sizeof *record, clientData);
    }
  });
}
