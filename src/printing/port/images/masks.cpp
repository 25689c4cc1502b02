#include "printing/port/images/masks.h"

#include <algorithm>

#include "frame/bindings/qel.h"
#include "graphics/trapping/image_bleed.h"
#include "printing/port/color/color_spaces.h"

namespace tovk {
namespace {

using graphics::IntRect;
using graphics::Matrix;
using Space = graphics::ColorSpace;

struct Coverage {
  Vector<IntRect> boxes; /* in the mask's sample coordinates; the rectangles do not overlap */
  Matrix toUser;
};

/* Covers the mask's painted samples with rectangles: one per horizontal run, extended downward while the
 * next row has the same run. */
Coverage coverageOf(PDPSPrintPortImpl& port, const PlacedImage& mask, const std::array<bool, 256>& paints) {
  ImageSource rows(port, mask);
  const int step = mask.image->components();
  Vector<IntRect> boxes;
  Vector<size_t> above, here;
  for (int y = 0; const uint8_t* samples = rows.nextUnpacked(); ++y) {
    auto candidate = above.begin();
    for (int x = 0; x < rows.width(); ++x) {
      const int start = x;
      while (x < rows.width() && paints[samples[x * step]]) ++x;
      if (x == start) continue;
      while (candidate != above.end() && boxes[*candidate].x0 < start) ++candidate;
      const bool grows =
          candidate != above.end() && boxes[*candidate].x0 == start && boxes[*candidate].x1 == x;
      here.push_back(grows ? *candidate : boxes.size());
      if (grows)
        ++boxes[*candidate].y1;
      else
        boxes.push_back({start, y, x, y + 1});
    }
    above = std::exchange(here, {});
  }
  return {std::move(boxes), rows.grid().toUser};
}

/* Clips to the rectangles without updating the port's state, so the caller must save and restore the
 * graphics state. */
void writeClip(PSOutput& out, const Coverage& coverage) {
  out.print("matrix currentmatrix ");
  PSWriteMatrix(out, coverage.toUser);
  out.print("concat n\n");
  for (const IntRect& box : coverage.boxes)
    out.print("%d %d %d %d re\n", box.x0, box.y0, box.width(), box.height());
  out.print("W n setmatrix\n");
}

graphics::ColorSpaceRef spaceOfInk(const graphics::ColorSpaceRef& inks, size_t ink) {
  std::vector<float> tints(inks->colorants.size());
  tints[ink] = 1;
  return QELNewSeparationColorSpace(inks->colorants[ink], inks->base,
                                    graphics::ConvertOneColor(inks, inks->base, tints, {}), true, 0);
}

/* Draws a DeviceN image as one Separation image per colorant. The first uses the current overprint
 * setting; the others overprint it. */
void drawInkByInk(PDPSPrintPortImpl& port, const PlacedImage& picture) {
  const graphics::Image& image = *picture.image;
  const graphics::ColorSpaceRef& inks = image.parts.space;
  const IntRect& box = image.parts.bounds;
  const size_t count = inks->colorants.size();
  for (size_t ink = 0; ink < count; ++ink) {
    if (isNoneColorant(inks->colorants[ink])) continue;
    const graphics::ImageRef plate = blankImage(spaceOfInk(inks, ink), box);
    for (int y = box.y0; y < box.y1; ++y) {
      const uint8_t* from = image.row(y) + ink;
      for (uint8_t& tint : std::span(plate->row(y), static_cast<size_t>(box.width())))
        tint = *std::exchange(from, from + count);
    }
    port.DrawImage(plate, picture.toUser, picture.flags);
    port.SetOverPrint(true);
  }
}

}  // namespace

ImageMask::ImageMask(PDPSPrintPortImpl& port, const PlacedImage& mask)
    : port_(port), mask_(mask), stencil_(stencilImage(port, mask)) {}

void ImageMask::paint(const PSImageInfo& image, const std::function<void()>& setSpace) const {
  PSOutput& out = port_.out;
  if (image.empty() || stencil_.empty()) return;
  if (canBeOneMaskedImage(out, image, stencil_)) {
    setSpace();
    return writeMaskedImage(port_.job, image, stencil_);
  }
  if (out.level() >= 2) return WriteImagePaintPattern(image, setSpace);
  const Coverage coverage = coverageOf(port_, mask_, paintingSamples(*mask_.image));
  if (coverage.boxes.empty()) return;
  writeClip(out, coverage);
  setSpace();
  writeImage(port_.job, image);
}

/* Emulates a masked image: makes the image a pattern cell and paints the stencil with that pattern. The
 * step is large enough for only one cell to show. */
void ImageMask::WriteImagePaintPattern(const PSImageInfo& image,
                                       const std::function<void()>& setSpace) const {
  PSOutput& out = port_.out;
  const graphics::Rect box =
      image.grid.toUser.map(graphics::Rect{0, 0, 1.0 * image.grid.width, 1.0 * image.grid.height});
  out.print("%F %F %F %F rectclip\n", box.x0, box.y0, box.width(), box.height());
  out.print(
      "<< /PatternType 1 /PaintType 1 /TilingType 2 /BBox [%F %F %F %F] /XStep %F /YStep %F\n/PaintProc ",
      box.x0, box.y0, box.x1, box.y1, 2 * box.width(), 2 * box.height());
  port_.writeBody({.isPatternCell = true, .bounds = box}, [&] {
    out.print("pop ");
    setSpace();
    writeImage(port_.job, image);
  });
  out.print(" >> matrix makepattern setpattern\n");
  paintStencil();
}

void DrawImageClippedToMask(PDPSPrintPortImpl& port, const PlacedImage& picture,
                            const graphics::ImageRef& mask) {
  std::array<bool, 256> paints;
  paints.fill(true);
  paints[0] = false;
  const Coverage coverage = coverageOf(port, {mask, picture.toUser}, paints);
  if (coverage.boxes.empty() || !port.canMark()) return;
  /* Spread the picture's colors into the masked-out pixels next to them, since the printer may sample
   * those pixels at the edge of the clip. */
  BleedImageIntoEmptyPixels(*picture.image, *mask);
  port.NewPath();
  const SavedPortState saved(port);
  writeClip(port.out, coverage);
  if (goesInkByInk(port, *picture.image->parts.space)) return drawInkByInk(port, picture);
  port.DrawImage(picture.image, picture.toUser, picture.flags);
}

bool goesInkByInk(const PDPSPrintPortImpl& port, const Space& space) {
  const PrintJob& job = port.job;
  const bool separates = !job.plates.empty() && !job.plates.onHost() && job.out.level() == 2;
  return separates && space.family == Space::deviceN && space.base && keepsSpotInks(port, space);
}

graphics::ImageRef blankImage(const graphics::ColorSpaceRef& space, const IntRect& bounds) {
  const graphics::ImageRef image =
      QELNewImage({.space = space, .bounds = bounds, .bitsPerPixel = 8 * space->NumComponents()});
  require(static_cast<bool>(image), err::outOfMemory);
  return image;
}

}  // namespace tovk
