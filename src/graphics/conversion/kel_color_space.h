/* Creates and inspects PDF color space objects without loading them as a ColorSpace. All objects created
 * here are indirect. To paint with one, use Resource<ColorSpace>. */
#pragma once

#include <span>

#include "platform/color/profile.h"
#include "tovk/kel.h"

namespace tovk {

/* Returns the number of color components; for a Pattern space that of its underlying space, or 0 without
 * one. Returns -1 for an unknown family. Nothing in the library calls it. */
int32_t KelCSNumComponents(KelObj space);

/* Creates the name of a device space; `family` is DeviceGray, DeviceRGB or DeviceCMYK. */
KelObj KelCSNewName(KelDoc doc, BXAtom family);
KelObj KelCSNewCalGray(KelDoc doc, const color::CalGray& gray);
KelObj KelCSNewCalRGB(KelDoc doc, const color::CalRgb& rgb);
KelObj KelCSNewLab(KelDoc doc, const color::CalLab& lab);
/* Creates an ICCBased space, and stores `components` as N in the dictionary of the stream `profile`. */
KelObj KelCSNewICCBased(KelDoc doc, int32_t components, KelObj profile);
KelObj KelCSNewIndexed(KelDoc doc, KelObj base, int32_t hival, std::span<const uint8_t> lookup);
/* Both raise err::internal when the alternate or the tint transform is null. */
KelObj KelCSNewSeparation(KelDoc doc, BXAtom colorant, KelObj alternate, KelObj tintTransform);
KelObj KelCSNewDeviceN(KelDoc doc, std::span<const BXAtom> colorants, KelObj alternate, KelObj tintTransform);

}  // namespace tovk
