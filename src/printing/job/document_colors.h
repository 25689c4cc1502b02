/* The inks that a job needs, for its comments: a print manager prepares separations from them. */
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
  /* Notes a process ink, or all four for All. Other names change nothing. */
  void MarkProcessPlate(BXAtom colorant);
  /* Notes the process inks of a color; without `values`, all that the space can paint. */
  void MarkPlatesUsedByColorSpace(const graphics::ColorSpace& space, std::span<const float> values = {});

  /* The colorants of a color space of the document. */
  void PSCollectSpaceColors(KelObj space);
  /* Those that the OPI dictionary of an image or form names. */
  void PSCollectOPIColors(KelObj opi);

  /* Only spot inks that `plates` prints are listed, when there is such a list. */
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
  /* The color of ink number `index` of the space, at its full tint. */
  void PSAddCustomColor(BXAtom name, const graphics::ColorSpace& space, size_t index);
  void add(const CustomColor& color);
  static void PSEmitCustomColor(PSOutput& out, const CustomColor& color);
  static void PSEmitColorName(PSOutput& out, const CustomColor& color);

  std::array<bool, 4> process_ = {};
  Vector<CustomColor> custom_;
  HashSet<BXAtom> names_;
};

}  // namespace tovk
