/* The shading dictionaries of LanguageLevel 3. */
#include <algorithm>

#include "graphics/resources/shading.h"
#include "printing/port/color/color_spaces.h"
#include "printing/port/functions/functions.h"
#include "printing/port/resources.h"
#include "printing/port/shadings/shading_colors.h"
#include "printing/port/shadings/shadings.h"

namespace tovk {
namespace {

using graphics::AxialShading;
using graphics::FunctionShading;
using graphics::Interval;
using graphics::MeshShading;
using graphics::Paint;
using graphics::RadialShading;
using graphics::Shading;

/* The ranges of the inputs at which the shading evaluates its functions. */
std::vector<Interval> domainOf(const Shading& shading) {
  auto between = [](double a, double b) {
    return Interval{static_cast<float>(std::min(a, b)), static_cast<float>(a == b ? a + 1 : std::max(a, b))};
  };
  if (shading.type == Paint::functionShading) {
    const graphics::Rect& box = static_cast<const FunctionShading&>(shading).domain;
    return {between(box.x0, box.x1), between(box.y0, box.y1)};
  }
  const Interval domain =
      shading.type == Paint::axialShading    ? static_cast<const AxialShading&>(shading).axis.domain
      : shading.type == Paint::radialShading ? static_cast<const RadialShading&>(shading).circles.domain
                                             : static_cast<const MeshShading&>(shading).source.colors[0];
  return {between(domain.low, domain.high)};
}

/* Writes one sampled function that replaces the shading's functions and yields the converted colors. */
void WriteSampledShadingFunction(PDPSPrintPortImpl& port, const Shading& shading,
                                 const ShadingColors& colors) {
  int cost = 0;
  for (const graphics::FunctionRef& function : shading.parts.functions) cost += function->cost();
  WriteSampledFunctionDict(port, domainOf(shading), colors.ranges(), cost,
                           [&](const float* in, float* color) {
                             colors.SampleShadingFunction(shading.parts.functions, in, color);
                           });
}

/* Writes the Function entry. The functions are resampled if colors are converted. They are also resampled
 * if they do not cover the shading's domain, because PostScript rejects such functions. */
void writeFunctions(PDPSPrintPortImpl& port, const Shading& shading, const ShadingColors& colors) {
  const graphics::FunctionList& functions = shading.parts.functions;
  if (functions.empty()) return;
  const std::vector<Interval> domain = domainOf(shading);
  auto covers = [&](const graphics::FunctionRef& function) {
    return std::equal(
        domain.begin(), domain.end(), function->domain.begin(), function->domain.end(),
        [](Interval asked, Interval has) { return has.low <= asked.low && has.high >= asked.high; });
  };
  const size_t outputs = functions.size() * static_cast<size_t>(functions[0]->GetDimOut());
  PSOutput& out = port.out;
  out.print("/Function ");
  if (!colors.areUnchanged() || outputs != colors.ranges().size() ||
      !std::all_of(functions.begin(), functions.end(), covers))
    return WriteSampledShadingFunction(port, shading, colors);
  if (functions.size() > 1) out.print("[");
  for (const graphics::FunctionRef& function : functions)
    WritePSFunction(port, function, ResKind::shadingFunction);
  out.print(functions.size() > 1 ? "]\n" : "\n");
}

/* Detects an extended radial shading in which one end is a point that lies on the circle of the other end.
 * Such a shading covers a half plane, which printers render badly. As a pattern, it therefore gets a
 * Background in place of the extension beyond that circle. Returns the value of the shading's parameter t
 * at that circle, or nullopt for any other shading. */
std::optional<float> touchingEnd(const Shading& shading, ShadingUse use) {
  constexpr double tolerance = 0.02;
  if (use != ShadingUse::pattern || shading.type != Paint::radialShading || !shading.parts.background.empty())
    return std::nullopt;
  const RadialShading::Circles& c = static_cast<const RadialShading&>(shading).circles;
  const double ratio = (c.startRadius + c.endRadius) / length(c.end - c.start);
  if (!c.extendStart || !c.extendEnd || (c.startRadius != 0 && c.endRadius != 0) ||
      !(std::fabs(ratio * ratio - 1) < tolerance))
    return std::nullopt;
  return c.startRadius == 0 ? c.domain.high : c.domain.low;
}

void writeParameter(PSOutput& out, Interval domain, bool extendStart, bool extendEnd) {
  out.print("/Domain [%F %F] /Extend [%s %s]\n", domain.low, domain.high, PSBoolean(extendStart),
            PSBoolean(extendEnd));
}

void writeGeometry(PSOutput& out, const Shading& shading, const ShadingColors& colors, bool touches) {
  if (shading.type == Paint::functionShading) {
    out.print("/ShadingType 1 /Matrix ");
    PSWriteMatrix(out, static_cast<const FunctionShading&>(shading).fromDomain);
    writeIntervals(out, "Domain", domainOf(shading));
  } else if (shading.type == Paint::axialShading) {
    const AxialShading::Axis& a = static_cast<const AxialShading&>(shading).axis;
    out.print("/ShadingType 2 /Coords [%F %F %F %F]\n", a.start.x, a.start.y, a.end.x, a.end.y);
    writeParameter(out, a.domain, a.extendStart, a.extendEnd);
  } else if (shading.type == Paint::radialShading) {
    const RadialShading::Circles& c = static_cast<const RadialShading&>(shading).circles;
    out.print("/ShadingType 3 /Coords [%F %F %F %F %F %F]\n", c.start.x, c.start.y, c.startRadius, c.end.x,
              c.end.y, c.endRadius);
    writeParameter(out, c.domain, c.extendStart && !(touches && c.endRadius == 0),
                   c.extendEnd && !(touches && c.startRadius == 0));
  } else {
    const auto& mesh = static_cast<const MeshShading&>(shading);
    out.print("/ShadingType %d\n", static_cast<int>(mesh.kind));
    WriteMeshData(out, mesh, colors);
  }
}

/* If `touching` is set (see `touchingEnd`), the color at that parameter value becomes the Background. */
void WriteShadingCommonKeys(PDPSPrintPortImpl& port, const Shading& shading, const ShadingColors& colors,
                            std::optional<float> touching) {
  PSOutput& out = port.out;
  const graphics::ShadingParts& parts = shading.parts;
  out.print("/ColorSpace ");
  WriteColorSpace(port, colors.space());
  std::vector<float> background = parts.background;
  if (touching) {
    background.resize(graphics::mostComponents);
    graphics::applyAll(parts.functions, &*touching, background.data());
  }
  if (!background.empty()) {
    out.print("/Background [");
    colors.write(out, background.data());
    out.print("]\n");
  }
  if (parts.box)
    out.print("/BBox [%F %F %F %F]\n", parts.box->x0, parts.box->y0, parts.box->x1, parts.box->y1);
  if (parts.antiAlias) out.print("/AntiAlias true\n");
  writeFunctions(port, shading, colors);
}

void writeDict(PDPSPrintPortImpl& port, const Shading& shading, ShadingUse use, const ShadingColors& colors) {
  const std::optional<float> touching = touchingEnd(shading, use);
  port.out.print("<< ");
  WriteShadingCommonKeys(port, shading, colors, touching);
  writeGeometry(port.out, shading, colors, touching.has_value());
  PSWriteDictEnd(port.out);
}

/* Writes a fixed shading, for a pattern that must have one although it paints nothing. */
void PSWriteProbeShading(PSOutput& out) {
  out.print(
      "<</ShadingType 2 /Coords [ 100 200 500 200] /ColorSpace /DeviceRGB \n"
      "/Function << /FunctionType 2 /Domain [ 0 1] /Range [0 1 0 1 0 1] /C0 [ 0 1 1] /C1 [ 2.0 0 0] /N 3>> "
      ">>\n");
}

}  // namespace

void WriteShadingDict(PDPSPrintPortImpl& port, const Shading& shading, ShadingUse use) {
  PrintJob& job = port.job;
  if (job.plates.onHost())
    return forEachPlate(job, [&](size_t plate) {
      writeDict(port, shading, use, ShadingColors(port, shading.space, job.plates[plate]));
    });
  const ShadingColors colors(port, shading.space);
  writeDict(port, shading, use, colors);
  if (!HasNoneColorant(*colors.space())) return;
  writeDict(port, shading, use, ShadingColors(port, shading.space, false));
  writeKnownColorantsTest(job.out, *colors.space());
  job.out.print("{exch} if pop\n");
}

/* Writes the shading's dictionary or a reference to it. For ShadingUse::fill, `given` may be a copy that
 * was cut to the clip; the uncut original is then written, since the printer does the clipping. */
void WriteShadingOrRef(PDPSPrintPortImpl& port, const Shading& given, ShadingUse use) {
  const auto& shading = use == ShadingUse::fill ? static_cast<const Shading&>(*originalPaint(given)) : given;
  if (touchingEnd(shading, use)) return WriteShadingDict(port, shading, use);
  const Resource<ShadingDict> source = Resource<ShadingDict>::ofContainer(&shading);
  /* What is defined ahead of the pages does not know their default color spaces. */
  const bool isAsDefined = !port.flattening && withDefaultProfile(port, shading.space) == shading.space;
  if (source && isAsDefined && EmitPSRef(port, source->object(), ResKind::shading)) return;
  writeSharedObject(port, CTAVContainer(const_cast<Shading*>(&shading)), ResKind::shading,
                    [&] { WriteShadingDict(port, shading, use); });
}

void writeShadingOfPattern(PDPSPrintPortImpl& port, const Shading& shading) {
  PrintJob& job = port.job;
  /* Only overprinting leaves plates untouched. */
  if (!job.plates.onHost() || !port.state().overprint)
    return WriteShadingOrRef(port, shading, ShadingUse::pattern);
  const PlateStates states = PlateStatesForColorSpace(port, *shading.space);
  forEachPlate(job, [&](size_t plate) {
    if (plateStatusOf(states[plate], port) == PlateStatus::untouched) return PSWriteProbeShading(port.out);
    writeDict(port, shading, ShadingUse::pattern, ShadingColors(port, shading.space, job.plates[plate]));
  });
}

}  // namespace tovk
