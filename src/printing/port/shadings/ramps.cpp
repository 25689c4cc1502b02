/* Emulates axial and radial shadings: the procsets paint them from a color ramp. */
#include <algorithm>

#include "printing/port/color/color_spaces.h"
#include "printing/port/data_writers.h"
#include "printing/port/functions/functions.h"
#include "printing/port/shadings/emulation.h"
#include "printing/port/shadings/shading_colors.h"

namespace tovk {
namespace {

using graphics::Interval;
using graphics::Matrix;
using graphics::Paint;
using graphics::Point;
using graphics::Rect;
using graphics::Shading;

constexpr size_t rampSize = 256;

/* Writes the color ramp: `rampSize` evenly spaced samples of `domain`, including both ends. */
void WriteShadingRampDict(PSOutput& out, const Shading& shading, Interval domain,
                          const ShadingColors& colors) {
  const std::vector<Interval>& ranges = colors.ranges();
  Vector<std::array<uint8_t, rampSize>> samples(ranges.size());
  for (size_t k = 0; k < rampSize; ++k) {
    const float t = domain.low + (domain.high - domain.low) * static_cast<float>(k) / (rampSize - 1);
    float color[graphics::mostComponents];
    colors.SampleShadingFunction(shading.parts.functions, &t, color);
    for (size_t c = 0; c < ranges.size(); ++c)
      samples[c][k] = static_cast<uint8_t>(sampleOf(color[c], ranges[c], 255));
  }
  out.print("<< /NumSamples %d /NumComp %d /Scaling [", rampSize, ranges.size());
  for (const Interval& range : ranges) out.print("[%F %F] ", (range.high - range.low) / 255, range.low);
  out.print("]\n/Samples [\n");
  for (const auto& bytes : samples) {
    const bool isConstant = std::equal(bytes.begin() + 1, bytes.end(), bytes.begin());
    if (isConstant) {
      out.print("%d", bytes[0]);
    } else {
      PSWriteString(out, bytes);
    }
    out.print("\n");
  }
  out.print("] >>\n");
}

/* Returns a matrix that maps (0, 0) and (1, 0) to the ends of the axis. */
Matrix matrixOf(const graphics::AxialShading::Axis& axis) {
  const Point along = axis.end - axis.start;
  return {along.x, along.y, -along.y, along.x, axis.start.x, axis.start.y};
}

/* Trims the axis to the part whose colors appear in `area`, so that no ramp samples are spent on invisible
 * colors. Both are in the shading's coordinate space. */
graphics::AxialShading::Axis visiblePart(graphics::AxialShading::Axis axis, const Rect& area) {
  const std::optional<Matrix> toAxis = matrixOf(axis).inverse();
  const Rect box = toAxis ? toAxis->map(area) : Rect{};
  const double from = std::max(box.x0, 0.0), to = std::min(box.x1, 1.0);
  constexpr double shortest = 1e-6;
  if (!(to - from > shortest)) return axis;
  const Point along = axis.end - axis.start;
  const double span = axis.domain.high - axis.domain.low;
  axis.end = axis.start + along * to;
  axis.start = axis.start + along * from;
  axis.domain = {static_cast<float>(axis.domain.low + span * from),
                 static_cast<float>(axis.domain.low + span * to)};
  return axis;
}

void WriteAxialShadingLevel2(PSOutput& out, const graphics::AxialShading& shading, const Rect& area,
                             const ShadingColors& colors) {
  const auto axis = visiblePart(shading.axis, area);
  const Matrix fromAxis = matrixOf(axis);
  if (!fromAxis.inverse()) return;
  const Rect box = fromAxis.inverse()->map(area);
  PSWriteMatrix(out, fromAxis);
  out.print("concat\n");
  WriteShadingRampDict(out, shading, axis.domain, colors);
  out.print("%F %F %F %F GenStrips\n", axis.extendStart ? box.x0 : std::max(box.x0, 0.0), box.y0,
            axis.extendEnd ? box.x1 : std::min(box.x1, 1.0), box.y1);
}

/* Returns how far to extend a radial shading past the end circle given by `center` and `radius`: until the
 * circles shrink to a point or no longer cross `area`. The result counts steps, where one step leads from
 * one of the shading's two circles to the other. Per step, the radius changes by `growth` and the center
 * moves by `distance`. */
double extension(Point center, double radius, double growth, double distance, const Rect& area) {
  /* A lower limit for `speed`, as a fraction of `distance`. Keeps the result finite for circles that are
   * tangent to each other, which never leave `area`. */
  constexpr double leastSpeed = 0.01;
  const double reach =
      radius + std::hypot(std::max(std::fabs(area.x0 - center.x), std::fabs(area.x1 - center.x)),
                          std::max(std::fabs(area.y0 - center.y), std::fabs(area.y1 - center.y)));
  const double speed = std::max(std::fabs(distance - growth), leastSpeed * distance);
  if (!(speed > 0)) return 0;
  return growth < 0
             ? std::min(radius / -growth, distance > -growth ? reach / (distance + growth) : radius / -growth)
             : reach / speed;
}

void WriteRadialShadingLevel2(PSOutput& out, const graphics::RadialShading& shading, const Rect& area,
                              const ShadingColors& colors) {
  const auto& c = shading.circles;
  const double distance = length(c.end - c.start), growth = c.endRadius - c.startRadius;
  const double before = c.extendStart ? extension(c.start, c.startRadius, -growth, distance, area) : 0;
  const double beyond = c.extendEnd ? extension(c.end, c.endRadius, growth, distance, area) : 0;
  WriteShadingRampDict(out, shading, c.domain, colors);
  out.print("%F %F %F %F %F %F %F %F RadialShade\n", c.start.x, c.start.y, c.startRadius, c.end.x, c.end.y,
            c.endRadius, -before, 1 + beyond);
}

/* Sets the color space, paints the Background if there is one, and calls the procset procedure that paints
 * the shading. */
void WriteShadingProcCall(PDPSPrintPortImpl& port, const Shading& shading, ShadingUse use, const Rect& area,
                          const ShadingColors& colors) {
  PSOutput& out = port.out;
  WriteColorSpace(port, colors.space());
  out.print("cs\n");
  if (use == ShadingUse::pattern && !shading.parts.background.empty()) {
    colors.write(out, shading.parts.background.data());
    out.print("sc %F %F %F %F re f\n", area.x0, area.y0, area.width(), area.height());
  }
  if (shading.type == Paint::axialShading)
    WriteAxialShadingLevel2(out, static_cast<const graphics::AxialShading&>(shading), area, colors);
  else
    WriteRadialShadingLevel2(out, static_cast<const graphics::RadialShading&>(shading), area, colors);
}

}  // namespace

void paintFromRamp(PDPSPrintPortImpl& port, const Shading& shading, ShadingUse use, const Rect& area) {
  PrintJob& job = port.job;
  if (!job.plates.onHost()) {
    /* At LanguageLevel 3 only an axial shading of zero length gets here, and only its Background would
     * show. Skip such a shading if its color space has None colorants: the number of tints to write would
     * depend on which inks the printer has. */
    if (job.out.level() >= 3 && HasNoneColorant(*shading.space)) return;
    return WriteShadingProcCall(port, shading, use, area, ShadingColors(port, shading.space));
  }
  const PlateStates states = PlateStatesForColorSpace(port, *shading.space);
  forEachPlate(job, [&](size_t plate) {
    if (plateStatusOf(states[plate], port) != PlateStatus::untouched)
      WriteShadingProcCall(port, shading, use, area, ShadingColors(port, shading.space, job.plates[plate]));
  });
}

}  // namespace tovk
