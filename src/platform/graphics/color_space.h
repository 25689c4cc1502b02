/* Color spaces: what the components of a color mean. Conversion between them is in convert.h. */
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
  /* Gray, RGB, CMYK and Lab are the "process" families. A process space is a device space if it has no
   * profile, and calibrated if it has one. */
  enum Family { gray, rgb, cmyk, lab, separation, deviceN, indexed };

  /* `device` makes a device space; `calibrated` makes a space from an ICC profile. `range` has one
   * interval per component, or is empty for the default. */
  static ColorSpaceRef device(Family family, uint32_t flags = 0);
  static ColorSpaceRef calibrated(ProfileRef profile, uint32_t flags = 0, std::vector<Interval> range = {});
  /* DeviceRGB with its own undercolor removal and black generation for conversion to CMYK. Either may be
   * null. */
  static ColorSpaceRef deviceRgbWithBlack(FunctionRef undercolorRemoval, FunctionRef blackGeneration);
  /* This and the following factories return null when the arguments are inconsistent. */
  static ColorSpaceRef makeIndexed(ColorSpaceRef base, std::vector<uint8_t> table, int entries,
                                   int bytesPerEntry);
  static ColorSpaceRef makeSeparation(CTAVStringAtom name, ColorSpaceRef alternate, FunctionRef tint,
                                      bool isSpot, uint32_t flags = 0);
  static ColorSpaceRef makeDeviceN(std::vector<CTAVStringAtom> names, ColorSpaceRef alternate,
                                   FunctionRef tint);

  /* A Separation space given by its color at full tint, instead of a tint transform. */
  static ColorSpaceRef makeSeparationOfColor(CTAVStringAtom name, ColorSpaceRef alternate,
                                             std::vector<float> fullInk, bool isSpot, uint32_t flags = 0);
  /* A Separation space for one component of a process space. */
  static ColorSpaceRef makeProcessInk(ColorSpaceRef process, int component);
  /* A DeviceN space with a one-component space for each colorant. Without an alternate space and a tint
   * transform, its colors are mixed from those of the colorants. */
  static ColorSpaceRef makeNChannel(std::vector<ColorSpaceRef> inks, ColorSpaceRef alternate = {},
                                    FunctionRef tint = {});

  const Family family;
  enum Flags : uint32_t { pixelsHaveAlpha = 0x1, overprintModeOne = 0x2 };
  const uint32_t flags;

  ProfileRef profile;          /* null unless the space is calibrated */
  std::vector<Interval> range; /* one interval per component; empty means 0 to 1 */

  /* The base of an Indexed space; the alternate of a Separation or DeviceN space. */
  ColorSpaceRef base;
  std::vector<uint8_t> table; /* Indexed lookup table: a byte per base component, spanning its range */
  int entries = 0;
  int bytesPerEntry = 0;

  std::vector<CTAVStringAtom> colorants; /* the colorant names of a Separation or DeviceN space */
  FunctionRef tint;                      /* the tint transform: from the colorants to the alternate space */
  bool isSpot = false;
  std::vector<float> fullInk;          /* the color at full tint; set only by makeSeparationOfColor */
  std::vector<ColorSpaceRef> channels; /* the space of each colorant of an NChannel space */

  FunctionRef undercolorRemoval, blackGeneration; /* see deviceRgbWithBlack */

  bool isProcess() const { return family <= lab; }
  bool HasAlpha() const { return flags & pixelsHaveAlpha; }
  /* Whether all colorants of the space, or of its base, are named None. */
  bool marksNothing() const;
  int NumColorComponents() const;
  int NumComponents() const { return NumColorComponents() + HasAlpha(); }
  Interval GetRange(int component) const;
  /* The bytes of an indexed space's table for an index, which is clamped and rounded down. */
  const uint8_t* entryAt(float index) const;
  /* The index of the process component with this colorant name, or -1. */
  int inkNamed(const CTAVStringAtom& name) const;
  /* The color that selecting this space sets: full tint for Separation and DeviceN, index 0 for Indexed,
   * and otherwise black, or the nearest color in the space's range. */
  std::vector<float> initialColor() const;

  ColorSpace(Family family, uint32_t flags) : family(family), flags(flags) {}
};

/* Compares by value: family, profile, colorants, table and functions. */
bool ColorSpaceEqual(const ColorSpace& a, const ColorSpace& b);

inline color::Space spaceOf(ColorSpace::Family processFamily) {
  return static_cast<color::Space>(processFamily);
}

}  // namespace tovk::graphics
