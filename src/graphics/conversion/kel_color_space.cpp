/*
 * Builds PDF color spaces, mostly as arrays that begin with the family name and continue with that
 * family's parameters. The creators prepare the parameters, such as a dictionary for the
 * calibrated spaces, and newArray places them behind the name. KelCSNumComponents goes the other
 * way and works out the component count from an existing object.
 */
#include "graphics/conversion/kel_color_space.h"

#include "graphics/conversion/kel_streams.h"
#include "graphics/conversion/number_arrays.h"
#include "objects/entries.h"
#include "objects/images/color_components.h"
#include "objects/type_tests.h"
#include "support/atoms.h"

namespace tovk {
namespace {

KelObj newArray(KelDoc doc, BXAtom family, std::initializer_list<KelObj> parameters) {
  // The extra element is the family name: a Separation space has three parameters and so four
  // elements.
  const KelObj array = KelNewArray(doc, true, static_cast<int32_t>(parameters.size()) + 1);
  int32_t index = 0;
  KelArrayPutName(doc, array, index++, family);
  for (KelObj parameter : parameters) KelArrayPut(array, index++, parameter);
  return array;
}

KelObj newCalibrationDict(KelDoc doc, std::span<const float, 3> white, std::span<const float, 3> black) {
  // Sized for both points and the two entries that CalRGB adds, Gamma and Matrix.
  const KelObj dict = KelNewDict(doc, true, 4);
  putNumbers(dict, atoms::WhitePoint, white);
  putNumbers(dict, atoms::BlackPoint, black);
  return dict;
}

}  // namespace

int32_t KelCSNumComponents(KelObj space) {
  // Element 1 is the first parameter. A space that is a bare name has none and gives the null
  // object.
  const auto parameter = [](KelObj array) { return isArray(array) ? KelArrayGet(array, 1) : kelNullObj; };
  if (colorSpaceFamily(space) == atoms::Pattern) {
    // From here on `space` is the underlying space, whose components are the ones to count.
    space = parameter(space);
    if (isNull(space)) return 0;
  }
  const BXAtom family = colorSpaceFamily(space);
  switch (family) {
    case atoms::ICCBased: return KelDictGetInt(parameter(space), atoms::N);
    // Counts the colorant names: an array of two names gives 2.
    case atoms::DeviceN: return isNull(parameter(space)) ? -1 : KelArrayLength(parameter(space));
    // Reached only when the underlying space is itself a Pattern, which PDF does not allow.
    case atoms::Pattern: return -1;
    default: break;
  }
  const int32_t components = componentsOfFamily(family);
  // A 0 from componentsOfFamily becomes -1, because 0 is the answer for a Pattern without an
  // underlying space.
  return components ? components : -1;
}

KelObj KelCSNewName(KelDoc doc, BXAtom family) { return KelNewName(doc, true, family); }

KelObj KelCSNewCalGray(KelDoc doc, const color::CalGray& gray) {
  const KelObj dict = newCalibrationDict(doc, gray.white, gray.black);
  KelDictPutFloat(doc, dict, atoms::Gamma, gray.gamma);
  return newArray(doc, atoms::CalGray, {dict});
}

KelObj KelCSNewCalRGB(KelDoc doc, const color::CalRgb& rgb) {
  const KelObj dict = newCalibrationDict(doc, rgb.white, rgb.black);
  putNumbers(dict, atoms::Gamma, rgb.gamma);
  putNumbers(dict, atoms::Matrix, rgb.matrix);
  return newArray(doc, atoms::CalRGB, {dict});
}

KelObj KelCSNewLab(KelDoc doc, const color::CalLab& lab) {
  const KelObj dict = newCalibrationDict(doc, lab.white, lab.black);
  putNumbers(dict, atoms::Range, lab.range);
  return newArray(doc, atoms::Lab, {dict});
}

KelObj KelCSNewICCBased(KelDoc doc, int32_t components, KelObj profile) {
  putInteger(profile, atoms::N, components);
  return newArray(doc, atoms::ICCBased, {profile});
}

// `hival` is the highest index, not the number of colors. The table needs (hival + 1) times the
// base components in bytes: 16 RGB colors mean a `hival` of 15 and 48 bytes.
KelObj KelCSNewIndexed(KelDoc doc, KelObj base, int32_t hival, std::span<const uint8_t> lookup) {
  return newArray(doc, atoms::Indexed,
                  {base, KelNewInteger(doc, false, hival), QELBytesToKelStream(doc, lookup)});
}

KelObj KelCSNewSeparation(KelDoc doc, BXAtom colorant, KelObj alternate, KelObj tintTransform) {
  // A device without the colorant shows it by way of the alternate space and the tint transform,
  // so the array is useless without either.
  require(!isNull(alternate) && !isNull(tintTransform), err::internal);
  return newArray(doc, atoms::Separation, {KelNewName(doc, false, colorant), alternate, tintTransform});
}

KelObj KelCSNewDeviceN(KelDoc doc, std::span<const BXAtom> colorants, KelObj alternate,
                       KelObj tintTransform) {
  // The tint transform takes one input per colorant and gives one output per component of the
  // alternate: two colorants over DeviceCMYK need 2 inputs and 4 outputs.
  require(!isNull(alternate) && !isNull(tintTransform), err::internal);
  const int32_t count = static_cast<int32_t>(colorants.size());
  const KelObj names = KelNewArray(doc, false, count);
  KelArrayPutNames(doc, names, colorants.data(), count);
  return newArray(doc, atoms::DeviceN, {names, alternate, tintTransform});
}

}  // namespace tovk
