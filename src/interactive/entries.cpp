#include "interactive/entries.h"

#include "document/globals.h"
#include "document/host_text.h"
#include "objects/accessors.h"
#include "objects/document.h"
#include "support/geometry/fixed.h"
#include "tovk/pd/annotations.h"

namespace tovk {

KelObj newString(KelDoc doc, std::string_view bytes) {
  return KelNewString(doc, false, bytes.data(), checkedCast<int32_t>(bytes.size()));
}

void append(KelObj array, KelObj value) { KelArrayPut(array, KelArrayLength(array), value); }

void putName(KelObj dict, BXAtom key, BXAtom name) {
  KelDictPut(dict, key, KelNewName(KelObjGetDoc(dict), false, name));
}

void putString(KelObj dict, BXAtom key, std::string_view bytes) {
  KelDictPut(dict, key, newString(KelObjGetDoc(dict), bytes));
}

void putInteger(KelObj dict, BXAtom key, int32_t value) {
  KelDictPut(dict, key, KelNewInteger(nullptr, false, value));
}

void putBoolean(KelObj dict, BXAtom key, bool value) {
  KelDictPut(dict, key, KelNewBoolean(nullptr, false, value));
}

std::string_view clientBytes(const char* bytes, int32_t length) {
  require(length == 0 || (bytes && length > 0));
  return length == 0 ? "" : std::string_view(bytes, static_cast<size_t>(length));
}

int32_t insertionIndex(KelObj array, int32_t addAfter) {
  const int32_t length = KelArrayLength(array);
  return addAfter == kPDAfterLast || addAfter >= length ? length : addAfter + 1;
}

KelObj ensureArray(KelObj dict, BXAtom key, bool indirect) {
  KelObj array = KelDictGet(dict, key);
  if (isArray(array)) return array;
  array = KelNewArray(KelObjGetDoc(dict), indirect, 0);
  KelDictPut(dict, key, array);
  return array;
}

std::optional<PDColorValueRec> colorEntry(KelObj dict) {
  const KelObj array = entryOf(dict, atoms::C);
  PDColorValueRec color = {};
  switch (lengthOf(array)) {
    case 1: color.space = kPDDeviceGray; break;
    case 3: color.space = kPDDeviceRGB; break;
    case 4: color.space = kPDDeviceCMYK; break;
    default: return std::nullopt;
  }
  BXFixed* component = color.components;
  for (KelObj number : elementsOf(array)) {
    if (!isNumber(number)) return std::nullopt;
    *component++ = KelNumberToFixedClamped(number);
  }
  PDColorValueConvert(color, kPDDeviceRGB);
  color.components[3] = 0;
  return color;
}

void putColorEntry(KelObj dict, const PDColorValueRec& rgb) {
  const KelObj array = KelNewArray(KelObjGetDoc(dict), false, 3);
  for (int32_t i = 0; i < 3; ++i) KelArrayPut(array, i, KelNewFixed(nullptr, false, rgb.components[i]));
  KelDictPut(dict, atoms::C, array);
}

const PDColorValueRec& checkedRGB(const PDColorValueRec* color) {
  require(color);
  require(color->space == kPDDeviceRGB, err::colorNotRGB);
  return *color;
}

bool isSameColor(const PDColorValueRec& a, const PDColorValueRec& b) {
  return PDColorValueNearlyEqual(a, b, fixedOne / 256);
}

KeepModifiedFlag::KeepModifiedFlag(KelDoc doc) : doc_(doc), modified_(KelDocIsDirty(doc)) {}

KeepModifiedFlag::~KeepModifiedFlag() {
  if (!modified_) ignoreErrors([&] { KelDocSetDirty(doc_, false); });
}

void raiseUnlessHideable(BXErrorCode code) {
  if (code && (!isDamage(code) || PDGetRaiseOriginalErrors())) BXRaise(code);
}

}  // namespace tovk
