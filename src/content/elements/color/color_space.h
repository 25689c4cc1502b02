/* Color spaces, and the two color values that are PDE objects: DeviceN colors and patterns. */
#pragma once

#include "content/resource.h"
#include "tovk/pde/colors.h"

struct PDEColorSpaceRec final : tovk::PDEResource {
  static constexpr PDEType kind = kPDEColorSpace;
  explicit PDEColorSpaceRec(KelObj space); /* `space` is a name or an array */

  void dump(const tovk::PDEDump& out) override;

  bool isDevice() const;
  /* Returns the number of color components. Raises unknownPDEColorSpace for a malformed space. */
  int32_t components() const;
  /* Returns an element of the color space array; the null object if the space is a name. */
  KelObj element(int32_t index) const;
  /* Whether colors of this space are held in a PDEDeviceNColors: true for DeviceN, and for a Pattern space
   * whose base is DeviceN. */
  bool hasDeviceNColors() const;

  const BXAtom family; /* the full name, never an inline image's abbreviation */

 private:
  mutable int32_t components_ = 0;
};

struct PDEDeviceNColorsRec final : PDEObjectRec {
  static constexpr PDEType kind = kPDEDeviceNColors;
  explicit PDEDeviceNColorsRec(tovk::Vector<BXFixed> values)
      : PDEObjectRec(kind), values(std::move(values)) {}

  void dump(const tovk::PDEDump& out) override {
    out.print(this, "DeviceNColors (%zu comps)\n", values.size());
  }

  const tovk::Vector<BXFixed> values;
};

struct PDEPatternRec final : tovk::PDEResource {
  static constexpr PDEType kind = kPDEPattern;
  explicit PDEPatternRec(KelObj pattern) : PDEResource(kind, pattern) {}

  void dump(const tovk::PDEDump& out) override { out.print(this, "Pattern\n"); }
  bool isUncolored() const;
};

namespace tovk {

using ColorSpaceRef = PDERef<PDEColorSpaceRec>;

ColorSpaceRef colorSpaceNamed(BXAtom family);
/* Raises badParameter unless the object is a name or an array. */
ColorSpaceRef colorSpaceOf(KelObj space);
/* Returns the thread's DeviceGray object, which lives as long as the thread. */
PDEColorSpace deviceGray();

/* The family of a name or array, not abbreviated; BXAtomNull for anything else. */
BXAtom familyOf(KelObj space);

/* Returns the lookup table of an Indexed space. In a damaged file it may have fewer than hival + 1 colors. */
Vector<uint8_t> colorTableOf(const PDEColorSpaceRec& space);

/* Returns the components of a color, DeviceN included; as many as its color space has. */
Vector<BXFixed> componentsOf(const PDEColorSpec& color);

}  // namespace tovk
