/* Images in host-based separations. Each image is read once, however many plates there are. */
#include "printing/port/color/color_spaces.h"
#include "printing/port/images/plate_images.h"
#include "printing/port/images/stored_data.h"

namespace tovk {
namespace {

using graphics::ColorSpaceRef;
using Space = graphics::ColorSpace;

/* Returns the color space in which the image is split into plates. */
ColorSpaceRef inkSpaceOf(const PDPSPrintPortImpl& port, const ColorSpaceRef& given) {
  const ColorSpaceRef& space = withoutIndexes(given);
  return NeedsPlateConversion(port, *space) ? port.conversionSpace() : space;
}

/* Returns one gray image per component of `inks`. Only those flagged in `wanted` get data. */
Vector<PSImageInfo> splitImage(PDPSPrintPortImpl& port, const PlacedImage& placed, const ColorSpaceRef& inks,
                               const Vector<bool>& wanted) {
  const bool isGray = inks->family == Space::gray;
  Vector<PSImageInfo> images(wanted.size());
  if (inks == placed.image->parts.space && inks->NumComponents() == 1 && port.out.level() >= 2) {
    images[0] = unchangedImage(port, placed);
    graphics::Interval& decode = images[0].decode[0];
    if (!isGray) decode = {1 - decode.low, 1 - decode.high};
    return images;
  }
  for (size_t c = 0; c < images.size(); ++c)
    if (wanted[c]) images[c].data = std::make_unique<EncodingWriter>(port.out, compressingChain(port.out));
  ColorTransformReader rows(port, placed, inks);
  Vector<uint8_t> gray(static_cast<size_t>(rows.width()));
  const uint8_t inversion = isGray ? 0 : 0xFF;
  for (auto row = rows.next(); !row.empty(); row = rows.next()) {
    for (size_t c = 0; c < images.size(); ++c) {
      if (!wanted[c]) continue;
      for (size_t x = 0; x < gray.size(); ++x) gray[x] = row[x * images.size() + c] ^ inversion;
      images[c].data->stream().Write(gray.data(), gray.size());
    }
  }
  for (PSImageInfo& image : images) {
    image.grid = rows.grid();
    image.decode = {{0, 1}};
  }
  return images;
}

/* Paints white over the image's area, or over the part of it that `mask` lets through. The area is painted as
 * an image too: a path would also touch pixels of a neighbor that ends within them. */
void knockOut(PSOutput& out, const SampleGrid& grid, const ImageMask* mask) {
  out.print("1 sg ");
  if (mask) return mask->paintStencil();
  PSWriteMatrix(out, grid.toUser);
  out.print("concat %d %d scale 1 1 8 matrix {<ff>} image\n", grid.width, grid.height);
}

}  // namespace

void EmitSeparatedImage(PDPSPrintPortImpl& port, const PlacedImage& placed, const ImageMask* mask) {
  PrintJob& job = port.job;
  const PlateStates states = PlateStatesForColorSpace(port, *placed.image->parts.space);
  const ColorSpaceRef inks = inkSpaceOf(port, placed.image->parts.space);
  job.colors.MarkPlatesUsedByColorSpace(*inks);
  Vector<bool> wanted(static_cast<size_t>(inks->NumColorComponents()));
  for (const PrintPlateRec& plate : job.plates) {
    const int component = PlateColorantIndex(plate, *inks);
    if (component >= 0 && plate.state == kPDPlatePrints) wanted[static_cast<size_t>(component)] = true;
  }
  const Vector<PSImageInfo> images = splitImage(port, placed, inks, wanted);
  if (images[0].empty()) return;

  auto setGray = [&] { job.out.print("0 sg "); };
  forEachPlate(job, [&](size_t plate) {
    if (plateStatusOf(states[plate], port) == PlateStatus::untouched) return;
    const int component = PlateColorantIndex(job.plates[plate], *inks);
    job.out.print("q ");
    if (component < 0) {
      knockOut(job.out, images[0].grid, mask);
    } else if (mask) {
      mask->paint(images[static_cast<size_t>(component)], setGray);
    } else {
      setGray();
      writeImage(job, images[static_cast<size_t>(component)]);
    }
    job.out.print("Q\n");
  });
}

}  // namespace tovk
