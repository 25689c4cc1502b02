/* Writes images by the color separation conventions for LanguageLevel 1 that Technical Note 5044 describes.
 * Samples have 8 bits and 0 means full ink, except in the four CMYK rows of `paintimage`. */
#include <algorithm>

#include "printing/port/images/plate_images.h"

namespace tovk {
namespace {

using graphics::ColorSpaceRef;
using Space = graphics::ColorSpace;

constexpr size_t mostDuotoneInks = 20;
constexpr int processInks = 4;

struct Samples {
  SampleGrid grid;
  std::unique_ptr<EncodingWriter> data;
};

/* Reads the image in `space`. `write` converts each row and writes it to the given stream. */
Samples readSamples(PDPSPrintPortImpl& port, const PlacedImage& placed, const ColorSpaceRef& space,
                    const std::function<void(std::span<const uint8_t>, BXStmRec&)>& write) {
  ColorTransformReader rows(port, placed, space);
  auto data = std::make_unique<EncodingWriter>(port.out, PSFilterChain());
  for (auto row = rows.next(); !row.empty(); row = rows.next()) write(row, data->stream());
  return {rows.grid(), std::move(data)};
}

/* Reads one component of the image as gray samples. */
Samples Gray5044Reader(PDPSPrintPortImpl& port, const PlacedImage& placed, const ColorSpaceRef& space,
                       size_t component) {
  const auto step = static_cast<size_t>(space->NumColorComponents());
  const uint8_t inversion = space->family == Space::gray ? 0 : 0xFF;
  return readSamples(port, placed, space, [&](std::span<const uint8_t> row, BXStmRec& to) {
    for (size_t i = component; i < row.size(); i += step) to.PutByte(row[i] ^ inversion);
  });
}

/* Reads a CMYK image as `paintimage` expects it. Each image row becomes one row per process ink, then a gray
 * row for monochrome printers. */
Samples CMYK5044Reader(PDPSPrintPortImpl& port, const PlacedImage& placed, const ColorSpaceRef& space) {
  return readSamples(port, placed, space, [](std::span<const uint8_t> row, BXStmRec& to) {
    for (size_t ink = 0; ink < processInks; ++ink)
      for (size_t i = ink; i < row.size(); i += processInks) to.PutByte(row[i]);
    for (size_t i = 0; i < row.size(); i += processInks) {
      const double darkness = 0.3 * row[i] + 0.59 * row[i + 1] + 0.11 * row[i + 2] + row[i + 3];
      to.PutByte(static_cast<uint8_t>(255 - std::min(darkness, 255.0) + 0.5));
    }
  });
}

/* Writes a call of the image operator `op` and its data. `strings` names the row buffers to define;
 * `operands` is written after the image matrix. */
void paint(PSOutput& out, const Samples& samples, std::initializer_list<const char*> strings,
           const char* operands, const char* op) {
  const SampleGrid& grid = samples.grid;
  if (grid.height == 0) return;
  out.print("10 dict begin\n");
  for (const char* name : strings) out.print("/%s %d string def\n", name, grid.width);
  out.print("%d %d 8 ", grid.width, grid.height);
  PSWriteMatrix(out, grid.toUser.inverse().value_or(graphics::Matrix{}));
  out.write(operands);
  samples.data->PSWriteStreamWithBeginData(op);
  out.print("end\n");
}

void paintGrays(PSOutput& out, const Samples& samples, const char* op) {
  paint(out, samples, {"tempstr"}, "{currentfile tempstr readhexstring pop} bind", op);
}

/* Paints one colorant of the image with `customcolorimage`. When overprinting, process plates to which the
 * colorant contributes no ink are left untouched. */
void paintCustomColor(PDPSPrintPortImpl& port, const PlacedImage& placed, const ColorSpaceRef& inks,
                      size_t ink) {
  PSOutput& out = port.out;
  const Samples samples = Gray5044Reader(port, placed, inks, ink);
  std::vector<float> tints(inks->colorants.size());
  tints[ink] = 1;
  const std::vector<float> cmyk = graphics::ConvertOneColor(inks, inks->base, tints, {});
  out.print("1 dict begin\n/custColor %F %F %F %F %S findcmykcustomcolor def\ncustColor 1 setcustomcolor\n",
            cmyk[0], cmyk[1], cmyk[2], cmyk[3], inks->colorants[ink].text());
  out.print(
      "colorplate dup 0 ne exch 5 ne and {currentoverprint {\n"
      "systemdict /currentgray get exec 1 eq {nulldevice} if} if} if\n");
  paint(out, samples, {"tempstr"}, "{currentfile tempstr readhexstring pop} bind custColor",
        "customcolorimage");
  out.print("end\n");
  port.job.colors.MarkProcessPlate(colorantAtom(inks->colorants[ink]));
}

/* Paints a DeviceN image one ink at a time. The first ink knocks out, and the others overprint it. */
void EmitDuotoneAsCustomColors(PDPSPrintPortImpl& port, const PlacedImage& placed,
                               const ColorSpaceRef& inks) {
  bool overprints = false;
  for (size_t ink = 0; ink < inks->colorants.size(); ++ink) {
    if (colorantAtom(inks->colorants[ink]) == atoms::None) continue;
    port.out.print("q %s setoverprint\n", PSBoolean(std::exchange(overprints, true)));
    paintCustomColor(port, placed, inks, ink);
    port.out.print("Q\n");
  }
}

bool hasProcessEquivalent(const Space& inks) { return inks.base && inks.base->family == Space::cmyk; }

}  // namespace

bool EmitSeparationImage(PDPSPrintPortImpl& port, const PlacedImage& placed) {
  if (placed.image->width() > static_cast<int>(longestPSString)) return false;
  ColorSpaceRef space = placed.image->parts.space;
  const bool isIndexed = space->family == Space::indexed;
  if (isIndexed) space = space->base;
  if (space->family == Space::deviceN) {
    if (isIndexed && hasProcessEquivalent(*space) && space->colorants.size() <= mostDuotoneInks) {
      EmitDuotoneAsCustomColors(port, placed, space);
      return true;
    }
    if (!space->base) return false;
    space = space->base;
  }
  if (space->family == Space::gray)
    paintGrays(port.out, Gray5044Reader(port, placed, space, 0), "image");
  else if (space->family == Space::cmyk)
    paint(port.out, CMYK5044Reader(port, placed, space),
          {"cyanstr", "magentastr", "yellowstr", "blackstr", "graystr"}, "false", "paintimage");
  else if (space->family == Space::separation && colorantAtom(space->colorants[0]) == atoms::All)
    paintGrays(port.out, Gray5044Reader(port, placed, space, 0), "separationimage");
  else if (space->family == Space::separation && hasProcessEquivalent(*space))
    paintCustomColor(port, placed, space, 0);
  else
    return false;
  port.job.colors.MarkPlatesUsedByColorSpace(*space);
  return true;
}

}  // namespace tovk
