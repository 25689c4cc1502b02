/* Converts a shading's colors to the color space written for the printer. */
#pragma once

#include <functional>

#include "platform/graphics/paints/shading.h"
#include "printing/port/print_port.h"

namespace tovk {

class ShadingColors {
 public:
  /* For a job that is not separated on the host. If `withNones` is false, the components of None colorants
   * are dropped. */
  ShadingColors(PDPSPrintPortImpl& port, const graphics::ColorSpaceRef& space, bool withNones = true);
  /* For one plate of a host-based separation; colors become gray values. */
  ShadingColors(PDPSPrintPortImpl& port, const graphics::ColorSpaceRef& space, const PrintPlateRec& plate);

  /* The color space that is written for the shading. */
  const graphics::ColorSpaceRef& space() const { return writeSpace_; }
  /* The range of each component that `map` produces. */
  const std::vector<graphics::Interval>& ranges() const { return ranges_; }
  bool areUnchanged() const { return unchanged_; }

  /* Converts `color`, which is in the shading's own space, into the components that are written. */
  void map(const float* color, float* out) const;
  /* Evaluates `functions` for the input values `place`, and converts the resulting color into `out` by
   * `map`. */
  void SampleShadingFunction(const graphics::FunctionList& functions, const float* place, float* out) const;
  /* Converts `color` and writes each component, followed by a space. */
  void write(PSOutput& out, const float* color) const;

 private:
  graphics::ColorSpaceRef writeSpace_;
  /* Empty if no conversion is needed. In the converter's results, 0 to 1 spans the range of each
   * component. */
  std::optional<graphics::Converter> converter_;
  /* For each written component, its index in the converted color; -1 means no ink. */
  std::vector<int> components_;
  std::vector<graphics::Interval> ranges_;
  bool inverts_ = false, unchanged_ = false;
};

/* Writes the mesh-specific dictionary entries and the data. Incomplete triangles, rows and patches are
 * dropped. */
void WriteMeshData(PSOutput& out, const graphics::MeshShading& mesh, const ShadingColors& colors);

}  // namespace tovk
