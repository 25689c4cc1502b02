/* Color spaces as PostScript, and the choice of the space in which a color is sent. */
#pragma once

#include "platform/graphics/color_space.h"

namespace tovk {

class PDPSPrintPortImpl;
class PSOutput;

struct OutputColorSpace {
  bool convert = false;               /* values must go to convSpace */
  graphics::ColorSpaceRef writeSpace; /* the space that is written for those values */
  graphics::ColorSpaceRef convSpace;
};

/* Not used for host-based separations. Converted colors always go to a process space. */
OutputColorSpace ChooseOutputColorSpace(PDPSPrintPortImpl& port, const graphics::ColorSpaceRef& space);

/* Returns the process space at the end of the chain of bases and alternates, or null. */
const graphics::ColorSpace* processSpaceBehind(const graphics::ColorSpace& space);
/* The device space nearest to that. */
graphics::ColorSpaceRef deviceSpaceBehind(const graphics::ColorSpace& space);
/* The base of an Indexed space; any other is its own. */
const graphics::ColorSpaceRef& withoutIndexes(const graphics::ColorSpaceRef& space);

/* False when the job wants the inks of a Separation or DeviceN space as process colors. */
bool keepsSpotInks(const PDPSPrintPortImpl& port, const graphics::ColorSpace& inks);

bool isNoneColorant(const CTAVStringAtom& name);
/* Of a DeviceN space. Such a space is written as two, and a printer that has all its real inks takes the one
 * without the others. */
bool HasNoneColorant(const graphics::ColorSpace& space);
/* Writes a test that leaves a boolean on the operand stack: whether the printer has all those inks. */
void writeKnownColorantsTest(PSOutput& out, const graphics::ColorSpace& space);

/* Leaves the space, one that ChooseOutputColorSpace returned, on the operand stack. An Indexed one has no
 * None colorant in its base. */
void WriteColorSpace(PDPSPrintPortImpl& port, const graphics::ColorSpaceRef& space);
/* The same, but always in full. */
void WriteColorSpaceBody(PDPSPrintPortImpl& port, const graphics::ColorSpaceRef& space);

/* False for a process space whose numbers are so large that a printer would stop the job. */
bool printerTakesCalibration(const graphics::ColorSpace& space);
/* For a process space with a profile. Returns false, with nothing written, when the printer cannot take it.
 */
bool writeCIEBasedSpace(PDPSPrintPortImpl& port, const graphics::ColorSpace& space);

}  // namespace tovk
