/*
 * Manages the extended graphics state dictionaries of elements and works out what one of them must
 * contain to follow another. One table of parameters drives both leavesParameterBehind(), which
 * tells whether an earlier setting would linger, and PDEExtGStateMerge(), which resets such
 * settings to their initial values. PDEExtGStateRec tracks whether it owns its dictionary, holds
 * the form of the soft mask, and caches a copy without the keys that elements keep elsewhere.
 * put() writes to that copy too, so the two stay in step.
 */
#include "content/elements/ext_gstate.h"

#include <algorithm>

#include "content/elements/xobject.h"
#include "content/kel_copy.h"
#include "objects/dictionary.h"
#include "objects/lifetime.h"

using namespace tovk;

namespace {

// The table stores initial values as functions, so an object is made only when a merge needs it.
// These templates turn a constant into such a function.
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

bool isFlag(KelObj value) { return asBoolean(value).has_value(); }
bool isNumeric(KelObj value) { return asNumber(value).has_value(); }
bool isBlendMode(KelObj value) { return isName(value) || isArray(value); }
// A name other than None is not accepted, so such an entry counts as not set.
bool isSoftMask(KelObj value) { return isDict(value) || isName(value, atoms::None); }
bool isNameOrContainer(KelObj value) { return isName(value) || isArray(value) || isDictOrStream(value); }

// Each row has the key, an older key for the same parameter or BXAtomNull, the initial value, and
// the test a value must pass. The initial value Default is written under the newer key, since BG,
// UCR and TR do not allow that name.
constexpr ExtGStateParameter parameters[] = {
    {atoms::SA, BXAtomNull, boolean<false>, isFlag},
    {atoms::OP, BXAtomNull, boolean<false>, isFlag},
    {atoms::op, BXAtomNull, boolean<false>, isFlag},
    {atoms::OPM, BXAtomNull, integer<0>, isNumeric},
    {atoms::TK, BXAtomNull, boolean<true>, isFlag},
    {atoms::BG2, atoms::BG, name<atoms::Default>, isNameOrContainer},
    {atoms::UCR2, atoms::UCR, name<atoms::Default>, isNameOrContainer},
    {atoms::TR2, atoms::TR, name<atoms::Default>, isNameOrContainer},
    {atoms::HT, BXAtomNull, name<atoms::Default>, isNameOrContainer},
    {atoms::SM, BXAtomNull, integer<1>, isNumeric},
    {atoms::CA, BXAtomNull, integer<1>, isNumeric},
    {atoms::ca, BXAtomNull, integer<1>, isNumeric},
    {atoms::SMask, BXAtomNull, name<atoms::None>, isSoftMask},
    {atoms::AIS, BXAtomNull, boolean<false>, isFlag},
    {atoms::BM, BXAtomNull, name<atoms::Normal>, isBlendMode},
};

/* The keys of parameters that an element keeps outside its ExtGState: in PDEGraphicState, or in its runs. */
constexpr BXAtom fieldKeys[] = {atoms::LW, atoms::LC, atoms::LJ, atoms::ML,
                                atoms::FL, atoms::RI, atoms::D,  atoms::Font};

// Tests only for presence, whatever the type of the value, whereas sets() also wants an acceptable
// one. BXAtomNull gives false, which suits rows without an older key.
bool has(KelObj dict, BXAtom key) { return key != BXAtomNull && !isNull(entryOf(dict, key)); }

/* Whether `dict` sets the parameter. An OP entry also counts as setting op, the fill overprint. */
bool sets(KelObj dict, const ExtGStateParameter& parameter) {
  const auto holds = [&](BXAtom key) { return !isNull(parameter.valueIn(dict, key)); };
  return holds(parameter.key) || holds(parameter.olderKey) ||
         (parameter.key == atoms::op && holds(atoms::OP));
}

}  // namespace

PDEExtGStateRec::~PDEExtGStateRec() {
  if (!ownsDict) return;
  // Errors must not leave a destructor.
  ignoreErrors([&] {
    const PDEKelDocDirtyGuard guard(doc());
    // A dictionary that has meanwhile been placed in another object is in use there and must
    // survive.
    if (KelObjIsNullValue(KelObjGetContainer(kelObj()))) KelObjDestroyUnacquired(kelObj(), true);
  });
}

void PDEExtGStateRec::PDEObjectSetKelObj(KelObj dict) {
  // The new dictionary comes from outside, so the destructor must not destroy it.
  ownsDict = false;
  PDEResource::PDEObjectSetKelObj(dict);
}

void PDEExtGStateRec::put(BXAtom key, KelObj value) {
  PDEResource::put(key, value);
  // The matrix belonged to the previous mask and would misplace the new one.
  if (key == atoms::SMask) maskMatrix = identityMatrix;
  // The cached copy may be in use already, so it is updated rather than dropped.
  if (withoutFields_) withoutFields_->put(key, PDEResourceValueForDoc(withoutFields_->doc(), value));
}

void PDEExtGStateRec::inheritMaskResources(const ResourceChain& resources) {
  const KelObj form = entryOf(entryOf(kelObj(), atoms::SMask), atoms::G);
  // Only the first call that finds a form has an effect; later resources do not replace those
  // already inherited. A mask of None has no form and ends here.
  if (maskForm_ || !isStream(form)) return;
  maskForm_ = PDERef<PDEResource>(PDEXObjectNew(form).get());
  maskForm_->inheritResources(resources);
}

void PDEExtGStateRec::completeMaskForm(KelDoc target) {
  // Does nothing unless inheritMaskResources() has found a form before.
  if (maskForm_) maskForm_->PDEObjectCopyKelObjToDoc(target);
}

PDEExtGState PDEExtGStateRec::withoutFields() {
  // Without any of the field keys no copy is needed, and the state serves as its own result.
  if (!setsGraphicStateFields(kelObj())) return this;
  if (!withoutFields_) {
    const PDEKelDocDirtyGuard guard(doc());
    // The keys are removed from a copy, because the original dictionary must keep them.
    const KelObj dict = PDEKelCopyRecursive(doc(), kelObj(), false);
    for (BXAtom key : fieldKeys) KelDictRemove(dict, key);
    withoutFields_ = PDEResourceFor<PDEExtGStateRec>(dict);
    // Nothing else refers to the copy, so its record has to destroy it. The result of this method
    // is held by this state and is not a new reference for the caller.
    withoutFields_->ownsDict = true;
  }
  return withoutFields_.get();
}

namespace tovk {

KelObj ExtGStateParameter::valueIn(KelObj dict, BXAtom whichKey) const {
  const KelObj value = whichKey == BXAtomNull ? kelNullObj : entryOf(dict, whichKey);
  // A value of the wrong type is treated as missing: a CA entry that is a name gives the null
  // object.
  return accepts(value) ? value : kelNullObj;
}

std::span<const ExtGStateParameter> extGStateParameters() { return parameters; }

bool setsGraphicStateFields(KelObj dict) {
  return std::any_of(std::begin(fieldKeys), std::end(fieldKeys), [&](BXAtom key) { return has(dict, key); });
}

ExtGStateRef newOwnedExtGState(KelDoc doc) {
  ExtGStateRef state = PDEResourceFor<PDEExtGStateRec>(KelNewDict(doc, false, 0));
  // The dictionary is destroyed with the state unless it has been put into another object by then.
  state->ownsDict = true;
  return state;
}

// If `previous` sets CA and `next` sets only LW, the result is true, as the old opacity would stay
// in force. What only `next` sets does not matter.
bool leavesParameterBehind(KelObj previous, KelObj next) {
  return std::any_of(std::begin(parameters), std::end(parameters), [&](const auto& parameter) {
    return sets(previous, parameter) && !sets(next, parameter);
  });
}

KelObj PDEExtGStateMerge(KelObj previous, KelObj next, KelDoc doc) {
  const KelObj merged = KelNewDict(doc, true, 0);
  // Everything in `next` is taken over, including keys that the table does not know.
  for (const auto& [key, value] : dictEntries(next))
    KelDictPutKey(merged, key, PDEResourceValueForDoc(doc, value));
  for (const ExtGStateParameter& parameter : parameters) {
    /* No op entry is needed where resetting OP resets the fill overprint too. */
    const bool followsOP = parameter.key == atoms::op && !has(previous, atoms::op) && !has(next, atoms::OP);
    // If `previous` has only OP and `next` is empty, the OP row writes false and the op row writes
    // nothing. If `previous` has op instead, only op is written.
    if (sets(previous, parameter) && !sets(next, parameter) && !followsOP)
      KelDictPut(merged, parameter.key, parameter.initialValue());
    // The newer key wins: of TR and TR2 only TR2 stays. This comes after the reset, which may just
    // have added the newer key.
    if (has(merged, parameter.key) && has(merged, parameter.olderKey))
      KelDictRemove(merged, parameter.olderKey);
  }
  return merged;
}

}  // namespace tovk
