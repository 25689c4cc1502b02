/* Shadings for printers that have none. The procsets paint axial and radial ones from a ramp of colors; all
 * others are drawn here and sent as pictures. */
#include <algorithm>

#include "platform/graphics/limits.h"
#include "printing/port/color/color_spaces.h"
#include "printing/port/data_writers.h"
#include "printing/port/functions/functions.h"
#include "printing/port/images/masks.h"
#include "printing/port/shadings/shading_colors.h"
#include "printing/port/shadings/shadings.h"

namespace tovk {
namespace {

using graphics::Interval;
using graphics::Matrix;
using graphics::Paint;
using graphics::Point;
using graphics::Rect;
using graphics::Shading;
using Space = graphics::ColorSpace;

/* ---- Ramps ---- */

constexpr size_t rampSize = 256;

/* Sample k is the color of the k-th of equal steps; the first and the last are those of the very ends. */
void WriteShadingRampDict(PSOutput& out, const Shading& shading, Interval domain,
                          const ShadingColors& colors) {
  const std::vector<Interval>& ranges = colors.ranges();
  // One row per component, since the dictionary lists its samples component by component and not
  // color by color.
  Vector<std::array<uint8_t, rampSize>> samples(ranges.size());
  for (size_t k = 0; k < rampSize; ++k) {
    const float t = domain.low + (domain.high - domain.low) * static_cast<float>(k) / (rampSize - 1);
    float color[graphics::mostComponents];
    colors.evaluate(shading.parts.functions, &t, color);
    for (size_t c = 0; c < ranges.size(); ++c)
      samples[c][k] = static_cast<uint8_t>(sampleOf(color[c], ranges[c], 255));
  }
  out.print("<< /NumSamples %d /NumComp %d /Scaling [", rampSize, ranges.size());
  // Each pair turns a byte back into a color value as byte * scale + low. For a range of -100 to
  // 100 the pair is 200/255 and -100, so byte 0 gives -100 and byte 255 gives 100.
  for (const Interval& range : ranges) out.print("[%F %F] ", (range.high - range.low) / 255, range.low);
  out.print("]\n/Samples [\n");
  for (const auto& bytes : samples) {
    // Comparing the bytes with themselves shifted by one finds a component that keeps one value
    // over the whole ramp; a single number then replaces the string.
    const bool isConstant = std::equal(bytes.begin() + 1, bytes.end(), bytes.begin());
    isConstant ? out.print("%d", bytes[0]) : PSWriteString(out, bytes);
    out.print("\n");
  }
  out.print("] >>\n");
}

/* In a space in which the axis runs from (0, 0) to (1, 0). */
void writeStrips(PSOutput& out, const graphics::AxialShading& shading, const Rect& area,
                 const ShadingColors& colors) {
  const auto& axis = shading.axis;
  const Point along = axis.end - axis.start;
  // The second column of the space is the axis turned by 90 degrees at equal length, so strips
  // stay perpendicular to the axis. An axis from (10, 20) to (10, 120) gives [0 100 -100 0 10 20],
  // which takes (1, 0) to (10, 120).
  const Matrix fromAxis{along.x, along.y, -along.y, along.x, axis.start.x, axis.start.y};
  // An axis of zero length has no inverse, so nothing is painted beyond the background that
  // writeRampShading has already written.
  if (!fromAxis.inverse()) return;
  const Rect box = fromAxis.inverse()->map(area);
  PSWriteMatrix(out, fromAxis);
  out.print("concat\n");
  WriteShadingRampDict(out, shading, axis.domain, colors);
  // Here x is measured in axis lengths. An end that is not extended stops the strips at 0 or 1; an
  // extended one lets them run on to the edge of the area.
  out.print("%F %F %F %F GenStrips\n", axis.extendStart ? box.x0 : std::max(box.x0, 0.0), box.y0,
            axis.extendEnd ? box.x1 : std::min(box.x1, 1.0), box.y1);
}

/* How far beyond an end the circles go on: until they vanish, or no longer cross the area. `growth` is that
 * of the radius in one step outward. */
double extension(Point center, double radius, double growth, double distance, const Rect& area) {
  constexpr double leastSpeed = 0.01; /* for circles that touch, and so never leave */
  // The radius plus the distance to the farthest corner: the lead a moving center must gain over
  // the growing radius before the whole area lies behind the circle.
  const double reach =
      radius + std::hypot(std::max(std::fabs(area.x0 - center.x), std::fabs(area.x1 - center.x)),
                          std::max(std::fabs(area.y0 - center.y), std::fabs(area.y1 - center.y)));
  // Covers both a center that outruns the radius and a radius that outruns the center. With
  // distance 10, growth 0 and a reach of 200, the result is 20 steps.
  const double speed = std::max(std::fabs(distance - growth), leastSpeed * distance);
  // Two equal circles around one center do not move at all; returning here avoids a division by
  // zero.
  if (!(speed > 0)) return 0;
  // A shrinking circle is gone after radius / -growth steps: a radius of 30 that loses 10 per step
  // lasts 3. The other limit counts only if the center moves faster than the radius shrinks, which
  // also keeps its divisor positive.
  return growth < 0
             ? std::min(radius / -growth, distance > -growth ? reach / (distance + growth) : radius / -growth)
             : reach / speed;
}

// The last two operands are positions at which the start circle is 0 and the end circle is 1;
// extensions go below 0 and above 1 in the same steps.
void writeRings(PSOutput& out, const graphics::RadialShading& shading, const Rect& area,
                const ShadingColors& colors) {
  const auto& c = shading.circles;
  const double distance = length(c.end - c.start), growth = c.endRadius - c.startRadius;
  // Going outward from the start runs backward through the circles, so the growth changes sign.
  // Radii of 30 and 50 around one center lose 20 per step and vanish after 1.5, which makes the
  // lower limit -1.5.
  const double before = c.extendStart ? extension(c.start, c.startRadius, -growth, distance, area) : 0;
  const double beyond = c.extendEnd ? extension(c.end, c.endRadius, growth, distance, area) : 0;
  WriteShadingRampDict(out, shading, c.domain, colors);
  out.print("%F %F %F %F %F %F %F %F RadialShade\n", c.start.x, c.start.y, c.startRadius, c.end.x, c.end.y,
            c.endRadius, -before, 1 + beyond);
}

void writeRampShading(PDPSPrintPortImpl& port, const Shading& shading, ShadingUse use, const Rect& area,
                      const ShadingColors& colors) {
  PSOutput& out = port.out;
  WriteColorSpace(port, colors.space());
  out.print("cs\n");
  // The background must come before the shading that covers it, and before writeStrips changes the
  // matrix, because `area` is in the user space in force now.
  if (use == ShadingUse::pattern && !shading.parts.background.empty()) {
    colors.write(out, shading.parts.background.data());
    out.print("sc %F %F %F %F re f\n", area.x0, area.y0, area.width(), area.height());
  }
  if (shading.type == Paint::axialShading)
    writeStrips(out, static_cast<const graphics::AxialShading&>(shading), area, colors);
  else
    writeRings(out, static_cast<const graphics::RadialShading&>(shading), area, colors);
}

void paintFromRamp(PDPSPrintPortImpl& port, const Shading& shading, ShadingUse use, const Rect& area) {
  PrintJob& job = port.job;
  if (!job.plates.onHost()) {
    /* Only a background can come here at LanguageLevel 3, where a space with None colorants has two forms. */
    if (job.out.level() >= 3 && HasNoneColorant(*shading.space)) return;
    return writeRampShading(port, shading, use, area, ShadingColors(port, shading.space));
  }
  const PlateStates states = PlateStatesForColorSpace(port, *shading.space);
  // Each plate gets a pass of its own, with ShadingColors made for it. An untouched plate is
  // skipped altogether, so not even the background is written there.
  forEachPlate(job, [&](size_t plate) {
    if (plateStatusOf(states[plate], port) != PlateStatus::untouched)
      writeRampShading(port, shading, use, area, ShadingColors(port, shading.space, job.plates[plate]));
  });
}

/* ---- Pictures ---- */

/* Where the shading itself can paint, in its own space. */
Rect ShadingBounds(const Shading& shading) {
  if (shading.type == Paint::functionShading) {
    const auto& function = static_cast<const graphics::FunctionShading&>(shading);
    return function.fromDomain.map(function.domain);
  }
  // Any other type is taken for a mesh, so axial and radial shadings must not come here;
  // WriteShadingLevel2 sends those to paintFromRamp. Normalising allows for ranges that run from
  // high to low.
  const graphics::MeshSource& source = static_cast<const graphics::MeshShading&>(shading).source;
  return Rect{source.x.low, source.y.low, source.x.high, source.y.high}.normalised();
}

/* The picture keeps the shading's inks where the way of an image can make use of them. */
graphics::ColorSpaceRef pictureSpaceOf(const PDPSPrintPortImpl& port, const graphics::ColorSpaceRef& space) {
  // The first comparison relies on the order of the family values: a family placed before cmyk is
  // kept as it is.
  const bool keeps = space->family <= Space::cmyk || space->family == Space::separation ||
                     (space->family == Space::deviceN && port.job.plates.onHost());
  return keeps ? space : deviceSpaceBehind(*space);
}

graphics::ImageRef blankImage(const graphics::ColorSpaceRef& space, const graphics::IntRect& bounds) {
  const graphics::ImageRef image =
      graphics::Image::make({.space = space, .bounds = bounds, .bitsPerPixel = 8 * space->components()});
  require(static_cast<bool>(image), err::outOfMemory);
  return image;
}

void paintAsPicture(PDPSPrintPortImpl& port, const Shading& shading, ShadingUse use, Rect area) {
  constexpr double pointsPerInch = 72;
  constexpr int bandBytes = 8 << 20;
  const bool hasBackground = use == ShadingUse::pattern && !shading.parts.background.empty();
  // A background fills the whole area, also outside the shading's own bounds, so the picture may
  // shrink to those bounds only without one.
  if (!hasBackground) area = area & ShadingBounds(shading);
  if (area.empty()) return;
  const Rect onPage = port.state().matrix.map(area);
  // A gradientResolution of 144 gives 2 pixels per point. The square root lowers that for large
  // areas, so that the pixel count stays at about flattenedPixels.
  const double scale =
      std::min(port.job.params.gradientResolution / pointsPerInch,
               std::sqrt(graphics::limits::flattenedPixels / (onPage.width() * onPage.height())));
  const Matrix toPixels =
      port.state().matrix * Matrix{scale, 0, 0, scale, -onPage.x0 * scale, -onPage.y0 * scale};
  const int width = saturate<int>(std::ceil(onPage.width() * scale)),
            height = saturate<int>(std::ceil(onPage.height() * scale));
  // Guards the division by `width` and the inverse used for each band. A height of zero needs no
  // test, since the loop then does not run.
  if (width <= 0 || !toPixels.inverse()) return;

  const graphics::ColorSpaceRef space = pictureSpaceOf(port, shading.space);
  graphics::ShaderTarget target{.inks = {space, {}},
                                .matrix = *shading.parts.matrix.inverse() * toPixels,
                                .options = port.colorOptions(),
                                .smoothEdges = false,
                                .background = hasBackground};
  // Colors and mask of a band together take about `bandBytes`; the added 1 is the mask's byte.
  // Four components and a width of 2000 give 8388608 / 5 / 2000 = 838 rows. At least one row keeps
  // the loop moving.
  const int rows = std::max(bandBytes / (space->components() + 1) / width, 1);
  for (int top = 0; top < height; top += rows) {
    target.area = {0, top, width, std::min(top + rows, height)};
    const std::unique_ptr<graphics::Shader> shader = shading.shader(target);
    if (!shader) continue;
    const graphics::ImageRef colors = blankImage(space, target.area),
                             mask = blankImage(Space::device(Space::gray), target.area);
    // `y` counts from the top of the whole picture and not of the band, in line with the bounds
    // given to both images.
    for (int y = top; y < target.area.y1; ++y) shader->row(0, y, width, colors->row(y), mask->row(y));
    DrawImageClippedToMask(port, colors, mask, *toPixels.inverse());
    port.raisePendingError();
  }
}

}  // namespace

void WriteShadingLevel2(PDPSPrintPortImpl& port, const Shading& shading, ShadingUse use) {
  const Rect area = visibleArea(port) & shading.parts.box.value_or(unboundedRect);
  if (area.empty()) return;
  // Nothing here undoes this clip, so it is still in force on return.
  port.out.print("%F %F %F %F rectclip\n", area.x0, area.y0, area.width(), area.height());
  if (shading.type == Paint::axialShading || shading.type == Paint::radialShading)
    paintFromRamp(port, shading, use, area);
  else
    paintAsPicture(port, shading, use, area);
}

}  // namespace tovk
