#include "platform/graphics/ports/flattener.h"

#include "platform/graphics/interfaces.h"
#include "platform/graphics/limits.h"
#include "platform/graphics/raster/raster_port.h"

namespace tovk::graphics {
namespace {

/* A rasterized area is sent in strips of at most this many bytes. */
constexpr int64_t stripBytes = 32 << 20;

ImageRef blank(ColorSpaceRef space, const IntRect& bounds) {
  Image::Parts parts;
  parts.bitsPerPixel = 8 * space->NumComponents();
  parts.space = std::move(space);
  parts.bounds = bounds;
  return Image::make(std::move(parts));
}

/* Composites the image over white paper, using `mask` as its opacity. */
void fade(const Image& image, const Image& mask) {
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
  if (!settings || !compositeSpace || compositeSpace->family > ColorSpace::cmyk ||
      bounds.normalized().empty())
    return {};
  return TAVMake<FlatteningPort>(std::move(settings), std::move(compositeSpace), bounds.normalized());
}

void FlatteningPort::DefineSpotColorPlate(ColorSpaceRef ink) {
  if (!ink || ink->family != ColorSpace::separation || IsSpotColorCs(*ink)) return;
  if (spots_.size() + 5 < mostComponents) spots_.push_back(std::move(ink));
}

bool FlatteningPort::IsSpotColorCs(const ColorSpace& space) {
  return space.family == ColorSpace::separation &&
         std::any_of(spots_.begin(), spots_.end(),
                     [&](const auto& spot) { return spot->colorants == space.colorants; });
}

namespace {

/* Sorts the page's marks at the given resolution, in pixels per unit. Where very many large marks are to be
 * rasterized over each other, lowers `scale` instead of working for minutes. */
PageLayers sortAtAffordableScale(const DisplayListPort& page, const Rect& bounds, double& scale,
                                 const ColorSpaceRef& space, const std::vector<ColorSpaceRef>& spots,
                                 const FlatSettings& settings) {
  constexpr double mostPaintedPixels = 2e9, least = 0.5;
  /* A printer clips to all pixels that a tile touches, but paints an image only on pixels whose center it
   * covers. A tile's images therefore reach beyond it, or a line of what they cover would show. */
  const double margin = settings.tiledArea > 0 ? 1 : 0;
  const auto sorted = [&] {
    const IntRect area = pixelsOf({bounds.x0 * scale - margin, bounds.y0 * scale - margin,
                                   bounds.x1 * scale + margin, bounds.y1 * scale + margin});
    return sortMarks(page, {area, scale, space, spots, settings});
  };
  PageLayers layers = sorted();
  double painted = 0;
  for (const PageLayers::SortedMark& mark : layers.marks)
    if (mark.layer != Layer::above && !mark.box.empty())
      painted += double(mark.box.width()) * mark.box.height();
  if (layers.pictures.empty() || painted <= mostPaintedPixels || scale <= least) return layers;
  scale = std::max(scale * std::sqrt(mostPaintedPixels / painted), least);
  return sorted();
}

/* Replays a layer on the target and restores the target's state. Returns false when the target has an
 * error. */
bool play(const TAVRef<DisplayListPort>& layer, Port& target) {
  if (!layer) return true;
  target.GSave();
  layer->PlayDisplayList(target);
  target.GRestore();
  return !target.HasError();
}

}  // namespace

bool FlatteningPort::ShowPageB(Port& target, TAVProgress* progress) {
  if (GetTAVError()) return false;
  const double area = std::max(bounds_.width() * bounds_.height(), settings_->tiledArea);
  double scale = std::min({std::clamp(settings_->resolution, 36.0f, 2400.0f) / 72.0,
                           std::sqrt(limits::flattenedPixels / area),
                           limits::flattenedSide / std::max(bounds_.width(), bounds_.height())});
  const PageLayers layers = sortAtAffordableScale(*this, bounds_, scale, space_, spots_, *settings_);

  /* Clip to `bounds_`, which may be only one tile of the page. The recording holds the whole page, so
   * without the clip its opaque marks would cover the images sent for other tiles. */
  target.GSave();
  const auto restore = onExit([&] { target.GRestore(); });
  target.NewPath();
  target.Rectangle(bounds_.x0, bounds_.y0, bounds_.x1, bounds_.y1);
  target.Clip();
  target.NewPath();
  if (!play(layers.below, target)) return false;

  const int inks = space_->NumColorComponents() + 1 + static_cast<int>(spots_.size());
  const int64_t bytes =
      settings_->maxImageSize > 0 ? std::min(settings_->maxImageSize, stripBytes) : stripBytes;
  double done = 0, all = 0;
  for (const IntRect& picture : layers.pictures) all += double(picture.width()) * picture.height();
  for (const IntRect& picture : layers.pictures) {
    const int height =
        static_cast<int>(std::clamp<int64_t>(bytes / (int64_t{picture.width()} * inks), 1, picture.height()));
    for (int top = picture.y0; top < picture.y1; top += height) {
      const IntRect strip{picture.x0, top, picture.x1, std::min(top + height, picture.y1)};
      if (!sendPicture(target, layers, strip, scale)) return false;
      done += double(strip.width()) * strip.height();
      if (progress && !progress->Update(static_cast<float>(done / all), 0, 0)) return false;
    }
  }
  return play(layers.above, target);
}

bool FlatteningPort::sendPicture(Port& target, const PageLayers& layers, const IntRect& box, double scale) {
  const std::vector<IntRect> outline = settings_->clipsPictures ? layers.outlineOf(box) : std::vector{box};
  if (outline.empty()) return true;
  ImageList plates = {blank(space_, box)};
  for (const ColorSpaceRef& spot : spots_) plates.push_back(blank(spot, box));
  const ImageRef mask = blank(ColorSpace::device(ColorSpace::gray), box);
  const TAVRef<RasterPort> port = RasterPort::makeComposite(plates, mask);
  if (!port) return false;
  port->SetMatrix({scale, 0, 0, scale, 0, 0});
  layers.pictured->PlayDisplayList(*port);
  const int32_t error = port->GetTAVError().GetID();
  if (error == err::tooComplex)
    keepError([] { BXRaise(err::tooComplex); });
  else if (port->HasError())
    return false;
  for (const ImageRef& plate : plates) fade(*plate, *mask);

  PaintRef picture = CompositePaint::make(plates);
  if (plates.size() == 1) picture = ImagePaint::make(plates[0], {}, 0);
  if (settings_->events)
    if (const TAVRef<DisplayListPort> trapping = settings_->events->NewTrappingDataPort(0, *picture))
      layers.picturedIn(box)->PlayDisplayList(*trapping);
  target.GSave();
  target.Concat({1 / scale, 0, 0, 1 / scale, 0, 0});
  target.SetColorServer(picture, {}, false);
  target.NewPath();
  for (const IntRect& part : outline) target.Rectangle(part.x0, part.y0, part.x1, part.y1);
  target.Fill();
  target.GRestore();
  return !target.HasError();
}

TAVRef<FlatteningPort> FlatteningPortManager::GetFlatteningPortForCurrentTile() const {
  /* The factory is looked up by name, since a client may have replaced it. */
  const auto* factory = TAVGet<QELFlatteningPortInterface>();
  if (!factory) return {};
  const Rect all = bounds_.normalized();
  if (settings_) settings_->tiledArea = all.width() * all.height();
  const double width = all.width() / columns_, height = all.height() / rows_;
  const int column = tile_ % columns_, row = tile_ / columns_;
  return factory->NewFlatPort(settings_, space_,
                              {all.x0 + column * width, all.y0 + row * height, all.x0 + (column + 1) * width,
                               all.y0 + (row + 1) * height});
}

}  // namespace tovk::graphics
