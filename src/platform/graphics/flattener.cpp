/*
 * Rasterizes a page and draws it on another port as images, one for the process colors and one for
 * each spot ink. ShowPageB cuts the page into horizontal strips to bound memory; for each strip,
 * sendStrip plays the whole content into fresh plates, blends them with paper and draws them. Spot
 * inks must be defined before ShowPageB, because each strip gets its plates from that list. A
 * manager can divide the bounds into tiles and make a port for the current one.
 */
#include "platform/graphics/flattener.h"

#include "platform/graphics/raster_port.h"

namespace tovk::graphics {
namespace {

// An upper limit: a larger maxImageSize in the settings does not raise it.
constexpr int64_t stripBytes = 32 << 20;

ImageRef blank(ColorSpaceRef space, const IntRect& bounds) {
  Image::Parts parts;
  // The components are counted before the space is moved away on the next line.
  parts.bitsPerPixel = 8 * space->components();
  parts.space = std::move(space);
  parts.bounds = bounds;
  return Image::make(std::move(parts));
}

/* Puts the picture on paper: what is not opaque grows light. */
void fade(const Image& image, const Image& mask) {
  // Paper is full light, 255, in the families up to rgb, and no ink, 0, in the others. This relies
  // on the order of the enumerators.
  const ColorSpace::Family family = image.parts.space->family;
  const int paper = family <= ColorSpace::rgb ? 255 : 0, n = image.components();
  for (int y = image.parts.bounds.y0; y < image.parts.bounds.y1; ++y) {
    uint8_t* pixel = image.row(y);
    const uint8_t* alpha = mask.row(y);
    for (int x = 0; x < image.width(); ++x, pixel += n)
      for (int c = 0; c < n && alpha[x] != 255; ++c)
        pixel[c] = static_cast<uint8_t>(paper + times(pixel[c], alpha[x]) - times(paper, alpha[x]));
  }
}

}  // namespace

TAVRef<FlatteningPort> FlatteningPort::make(FlatSettingsRef settings, ColorSpaceRef compositeSpace,
                                            const Rect& bounds) {
  // The order of the families matters here too: all those after cmyk are refused.
  if (!settings || !compositeSpace || compositeSpace->family > ColorSpace::cmyk ||
      bounds.normalised().empty())
    return {};
  return TAVMake<FlatteningPort>(std::move(settings), std::move(compositeSpace), bounds.normalised());
}

void FlatteningPort::DefineSpotColorPlate(ColorSpaceRef ink) {
  if (!ink || ink->family != ColorSpace::separation || IsSpotColorCs(*ink)) return;
  // At most mostComponents - 5 inks are kept; further ones are dropped silently.
  if (spots_.size() + 5 < mostComponents) spots_.push_back(std::move(ink));
}

bool FlatteningPort::IsSpotColorCs(const ColorSpace& space) {
  return space.family == ColorSpace::separation &&
         std::any_of(spots_.begin(), spots_.end(),
                     [&](const auto& spot) { return spot->colorants == space.colorants; });
}

bool FlatteningPort::ShowPageB(Port& target, TAVProgress* progress) {
  // PDF units are 1/72 inch, so a resolution of 144 gives 2 pixels per unit.
  const double scale = std::clamp(settings_->resolution, 36.0f, 2400.0f) / 72;
  const IntRect page =
      pixelsOf({bounds_.x0 * scale, bounds_.y0 * scale, bounds_.x1 * scale, bounds_.y1 * scale});
  // The 1 is the mask. With 4 color components, two spots and 1000 pixels, a row takes 7000 bytes,
  // so a strip of 32 MiB has 4793 rows.
  const int64_t rowBytes =
      int64_t{page.width()} * (space_->colorComponents() + 1 + static_cast<int>(spots_.size()));
  const int64_t bytes =
      settings_->maxImageSize > 0 ? std::min(settings_->maxImageSize, stripBytes) : stripBytes;
  const int height =
      static_cast<int>(std::clamp<int64_t>(bytes / std::max<int64_t>(rowBytes, 1), 1, page.height()));
  for (int top = page.y0; top < page.y1; top += height) {
    if (!sendStrip(target, {page.x0, top, page.x1, std::min(top + height, page.y1)}, scale)) return false;
    // The last strip may reach past the page, hence the limit of 1 below.
    const float done = static_cast<float>(top + height - page.y0) / static_cast<float>(page.height());
    if (progress && !progress->Update(std::min(done, 1.0f), 0, 0)) return false;
  }
  return true;
}

bool FlatteningPort::sendStrip(Port& target, const IntRect& strip, double scale) const {
  ImageList plates = {blank(space_, strip)};
  for (const ColorSpaceRef& spot : spots_) plates.push_back(blank(spot, strip));
  const ImageRef mask = blank(ColorSpace::device(ColorSpace::gray), strip);
  const TAVRef<RasterPort> port = RasterPort::makeComposite(plates, mask);
  if (!port) return false;
  port->SetMatrix({scale, 0, 0, scale, 0, 0});
  Play(*port);
  // Checked before the target is touched, so a strip that failed to rasterize draws nothing.
  if (port->GetTAVError()) return false;

  // Keeps the overprint setting from outliving the strip.
  target.GSave();
  for (const ImageRef& plate : plates) {
    fade(*plate, *mask);
    target.SetOverPrint(plate != plates[0]); /* each ink leaves the others alone */
    // The matrix undoes the scale, which returns pixels to page units.
    target.DrawImage(plate, {1 / scale, 0, 0, 1 / scale, 0, 0}, 0);
  }
  target.GRestore();
  return !target.GetTAVError();
}

TAVRef<FlatteningPort> FlatteningPortManager::GetFlatteningPortForCurrentTile() const {
  const Rect all = bounds_.normalised();
  const double width = all.width() / columns_, height = all.height() / rows_;
  // Tiles are numbered row by row: with 3 columns, tile 5 is column 2 of row 1.
  const int column = tile_ % columns_, row = tile_ / columns_;
  return FlatteningPort::make(settings_, space_,
                              {all.x0 + column * width, all.y0 + row * height, all.x0 + (column + 1) * width,
                               all.y0 + (row + 1) * height});
}

}  // namespace tovk::graphics
