/*
 * Builds the set of images that a page is composited in. Both public functions lead to makeImages,
 * which creates the process image first, then the opacity mask, then an image for each distinct
 * spot ink. In a preview, the plate list steers this: it sets the Decode ranges of the process
 * image, and decides whether a spot is shown, blanked, skipped or drawn in gray. Blanking works
 * through Decode ranges of no ink, so the samples themselves are not touched.
 */
#include "graphics/color/separation_images.h"

#include <algorithm>

#include "graphics/color/color_settings.h"
#include "support/atoms.h"

namespace tovk {
namespace {

using Plates = std::span<const PlateDescriptor>;
constexpr qel::Interval noInk = {0, 0};

CQELImage newImage(const CQELColorSpace& space, const qel::IntRect& bounds,
                   std::vector<qel::Interval> decode = {}) {
  if (!space) return {};
  qel::Image::Parts parts;
  parts.space = space;
  parts.bounds = bounds;
  // Each component takes 8 bits: a CMYK image has 32 bits per pixel, a gray one 8.
  parts.bitsPerPixel = 8 * space->NumComponents();
  parts.decode = std::move(decode);
  return QELNewImage(std::move(parts));
}

std::string_view colorantOf(const CQELColorSpace& space) {
  return space && !space->colorants.empty() && space->colorants[0].text() ? space->colorants[0].text() : "";
}

/* Returns the spot inks that need an image of their own: each name once, without reserved names and
 * process inks. */
Vector<CQELColorSpace> distinctSpots(std::span<const CQELColorSpace> spots, const qel::ColorSpace& process) {
  Vector<CQELColorSpace> distinct;
  // The empty name is listed because colorantOf returns it for an empty space or a nameless ink.
  // The insertion then fails, and the test below stops before it dereferences `spot`.
  Set<std::string_view> seen = {"", "All", "None", "PellFakeGray"};
  for (const CQELColorSpace& spot : spots)
    if (seen.insert(colorantOf(spot)).second && process.inkNamed(spot->colorants[0]) < 0)
      distinct.push_back(spot);
  return distinct;
}

/* Returns the index of the visible plate if there is exactly one, else -1. */
int32_t onlyVisiblePlate(Plates plates, std::span<const CQELColorSpace> spots) {
  // A plate counts when it is shown and is either marked present or named like one of the page's
  // spots. A shown plate for an ink that the page lacks does not prevent a single-plate preview.
  const auto isVisible = [&](const PlateDescriptor& plate) {
    const auto hasName = [&](const CQELColorSpace& spot) { return colorantOf(spot) == atomText(plate.name); };
    return plate.state == PlateDescriptor::shown &&
           (plate.present || std::any_of(spots.begin(), spots.end(), hasName));
  };
  if (std::count_if(plates.begin(), plates.end(), isVisible) != 1) return -1;
  return static_cast<int32_t>(std::find_if(plates.begin(), plates.end(), isVisible) - plates.begin());
}

/* Returns the Decode ranges of the process image; the range of a hidden plate maps every sample to no ink. */
std::vector<qel::Interval> processDecode(const qel::ColorSpace& process, Plates plates) {
  // All components start without ink, so one that no plate mentions stays blank. With only Cyan
  // and Black shown in a CMYK space whose ranges end at 1, the result is {0,1}, {0,0}, {0,0},
  // {0,1}.
  std::vector<qel::Interval> decode(process.NumColorComponents(), noInk);
  for (const PlateDescriptor& plate : plates) {
    const std::string_view name = atomText(plate.name);
    const bool isGray = process.family == qel::ColorSpace::gray;
    // A gray space has its single component matched by the name Black here; other names go through
    // inkNamed, where a negative result means that the plate is not a process ink.
    const int component = isGray && name == "Black" ? 0 : process.inkNamed(name.data());
    if (plate.state == PlateDescriptor::shown && component >= 0)
      decode[component].high = process.GetRange(component).high;
  }
  return decode;
}

PlateDescriptor::State stateOf(const CQELColorSpace& spot, Plates plates) {
  // A hidden plate does not end the search, so a later plate of the same name that is shown or
  // folded still decides. A spot without such a plate counts as hidden.
  for (const PlateDescriptor& plate : plates)
    if (atomText(plate.name) == colorantOf(spot) &&
        (plate.state == PlateDescriptor::shown || plate.state == PlateDescriptor::folded))
      return plate.state;
  return PlateDescriptor::hidden;
}

/* Returns a version of `spot` that displays its ink as black, for previewing a single plate. */
CQELColorSpace inGray(const CQELColorSpace& spot) {
  // Interpolates from 1 to 0 with exponent 1: tint 0 gives gray 1 (white), 0.25 gives 0.75, and
  // full ink gives 0 (black).
  const CQELFunction inverse = QELNewInterpFunction({0, 1}, {}, {{1}, {0}, 1});
  return QELNewSeparation2ColorSpace(
      spot->colorants[0], PDAcquireColorSettings()->GetWorkingSpace(workingGray), inverse, true, 0);
}

/* `plates` is null unless separations are previewed. */
SeparationImages makeImages(const qel::IntRect& bounds, std::span<const CQELColorSpace> spots,
                            const CQELColorSpace& process, const Plates* plates) {
  SeparationImages made;
  if (bounds.empty() || !process) return made;
  if (plates) made.singlePlate = onlyVisiblePlate(*plates, spots);
  const CQELImage colors =
      newImage(process, bounds, plates ? processDecode(*process, *plates) : std::vector<qel::Interval>());
  if (!colors) return made;
  // The process image is at index 0 and the spots follow in page order. Skipped spots leave no
  // gap, so an index into `images` is not an index into `spots` or `plates`.
  made.images.push_back(colors);
  made.mask = newImage(QELNewBaseColorSpace(qel::ColorSpace::gray, plainSpaceFlags), bounds);
  // On this path `images` holds the process image but `mask` is empty, so a caller has to test
  // both.
  if (!made.mask) return made;

  for (const CQELColorSpace& spot : distinctSpots(spots, *process)) {
    const PlateDescriptor::State state = plates ? stateOf(spot, *plates) : PlateDescriptor::shown;
    if (state == PlateDescriptor::folded) continue;
    // A hidden spot keeps an image, unlike a folded one, but its samples all decode to no ink.
    const CQELImage image = state == PlateDescriptor::hidden ? newImage(spot, bounds, {noInk})
                            : made.singlePlate >= 0          ? newImage(inGray(spot), bounds)
                                                             : newImage(spot, bounds);
    if (image) made.images.push_back(image);
  }
  return made;
}

}  // namespace

SeparationImages IPMakeSeparationImages(const qel::IntRect& bounds, std::span<const CQELColorSpace> spots,
                                        const CQELColorSpace& process, Plates plates) {
  // The address is never null, even for an empty span. An empty plate list therefore still means a
  // preview, with all inks blank.
  return makeImages(bounds, spots, process, &plates);
}

SeparationImages IPNewCompositeBitmap(const qel::IntRect& bounds, std::span<const CQELColorSpace> spots,
                                      const CQELColorSpace& process) {
  return makeImages(bounds, spots, process, nullptr);
}

}  // namespace tovk
