/* How the colors of a shading become those that the printer gets. */
#pragma once

#include <functional>

#include "platform/graphics/paints/shading.h"
#include "printing/port/print_port.h"

namespace tovk {

class ShadingColors {
 public:
  /* For a composite job. Without `withNones`, the components called None are left out. */
  ShadingColors(PDPSPrintPortImpl& port, const graphics::ColorSpaceRef& space, bool withNones = true);
  /* The gray of one plate. */
  ShadingColors(PDPSPrintPortImpl& port, const graphics::ColorSpaceRef& space, const PrintPlateRec& plate);

  /* The color space that is written for the shading. */
  const graphics::ColorSpaceRef& space() const { return writeSpace_; }
  /* Of the components that `map` makes. */
  const std::vector<graphics::Interval>& ranges() const { return ranges_; }
  bool areUnchanged() const { return unchanged_; }

  void map(const float* color, float* out) const;
  /* The same for the color that the functions give at a place. */
  void evaluate(const graphics::FunctionList& functions, const float* place, float* out) const;
  /* Writes each component, followed by a blank. */
  void write(PSOutput& out, const float* color) const;

 private:
  graphics::ColorSpaceRef writeSpace_;
  std::optional<graphics::Converter> converter_; /* its results are parts of the ranges */
  std::vector<int> components_;                  /* of the converted color; -1 is no ink */
  std::vector<graphics::Interval> ranges_;
  bool inverts_ = false, unchanged_ = false;
};

/* The mesh's own keys and its data. Only whole triangles, rows and patches are sent. */
void WriteMeshData(PSOutput& out, const graphics::MeshShading& mesh, const ShadingColors& colors);

}  // namespace tovk
