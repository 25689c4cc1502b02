/*
 * Turns a graphics-layer color space into the document object that describes it. The entry point
 * chooses a writer by family, and the writers for ink and indexed spaces call it again for the
 * space they are based on. A null object means that the space cannot be expressed, and
 * writeIndexed passes a null base on as its own result.
 */
#include "graphics/conversion/color_space_to_object.h"

#include "graphics/conversion/function_to_object.h"
#include "graphics/conversion/kel_color_space.h"
#include "graphics/conversion/kel_streams.h"
#include "graphics/conversion/number_arrays.h"
#include "objects/type_tests.h"
#include "support/atoms.h"

namespace tovk {
namespace {

KelObj writeProcess(KelDoc doc, const qel::ColorSpace& space) {
  constexpr BXAtom deviceNames[] = {atoms::DeviceGray, atoms::DeviceRGB, atoms::DeviceCMYK};
  // The table is indexed by family, so its order must follow the enum. Lab lies outside it and
  // cannot be written without a profile.
  if (!space.profile)
    return space.family == qel::ColorSpace::lab ? kelNullObj : KelCSNewName(doc, deviceNames[space.family]);
  const auto* parts = &space.profile->parts();
  if (const auto* gray = std::get_if<color::CalGray>(parts)) return KelCSNewCalGray(doc, *gray);
  if (const auto* rgb = std::get_if<color::CalRgb>(parts)) return KelCSNewCalRGB(doc, *rgb);
  if (const auto* lab = std::get_if<color::CalLab>(parts)) return KelCSNewLab(doc, *lab);
  // Reached when the profile has none of the three calibrated forms; its raw data is then embedded
  // as a stream.
  const KelObj profile = QELBytesToKelStream(doc, space.profile->data());
  putPairs(profile, atoms::Range, space.range);
  return KelCSNewICCBased(doc, space.NumColorComponents(), profile);
}

KelObj writeInks(KelDoc doc, const qel::ColorSpace& space) {
  if (!space.tint) return kelNullObj;
  Vector<BXAtom> names;
  // An ink without a name is written as None, which keeps the number of names equal to the number
  // of tint inputs.
  for (const CTAVStringAtom& colorant : space.colorants)
    names.push_back(colorant.text() ? atomFromText(colorant.text()) : atoms::None);
  const KelObj alternate = QELColorSpaceToKelObj(doc, space.base),
               tint = QELFunctionToKelObj(doc, space.tint);
  return space.family == qel::ColorSpace::separation ? KelCSNewSeparation(doc, names[0], alternate, tint)
                                                     : KelCSNewDeviceN(doc, names, alternate, tint);
}

/* Writes an Indexed space. The entries of `space.table` may be padded; the padding is left out. */
KelObj writeIndexed(KelDoc doc, const qel::ColorSpace& space) {
  const KelObj base = QELColorSpaceToKelObj(doc, space.base);
  if (isNull(base)) return kelNullObj;
  Vector<uint8_t> lookup;
  for (int i = 0; i < space.entries; ++i) {
    // With an RGB base and 4 bytes per entry, entry 2 starts at byte 8, and 3 bytes are copied
    // from there.
    const uint8_t* entry = &space.table[static_cast<size_t>(i) * space.bytesPerEntry];
    lookup.insert(lookup.end(), entry, entry + space.base->NumColorComponents());
  }
  // The format stores the highest index, not the count: 256 entries are written as 255.
  return KelCSNewIndexed(doc, base, space.entries - 1, lookup);
}

}  // namespace

KelObj QELColorSpaceToKelObj(KelDoc doc, const CQELColorSpace& space) {
  if (!space) return kelNullObj;
  if (space->isProcess()) return writeProcess(doc, *space);
  return space->family == qel::ColorSpace::indexed ? writeIndexed(doc, *space) : writeInks(doc, *space);
}

}  // namespace tovk
