/* The exported functions of ExtGStates. */
#include <algorithm>

#include "content/elements/ext_gstate.h"
#include "content/elements/transparency.h"
#include "content/kel_copy.h"

using namespace tovk;

namespace {

// The names that PDEExtGStateSetBlendMode accepts. The getter does not consult this list, so it
// can return a name from a file that the setter would refuse.
constexpr BXAtom blendModes[] = {atoms::Normal,    atoms::Compatible, atoms::Multiply,   atoms::Screen,
                                 atoms::Overlay,   atoms::Darken,     atoms::Lighten,    atoms::ColorDodge,
                                 atoms::ColorBurn, atoms::HardLight,  atoms::SoftLight,  atoms::Difference,
                                 atoms::Exclusion, atoms::Hue,        atoms::Saturation, atoms::Color,
                                 atoms::Luminosity};

KelObj entry(PDEExtGState state, BXAtom key) { return entryOf(checked(state).kelObj(), key); }

// Returns `missing` both for an absent entry and for one that asBoolean gets no value from, so a
// malformed flag reads like one that was never set.
BXBool getFlag(PDEExtGState state, BXAtom key, bool missing) {
  return edge([&] { return asBoolean(entry(state, key)).value_or(missing); });
}

// Any nonzero `value` is stored as true.
void setFlag(PDEExtGState state, BXAtom key, BXBool value) {
  edge([&] { checked(state).put(key, KelNewBoolean(nullptr, false, value != 0)); });
}

// An absent or non-numeric opacity reads as 1, fully opaque. The number is not clamped here, so a
// value from a file can lie outside the range that setOpacity enforces.
BXFixed getOpacity(PDEExtGState state, BXAtom key) {
  return edge([&] { return BXFloatToFixed(asNumber(entry(state, key)).value_or(1)); });
}

void setOpacity(PDEExtGState state, BXAtom key, BXFixed opacity) {
  edge([&] {
    // The handle is checked on its own first, because the code below uses `state` directly.
    checked(state);
    // Both ends of the range are allowed: 0 is fully transparent and fixedOne is fully opaque.
    require(opacity >= 0 && opacity <= fixedOne);
    state->put(key, KelNewFixed(nullptr, false, opacity));
  });
}

}  // namespace

PDEExtGState PDEExtGStateCreate(const KelObj* dict) {
  return edge([&] {
    require(isDict(required(dict)));
    return PDEResourceFor<PDEExtGStateRec>(*dict).detach();
  });
}

PDEExtGState PDEExtGStateCreateNew(KelDoc doc) {
  return edge([&] {
    require(doc);
    const KelObj dict = KelNewDict(doc, true, 0);
    putName(dict, atoms::Type, atoms::ExtGState);
    return PDEExtGStateCreate(&dict);
  });
}

void PDEExtGStateGetKelObj(PDEExtGState state, KelObj* dict) {
  edge([&] { required(dict) = checked(state).kelObj(); });
}

int32_t PDEExtGStateGetOPM(PDEExtGState state) {
  return edge([&] { return asInteger(entry(state, atoms::OPM)).value_or(0); });
}

void PDEExtGStateSetOPM(PDEExtGState state, int32_t mode) {
  edge([&] { checked(state).put(atoms::OPM, KelNewInteger(nullptr, false, mode)); });
}

BXBool PDEExtGStateGetSA(PDEExtGState state) { return getFlag(state, atoms::SA, false); }
void PDEExtGStateSetSA(PDEExtGState state, BXBool adjust) { setFlag(state, atoms::SA, adjust); }

// Without an `op` entry, the stroke's `OP` value applies to fills too. With OP true and no op this
// returns true; with OP true and op false it returns false. So setting only the stroke flag can
// change what this function reports.
BXBool PDEExtGStateGetOPFill(PDEExtGState state) {
  return getFlag(state, atoms::op, PDEExtGStateGetOPStroke(state));
}
void PDEExtGStateSetOPFill(PDEExtGState state, BXBool overprint) { setFlag(state, atoms::op, overprint); }

BXBool PDEExtGStateGetOPStroke(PDEExtGState state) { return getFlag(state, atoms::OP, false); }
void PDEExtGStateSetOPStroke(PDEExtGState state, BXBool overprint) { setFlag(state, atoms::OP, overprint); }

BXFixed PDEExtGStateGetOpacityFill(PDEExtGState state) { return getOpacity(state, atoms::ca); }
void PDEExtGStateSetOpacityFill(PDEExtGState state, BXFixed opacity) {
  setOpacity(state, atoms::ca, opacity);
}

BXFixed PDEExtGStateGetOpacityStroke(PDEExtGState state) { return getOpacity(state, atoms::CA); }
void PDEExtGStateSetOpacityStroke(PDEExtGState state, BXFixed opacity) {
  setOpacity(state, atoms::CA, opacity);
}

BXBool PDEExtGStateGetAIS(PDEExtGState state) { return getFlag(state, atoms::AIS, false); }
void PDEExtGStateSetAIS(PDEExtGState state, BXBool alphaIsShape) { setFlag(state, atoms::AIS, alphaIsShape); }

// Unlike the other flags, a missing TK means true.
BXBool PDEExtGStateGetTK(PDEExtGState state) { return getFlag(state, atoms::TK, true); }
void PDEExtGStateSetTK(PDEExtGState state, BXBool knockout) { setFlag(state, atoms::TK, knockout); }

// BM may be a name or an array of names. Of an array only the first element counts, so [Multiply
// Screen] gives Multiply. Whatever is not a name gives Normal.
BXAtom PDEExtGStateGetBlendMode(PDEExtGState state) {
  return edge([&] {
    KelObj mode = entry(state, atoms::BM);
    if (isArray(mode)) mode = KelArrayGet(mode, 0);
    return isName(mode) ? KelNameValue(mode) : atoms::Normal;
  });
}

void PDEExtGStateSetBlendMode(PDEExtGState state, BXAtom mode) {
  edge([&] {
    checked(state);
    require(std::find(std::begin(blendModes), std::end(blendModes), mode) != std::end(blendModes));
    state->put(atoms::BM, nameObj(mode));
  });
}

// Any entry other than null counts, including a name. For an entry that is neither a name nor a
// dictionary this is true, yet PDEExtGStateAcquireSoftMask returns null.
BXBool PDEExtGStateHasSoftMask(PDEExtGState state) {
  return edge([&] { return !isNull(entry(state, atoms::SMask)); });
}

PDESoftMask PDEExtGStateAcquireSoftMask(PDEExtGState state) {
  return edge([&]() -> PDESoftMask {
    const KelObj obj = entry(state, atoms::SMask);
    if (!isDict(obj) && !isName(obj)) return nullptr;
    const PDESoftMask mask = PDESoftMaskCreateFromKelObj(&obj);
    // A direct mask dictionary lives inside the ExtGState's dictionary, which is destroyed with
    // `state` if `state` owns it. The mask therefore holds a reference to `state`, so that its own
    // dictionary outlives the client's last reference to the ExtGState.
    if (state->ownsDict && KelObjIsDirectTableHeld(obj)) mask->container = PDERef<PDEObjectRec>(state);
    return mask;
  });
}

void PDEExtGStateSetSoftMask(PDEExtGState state, PDESoftMask mask) {
  edge([&] {
    const KelDoc doc = checked(state).doc();
    // The mask may come from another document, so what is stored is its copy in the document of
    // the ExtGState.
    state->put(atoms::SMask, PDEResourceValueForDoc(doc, checked(mask).PDEObjectCopyKelObjToDoc(doc)));
  });
}
