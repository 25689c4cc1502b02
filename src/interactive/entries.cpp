#include "interactive/entries.h"

#include <algorithm>

#include "document/globals.h"
#include "document/host_text.h"
#include "objects/accessors.h"
#include "objects/document.h"
#include "support/geometry/fixed.h"
#include "tovk/pd/annotations.h"

namespace tovk {

std::string_view clientBytes(const char* bytes, int32_t length) {
  require(length == 0 || (bytes && length > 0));
  return length == 0 ? "" : std::string_view(bytes, static_cast<size_t>(length));
}

int32_t insertionIndex(KelObj array, int32_t addAfter) {
  const int32_t length = KelArrayLength(array);
  return addAfter == kPDAfterLast || addAfter >= length ? length : addAfter + 1;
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
    *component++ = std::clamp(KelNumberToFixedClamped(number), 0, fixedOne);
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
  for (int i = 0; i < 3; ++i) require(color->components[i] >= 0 && color->components[i] <= fixedOne);
  return *color;
}

bool isSameColor(const PDColorValueRec& a, const PDColorValueRec& b) {
  return PDColorValueNearlyEqual(a, b, fixedOne / 256);
}

void raiseUnlessHideable(BXErrorCode code) {
  if (code && (!isDamage(code) || PDGetRaiseOriginalErrors())) BXRaise(code);
}

}  // namespace tovk
