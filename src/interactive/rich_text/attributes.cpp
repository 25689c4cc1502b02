/* Reads the attributes of rich text runs, which clients may give in several types, and converts colors to
 * and from cabinets. */
#include <cmath>

#include "document/host_text.h"
#include "interactive/rich_text/runs.h"
#include "support/atoms.h"
#include "support/geometry/fixed.h"
#include "support/text/unicode.h"

namespace tovk {
namespace {

struct ColorSpaceNames {
  int16_t space;
  std::string_view shortName, longName;
  int componentCount;
};
// Either spelling is accepted when a color is read, but only the short one is written.
constexpr ColorSpaceNames colorSpaces[] = {{kPDDeviceGray, "G", "DeviceGray", 1},
                                           {kPDDeviceRGB, "RGB", "DeviceRGB", 3},
                                           {kPDDeviceCMYK, "CMYK", "DeviceCMYK", 4}};

const ColorSpaceNames* findColorSpace(std::string_view name) {
  for (const ColorSpaceNames& names : colorSpaces) {
    if (name == names.shortName || name == names.longName) return &names;
  }
  return nullptr;
}

/* Reads the entry `key` of a color cabinet into `component`. Returns false when it is not a number. */
bool ColorCabAddComponent(BXCab cabinet, const String& key, BXFixed& component) {
  // The marker lies outside the 0 to 1 range of color components. A stored -1 is therefore refused
  // just like a missing entry.
  constexpr double noNumber = -1;
  const double value = BXCabGetDouble(cabinet, key.c_str(), noNumber);
  if (value == noNumber) return false;
  component = BXFloatToFixed(value);
  return true;
}

}  // namespace

int32_t RichTextCabGetInt(BXCab cabinet, const char* key, int32_t missing) {
  const double value = BXCabGetDouble(cabinet, key, missing);
  // NaN has to be caught before the conversion, because it has no integer value. Fractions are cut
  // toward zero, so 2.9 gives 2 and -2.9 gives -2.
  return std::isnan(value) ? missing : saturate<int32_t>(std::trunc(value));
}

BXAtom RichTextCabGetAtom(BXCab cabinet, const char* key, BXAtom missing) {
  // Texts and strings are turned into atoms here, so that callers can compare names as atoms
  // whatever type the client stored.
  if (const BXText text = BXCabGetText(cabinet, key))
    return atomFromText(writeUnicode(textUnits(text), kBXTextUTF8));
  if (const char* string = BXCabGetString(cabinet, key)) return atomFromText(string);
  return BXCabGetAtom(cabinet, key, missing);
}

CabHolder ColorCabFromColorValue(const PDColorValueRec& color) {
  CabHolder cabinet(BXCabNew());
  for (const ColorSpaceNames& names : colorSpaces) {
    // A space that is not in the table leaves the cabinet empty, which ColorValueFromColorCab
    // reads back as no color.
    if (names.space != color.space) continue;
    BXCabPutAtom(cabinet.get(), "0", atomFromText(names.shortName));
    // Key "0" holds the name, so the components are shifted by one: RGB fills "1" to "3".
    for (int i = 0; i < names.componentCount; ++i)
      BXCabPutDouble(cabinet.get(), indexKey(i + 1).c_str(), BXFixedToDouble(color.components[i]));
  }
  return cabinet;
}

CabHolder ColorCabFromPackedColor(uint32_t packed, int16_t space) {
  PDColorValueRec color = {};
  PDColorValueUnpack(packed, color, space);
  return ColorCabFromColorValue(color);
}

std::optional<PDColorValueRec> ColorValueFromColorCab(BXCab cabinet) {
  const Vector<String> keys = cabinet ? keysOf(cabinet) : Vector<String>();
  if (keys.empty()) return std::nullopt;
  const ColorSpaceNames* names =
      findColorSpace(atomText(RichTextCabGetAtom(cabinet, keys[0].c_str(), BXAtomNull)));
  if (!names) return std::nullopt;
  PDColorValueRec color = {names->space, {}};
  // Components are matched by their position in the enumeration, not by the number in the key.
  // Missing ones stay zero, so RGB with two numbers has no blue, and entries beyond the array are
  // ignored.
  for (size_t i = 1; i < keys.size() && i <= std::size(color.components); ++i) {
    if (!ColorCabAddComponent(cabinet, keys[i], color.components[i - 1])) return std::nullopt;
  }
  return color;
}

std::optional<uint32_t> PackedColorFromColorCab(BXCab cabinet, int16_t space) {
  auto color = ColorValueFromColorCab(cabinet);
  if (!color) return std::nullopt;
  // The conversion must come before packing, so that a gray or CMYK cabinet also yields a value in
  // the space the caller asked for.
  PDColorValueConvert(*color, space);
  return static_cast<uint32_t>(PDColorValuePack(*color));
}

}  // namespace tovk
