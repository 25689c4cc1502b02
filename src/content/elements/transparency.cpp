/*
 * Implements the C functions that create, read and change soft masks and transparency group
 * dictionaries. A wrapper keeps no second copy of its settings: getters and setters work on the
 * entries of the KelObj it holds. A mask is either a dictionary or a name that means no mask, and
 * the setters leave the second kind unchanged. PDESoftMaskCreate makes a typed dictionary and then
 * attaches the form through PDESoftMaskSetXGroup, while PDEFormSetXGroup stores a finished group
 * in the XObject of a form.
 */
#include "content/elements/transparency.h"

#include "content/elements/color/color_space.h"
#include "content/elements/form.h"
#include "content/kel_copy.h"
#include "content/state.h"

using namespace tovk;

namespace {

// Passes the mask through `checked` first, so callers that have asked isNone may then use `mask->`
// directly.
bool isNone(PDESoftMask mask) { return isName(checked(mask).kelObj()); }

/* Stores the KelObj of `value` under `key` in the dictionary of `resource`, copying it if necessary. */
void putObject(PDEResource& resource, BXAtom key, PDEObjectRec& value) {
  resource.put(key, PDEResourceValueForDoc(resource.doc(), value.PDEObjectCopyKelObjToDoc(resource.doc())));
}

KelObj newTypedDict(KelDoc doc, BXAtom type, BXAtom subtype) {
  require(doc);
  const KelObj dict = KelNewDict(doc, true, 0);
  putName(dict, atoms::Type, type);
  putName(dict, atoms::S, subtype);
  return dict;
}

// A missing entry, or one that is not a boolean, reads as false.
BXBool getFlag(PDEXGroup group, BXAtom key) {
  return edge([&] { return asBoolean(entryOf(checked(group).kelObj(), key)).value_or(false); });
}

void setFlag(PDEXGroup group, BXAtom key, BXBool value) {
  // Any nonzero value is stored as true. False is written out too, rather than removing the key.
  edge([&] { checked(group).put(key, KelNewBoolean(nullptr, false, value != 0)); });
}

}  // namespace

/* ---- Soft masks ---- */

PDESoftMask PDESoftMaskCreateFromName(BXAtom) {
  // The argument is ignored: any name gives the one None mask, which is made on first use and kept
  // in contentState.
  return edge([&] {
    PDERef<PDEObjectRec>& none = contentState().noSoftMask;
    if (!none) none = PDERef<PDEObjectRec>(new PDESoftMaskRec(nameObj(atoms::None)));
    // This second reference is the caller's. Detaching it leaves the one in contentState in place
    // for later calls.
    return PDERef<PDESoftMaskRec>(static_cast<PDESoftMask>(none.get())).detach();
  });
}

PDESoftMask PDESoftMaskCreateFromKelObj(const KelObj* mask) {
  return edge([&] {
    // Any name is taken as None, whatever it says. Everything else must be a dictionary.
    if (isName(required(mask))) return PDESoftMaskCreateFromName(atoms::None);
    require(isDict(*mask));
    return PDEResourceFor<PDESoftMaskRec>(*mask).detach();
  });
}

PDESoftMask PDESoftMaskCreate(KelDoc doc, int32_t type, PDEForm group) {
  return edge([&] {
    require(type == kPDESoftMaskLuminosity || type == kPDESoftMaskAlpha);
    // Checked before the dictionary is made, so that a bad form leaves no unused dictionary in the
    // document.
    checked(group);
    const BXAtom subtype = type == kPDESoftMaskAlpha ? atoms::Alpha : atoms::Luminosity;
    auto mask = PDEResourceFor<PDESoftMaskRec>(newTypedDict(doc, atoms::Mask, subtype));
    PDESoftMaskSetXGroup(mask.get(), group);
    return mask.detach();
  });
}

void PDESoftMaskGetKelObj(PDESoftMask mask, KelObj* obj) {
  edge([&] { required(obj) = checked(mask).kelObj(); });
}

BXAtom PDESoftMaskGetName(PDESoftMask mask) {
  return edge([&] { return isNone(mask) ? atoms::None : BXAtomNull; });
}

PDEForm PDESoftMaskAcquireForm(PDESoftMask mask, const BXFixedMatrix* matrix) {
  return edge([&]() -> PDEForm {
    if (isNone(mask)) return nullptr;
    const KelObj group = entryOf(mask->kelObj(), atoms::G);
    return PDEFormCreateFromKelObj(&group, nullptr, matrix);
  });
}

void PDESoftMaskSetXGroup(PDESoftMask mask, PDEForm group) {
  edge([&] {
    // `group` is checked only if the mask is a dictionary, since a None mask has nowhere to store
    // it.
    if (!isNone(mask)) putObject(*mask, atoms::G, checked(group));
  });
}

int32_t PDESoftMaskGetBackdropColor(PDESoftMask mask, BXFixed* values, int32_t count) {
  return edge([&] { return PDEKelArrayToFixeds(entryOf(checked(mask).kelObj(), atoms::BC), values, count); });
}

void PDESoftMaskSetBackdropColor(PDESoftMask mask, const BXFixed* values, int32_t count) {
  edge([&] {
    // The count is tested before the cast below, where -1 would become a huge size. These calls
    // change nothing, so they cannot remove an existing BC entry.
    if (isNone(mask) || !values || count < 1) return;
    mask->put(atoms::BC, PDEKelFixedsToArray(mask->doc(), true, {values, static_cast<size_t>(count)}));
  });
}

KelObj PDESoftMaskGetTransferFunction(PDESoftMask mask) {
  return edge([&] { return entryOf(checked(mask).kelObj(), atoms::TR); });
}

void PDESoftMaskSetTransferFunction(PDESoftMask mask, KelObj function) {
  edge([&] {
    if (!isNone(mask)) mask->put(atoms::TR, PDEResourceValueForDoc(mask->doc(), function));
  });
}

/* ---- Group dictionaries ---- */

PDEXGroup PDEXGroupCreateFromKelObj(const KelObj* dict) {
  return edge([&] {
    require(isDict(required(dict)));
    return PDEResourceFor<PDEXGroupRec>(*dict).detach();
  });
}

PDEXGroup PDEXGroupCreate(KelDoc doc, int32_t type) {
  return edge([&] {
    require(type == kPDEXGroupTransparency);
    return PDEResourceFor<PDEXGroupRec>(newTypedDict(doc, atoms::Group, atoms::Transparency)).detach();
  });
}

void PDEXGroupGetKelObj(PDEXGroup group, KelObj* dict) {
  edge([&] { required(dict) = checked(group).kelObj(); });
}

BXBool PDEXGroupGetKnockout(PDEXGroup group) { return getFlag(group, atoms::K); }
void PDEXGroupSetKnockout(PDEXGroup group, BXBool knockout) { setFlag(group, atoms::K, knockout); }

BXBool PDEXGroupGetIsolated(PDEXGroup group) { return getFlag(group, atoms::I); }
void PDEXGroupSetIsolated(PDEXGroup group, BXBool isolated) { setFlag(group, atoms::I, isolated); }

PDEColorSpace PDEXGroupAcquireColorSpace(PDEXGroup group) {
  return edge([&] {
    const KelObj space = entryOf(checked(group).kelObj(), atoms::CS);
    // A group without CS gives null, not an error.
    return isNull(space) ? nullptr : colorSpaceOf(space).detach();
  });
}

void PDEXGroupSetColorSpace(PDEXGroup group, PDEColorSpace space) {
  edge([&] { putObject(checked(group), atoms::CS, checked(space)); });
}

void PDEFormSetXGroup(PDEForm form, PDEXGroup group) {
  edge([&] {
    // The entry goes into the XObject's own dictionary, so it applies to all elements that share
    // this XObject.
    putObject(*checked(form).xObject, atoms::Group, checked(group));
    // Dropped only after the group is stored, so that a failed check leaves the form's content as
    // it was.
    form->content = nullptr;
  });
}
