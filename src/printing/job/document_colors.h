/* Collects the process and spot colors that a job uses, for the DSC color comments from which a print
 * manager prepares separations. */
#pragma once

#include <array>

#include "platform/graphics/color_space.h"
#include "printing/port/output.h"
#include "tovk/pd/printing.h"

namespace tovk {

/* 0 to 3 for Cyan, Magenta, Yellow and Black, else -1. */
int processIndexOf(BXAtom colorant);
inline bool IsProcessColorantName(BXAtom colorant) { return processIndexOf(colorant) >= 0; }
BXAtom colorantAtom(const CTAVStringAtom& name);

class DocumentColors {
 public:
  /* Marks a process colorant as used, or all four for All. Other names are ignored. */
  void MarkProcessPlate(BXAtom colorant);
  /* Marks the process colorants that a color uses; without `values`, all that the space can use. */
  void MarkPlatesUsedByColorSpace(const graphics::ColorSpace& space, std::span<const float> values = {});

  /* Records the colorants of a Separation or DeviceN color space. Other spaces are ignored. */
  void PSCollectSpaceColors(KelObj space);
  /* Records the colorants named in the OPI dictionary of an image or form. */
  void PSCollectOPIColors(KelObj opi);

  /* Writes the DSC custom color comments. With a plate list, only spot colors that it prints are listed. */
  void writeCustomColors(PSOutput& out, const PrintPlateListRec* plates) const;
  void writeProcessColors(PSOutput& out) const;

 private:
  struct CustomColor {
    BXAtom name;
    int components; /* 3 for RGB, 4 for CMYK, 0 when only the name is known */
    std::array<float, 4> values;
  };

  bool PSColorIsKnown(BXAtom name) const;
  void PSAddCustomColorCMYK(BXAtom name, const float* cmyk);
  /* Records `name` with the alternate color of colorant `index` of `space` at full tint. */
  void PSAddCustomColor(BXAtom name, const graphics::ColorSpace& space, size_t index);
  void add(const CustomColor& color);
  static void PSEmitCustomColor(PSOutput& out, const CustomColor& color);
  static void PSEmitColorName(PSOutput& out, const CustomColor& color);

  std::array<bool, 4> process_ = {};
  Vector<CustomColor> custom_;
  HashSet<BXAtom> names_;
};

}  // namespace tovk
