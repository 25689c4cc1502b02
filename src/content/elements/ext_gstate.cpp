#include "content/elements/ext_gstate.h"

#include <algorithm>

#include "content/kel_copy.h"
#include "objects/lifetime.h"

using namespace tovk;

namespace {

template <bool value>
KelObj boolean() {
  return KelNewBoolean(nullptr, false, value);
}
template <int32_t value>
KelObj integer() {
  return KelNewInteger(nullptr, false, value);
}
template <BXAtom value>
KelObj name() {
  return nameObj(value);
}

constexpr ExtGStateParameter parameters[] = {
    {atoms::SA, BXAtomNull, boolean<false>},
    {atoms::OP, BXAtomNull, boolean<false>},
    {atoms::op, BXAtomNull, boolean<false>},
    {atoms::OPM, BXAtomNull, integer<0>},
    {atoms::TK, BXAtomNull, boolean<true>},
    {atoms::BG2, atoms::BG, name<atoms::Default>},
    {atoms::UCR2, atoms::UCR, name<atoms::Default>},
    {atoms::TR2, atoms::TR, name<atoms::Default>},
    {atoms::HT, BXAtomNull, name<atoms::Default>},
    {atoms::SM, BXAtomNull, integer<1>},
    {atoms::CA, BXAtomNull, integer<1>},
    {atoms::ca, BXAtomNull, integer<1>},
    {atoms::SMask, BXAtomNull, name<atoms::None>},
    {atoms::AIS, BXAtomNull, boolean<false>},
    {atoms::BM, BXAtomNull, name<atoms::Normal>},
};

constexpr BXAtom fieldKeys[] = {atoms::LW, atoms::LC, atoms::LJ, atoms::ML,
                                atoms::FL, atoms::RI, atoms::D,  atoms::Font};

bool has(KelObj dict, BXAtom key) { return key != BXAtomNull && !isNull(entryOf(dict, key)); }

/* Whether `dict` sets the parameter. An OP entry also counts as setting op, the fill overprint. */
bool sets(KelObj dict, const ExtGStateParameter& parameter) {
  return has(dict, parameter.key) || has(dict, parameter.olderKey) ||
         (parameter.key == atoms::op && has(dict, atoms::OP));
}

void applyDash(KelObj pattern, PDEGraphicState& state) {
  if (lengthOf(pattern) != 2) return;
  Vector<double> lengths;
  for (KelObj length : elementsOf(KelArrayGet(pattern, 0))) lengths.push_back(asNumber(length).value_or(0));
  if (!isValidDash(lengths)) return;
  state.dash = makeDash(lengths, asNumber(KelArrayGet(pattern, 1)).value_or(0));
  state.wasSetFlags |= kPDEDashWasSet;
}

}  // namespace

PDEExtGStateRec::~PDEExtGStateRec() {
  if (!ownsDict) return;
  ignoreErrors([&] {
    const PDEKelDocDirtyGuard guard(doc());
    if (KelObjIsNullValue(KelObjGetContainer(kelObj()))) KelObjDestroyUnacquired(kelObj(), true);
  });
}

void PDEExtGStateRec::setKelObj(KelObj dict) {
  ownsDict = false;
  PDEResource::setKelObj(dict);
}

void PDEExtGStateRec::put(BXAtom key, KelObj value) {
  PDEResource::put(key, value);
  if (key == atoms::SMask) maskMatrix = identityMatrix;
  if (withoutFields_) withoutFields_->put(key, PDEResourceValueForDoc(withoutFields_->doc(), value));
}

PDEExtGState PDEExtGStateRec::withoutFields() {
  if (!setsGraphicStateFields(kelObj())) return this;
  if (!withoutFields_) {
    const PDEKelDocDirtyGuard guard(doc());
    const KelObj dict = PDEKelCopyRecursive(doc(), kelObj(), false);
    for (BXAtom key : fieldKeys) KelDictRemove(dict, key);
    withoutFields_ = PDEResourceFor<PDEExtGStateRec>(dict);
    withoutFields_->ownsDict = true;
  }
  return withoutFields_.get();
}

namespace tovk {

std::span<const ExtGStateParameter> extGStateParameters() { return parameters; }

bool setsGraphicStateFields(KelObj dict) {
  return std::any_of(std::begin(fieldKeys), std::end(fieldKeys), [&](BXAtom key) { return has(dict, key); });
}

void applyExtGStateFields(KelObj dict, PDEGraphicState& state) {
  const auto apply = [&](BXAtom key, uint32_t flag, int32_t& field, int32_t (*convert)(double)) {
    const auto number = asNumber(entryOf(dict, key));
    if (!number) return;
    field = convert(*number);
    state.wasSetFlags |= flag;
  };
  apply(atoms::LW, kPDELineWidthWasSet, state.lineWidth, BXFloatToFixed);
  apply(atoms::ML, kPDEMiterLimitWasSet, state.miterLimit, BXFloatToFixed);
  apply(atoms::FL, kPDEFlatnessWasSet, state.flatness, BXFloatToFixed);
  apply(atoms::LC, kPDELineCapWasSet, state.lineCap, saturate<int32_t>);
  apply(atoms::LJ, kPDELineJoinWasSet, state.lineJoin, saturate<int32_t>);
  applyDash(entryOf(dict, atoms::D), state);
  if (const BXAtom intent = nameOf(dict, atoms::RI); intent != BXAtomNull) {
    state.renderIntent = intent;
    state.wasSetFlags |= kPDERenderIntentWasSet;
  }
}

bool isValidDash(std::span<const double> lengths) {
  if (lengths.empty()) return true;
  const auto [shortest, longest] = std::minmax_element(lengths.begin(), lengths.end());
  return lengths.size() <= kPDEMaxDashes && *shortest >= 0 && *longest > 0;
}

PDEDash makeDash(std::span<const double> lengths, double phase) {
  require(lengths.size() <= kPDEMaxDashes, err::invalidDash);
  PDEDash dash = {BXFloatToFixed(phase), 0, {}};
  for (double length : lengths)
    dash.lengths[dash.count++] = length > 0 ? std::max(1, BXFloatToFixed(length)) : BXFloatToFixed(length);
  return dash;
}

ExtGStateRef newOwnedExtGState(KelDoc doc) {
  ExtGStateRef state = PDEResourceFor<PDEExtGStateRec>(KelNewDict(doc, false, 0));
  state->ownsDict = true;
  return state;
}

bool leavesParameterBehind(KelObj previous, KelObj next) {
  return std::any_of(std::begin(parameters), std::end(parameters), [&](const auto& parameter) {
    return sets(previous, parameter) && !sets(next, parameter);
  });
}

KelObj PDEExtGStateMerge(KelObj previous, KelObj next, KelDoc doc) {
  const KelObj merged = KelNewDict(doc, true, 0);
  for (const auto& [key, value] : entriesOf(next))
    KelDictPutKey(merged, key, PDEResourceValueForDoc(doc, value));
  for (const ExtGStateParameter& parameter : parameters) {
    const bool followsOP = parameter.key == atoms::op && !has(previous, atoms::op) && !has(next, atoms::OP);
    if (sets(previous, parameter) && !sets(next, parameter) && !followsOP)
      KelDictPut(merged, parameter.key, parameter.initialValue());
    if (has(merged, parameter.key) && has(merged, parameter.olderKey))
      KelDictRemove(merged, parameter.olderKey);
  }
  return merged;
}

}  // namespace tovk
