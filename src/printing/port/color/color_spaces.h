/* Writes color spaces as PostScript, and chooses the space in which a color is sent. */
#pragma once

#include "platform/graphics/color_space.h"

namespace tovk {

class PDPSPrintPortImpl;
class PSOutput;

struct OutputColorSpace {
  bool convert = false; /* color values must be converted to `convSpace` */
  /* The space that the PostScript names, whether or not values are converted. */
  graphics::ColorSpaceRef writeSpace;
  graphics::ColorSpaceRef convSpace;
};

/* Decides in which space colors of `space` are sent. Conversion is always to a process space. Not used for
 * host-based separations. */
OutputColorSpace ChooseOutputColorSpace(PDPSPrintPortImpl& port, const graphics::ColorSpaceRef& space);

/* Returns `space` with a DefaultGray, DefaultRGB or DefaultCMYK of the page in place of a device space, which
 * may also be the base or alternate of `space`. Colors set by g, rg or k come with that space already. */
graphics::ColorSpaceRef withDefaultProfile(const PDPSPrintPortImpl& port,
                                           const graphics::ColorSpaceRef& space);

/* Returns the process (gray, RGB, CMYK or Lab) space at the end of the chain of base and alternate spaces,
 * or null. */
const graphics::ColorSpace* processSpaceBehind(const graphics::ColorSpace& space);
/* Returns the device space closest to `processSpaceBehind(space)`: DeviceRGB for Lab, DeviceCMYK for null. */
graphics::ColorSpaceRef deviceSpaceBehind(const graphics::ColorSpace& space);
/* Returns the base of an Indexed space, or any other space unchanged. */
const graphics::ColorSpaceRef& withoutIndexes(const graphics::ColorSpaceRef& space);

/* Returns false if the job converts the colorants of this Separation or DeviceN space to process colors. */
bool keepsSpotInks(const PDPSPrintPortImpl& port, const graphics::ColorSpace& inks);

bool isNoneColorant(const CTAVStringAtom& name);
/* Whether `space` is DeviceN with a None colorant. Such a space is written in two versions, with and
 * without the None components. A printer that has all the real colorants uses the version without. */
bool HasNoneColorant(const graphics::ColorSpace& space);
/* Writes PostScript that pushes a boolean: whether the printer has all colorants of `space` other than
 * None. */
void writeKnownColorantsTest(PSOutput& out, const graphics::ColorSpace& space);

/* Writes PostScript that pushes the color space, defining it by name on first use. `space` must come from
 * ChooseOutputColorSpace; an Indexed space must not have a None colorant in its base. */
void WriteColorSpace(PDPSPrintPortImpl& port, const graphics::ColorSpaceRef& space);
/* Like WriteColorSpace, but writes the full definition instead of a reference. */
void WriteColorSpaceBody(PDPSPrintPortImpl& port, const graphics::ColorSpaceRef& space);

/* Returns false for a process space whose calibration values are so extreme that a printer would abort the
 * job. */
bool printerTakesCalibration(const graphics::ColorSpace& space);
/* Writes a process space with a profile as a CIE-based space. Returns false, writing nothing, if the
 * printer cannot support it. */
bool writeCIEBasedSpace(PDPSPrintPortImpl& port, const graphics::ColorSpace& space);

}  // namespace tovk
