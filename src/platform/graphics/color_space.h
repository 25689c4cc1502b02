/* Color spaces: what the numbers of a color mean. Converting between them is convert.h's work. */
#pragma once

#include "platform/color/profile.h"
#include "platform/graphics/function.h"
#include "platform/tav/string_atom.h"

namespace tovk::graphics {

using color::ProfileRef;

class ColorSpace;
using ColorSpaceRef = TAVRef<ColorSpace>;

class ColorSpace : public TAVObject {
 public:
  /* The first four are process families: device spaces without a profile, calibrated ones with a profile. */
  enum Family { gray, rgb, cmyk, lab, separation, deviceN, indexed };

  /* A device space, or with a profile one that is calibrated. Lab takes the range of a and b. */
  static ColorSpaceRef device(Family family, uint32_t flags = 0);
  static ColorSpaceRef calibrated(ProfileRef profile, uint32_t flags = 0, std::vector<Interval> range = {});
  /* RGB that brings functions of its own for the way to four inks; either may be empty. */
  static ColorSpaceRef deviceRgbWithBlack(FunctionRef undercolorRemoval, FunctionRef blackGeneration);
  /* Empty when the parts do not fit each other, as are the others. */
  static ColorSpaceRef makeIndexed(ColorSpaceRef base, std::vector<uint8_t> table, int entries,
                                   int bytesPerEntry);
  static ColorSpaceRef makeSeparation(CTAVStringAtom name, ColorSpaceRef alternate, FunctionRef tint,
                                      bool isSpot, uint32_t flags = 0);
  static ColorSpaceRef makeDeviceN(std::vector<CTAVStringAtom> names, ColorSpaceRef alternate,
                                   FunctionRef tint);

  /* The same by the color of the full ink, in place of a function. */
  static ColorSpaceRef makeSeparationOfColor(CTAVStringAtom name, ColorSpaceRef alternate,
                                             std::vector<float> fullInk, bool isSpot, uint32_t flags = 0);
  /* One ink of a process space by itself. */
  static ColorSpaceRef makeProcessInk(ColorSpaceRef process, int component);
  /* A DeviceN space whose inks each have a space of their own, of one component. Without an alternate and a
   * tint function, its colors are mixed from those of the inks. */
  static ColorSpaceRef makeNChannel(std::vector<ColorSpaceRef> inks, ColorSpaceRef alternate = {},
                                    FunctionRef tint = {});

  const Family family;
  const uint32_t flags; /* bit 0: pixels carry an opacity; bit 1: overprint mode 1 */

  ProfileRef profile;          /* of a calibrated space */
  std::vector<Interval> range; /* of the components; empty for 0 to 1 */

  ColorSpaceRef base;         /* of an indexed space; the alternate of a Separation or DeviceN space */
  std::vector<uint8_t> table; /* of an indexed space: the base's components, a byte each, over their range */
  int entries = 0;
  int bytesPerEntry = 0;

  std::vector<CTAVStringAtom> colorants; /* of Separation and DeviceN */
  FunctionRef tint;                      /* from them to the alternate */
  bool isSpot = false;
  std::vector<float> fullInk;          /* the color that the tint function was made from, if it was */
  std::vector<ColorSpaceRef> channels; /* the inks' own spaces, of an NChannel space */

  FunctionRef undercolorRemoval, blackGeneration; /* of an RGB space that brings its own */

  bool isProcess() const { return family <= lab; }
  bool hasAlpha() const { return flags & 1; }
  bool overprintMode() const { return flags & 2; }
  /* Whether all its colorants, or those of its base, are called None. */
  bool marksNothing() const;
  int colorComponents() const;
  int components() const { return colorComponents() + hasAlpha(); }
  Interval rangeOf(int component) const;
  /* The bytes of an indexed space's table for an index, which is clamped and rounded down. */
  const uint8_t* entryAt(float index) const;
  /* The component of a process space that is the ink of this name, or -1. */
  int inkNamed(const CTAVStringAtom& name) const;
  /* The color that a page starts with, black where there is one. */
  std::vector<float> initialColor() const;
  bool equals(const ColorSpace& other) const;

  ColorSpace(Family family, uint32_t flags) : family(family), flags(flags) {}
};

inline color::Space spaceOf(ColorSpace::Family processFamily) {
  return static_cast<color::Space>(processFamily);
}

}  // namespace tovk::graphics
