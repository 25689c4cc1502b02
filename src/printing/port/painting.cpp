/* Paints a path or text according to the current color and mask: directly, as an image, or as one image
 * per colorant of a flattened region. */
#include <algorithm>

#include "frame/bindings/qel.h"
#include "graphics/interpreter/port_colors.h"
#include "platform/graphics/paints/replay_paint.h"
#include "printing/port/color/color_setting.h"
#include "printing/port/color/color_spaces.h"
#include "printing/port/images/image_emission.h"
#include "printing/port/print_port.h"
#include "printing/port/shadings/shadings.h"
#include "printing/port/trapping.h"

namespace tovk {
namespace {

using graphics::CompositePaint;
using graphics::ImagePaint;
using graphics::PaintRef;

bool isInvisible(const PaintRef& paint) {
  if (paint && paint->type == graphics::Paint::pattern)
    return isInvisible(static_cast<const graphics::PatternPaint&>(*paint).parts.underlying);
  return paint && paint->type != graphics::Paint::composite && paint->space && paint->space->marksNothing();
}

/* Whether the current color is a shading that must be emulated, by a pattern whose single cell covers the
 * clip. */
bool colorIsEmulatedShading(const PDPSPrintPortImpl& port) {
  const PaintRef& color = port.state().color;
  return isShading(color) && !port.trappingProxy && !port.written().colorForbidden &&
         isEmulated(port, static_cast<const graphics::Shading&>(*color));
}

bool hasNoInk(const graphics::ImageRef& plate) {
  for (int y = plate->parts.bounds.y0; y < plate->parts.bounds.y1; ++y) {
    const uint8_t* row = plate->row(y);
    if (std::any_of(row, row + plate->width(), [](uint8_t tint) { return tint != 0; })) return false;
  }
  return true;
}

TAVRef<CompositePaint> withoutBlankPlates(const CompositePaint& picture) {
  graphics::ImageList plates = picture.images;
  plates.erase(std::remove_if(plates.begin() + 1, plates.end(), hasNoInk), plates.end());
  return QELNewCompositeServer(std::move(plates));
}

/* Writes PostScript that makes the clip empty on some printers. If `known` is true, those are the printers
 * that have all spot colorants of `picture`; if false, those that lack one. `picture` holds a process
 * color image, then one image per spot colorant. */
void clipAwayIfInksKnown(PSOutput& out, const CompositePaint& picture, bool known) {
  out.write("[");
  for (size_t i = 1; i < picture.images.size(); ++i)
    out.print("%S", picture.images[i]->parts.space->colorants[0].text());
  out.print("] knownColorants? %s{pdf_clipaway} if\n", known ? "" : "not ");
}

}  // namespace

void PDPSPrintPortImpl::markPlates(const std::function<void()>& mark, std::string_view untouched) {
  if (!job.plates.onHost()) return mark();
  forEachPlate(job, [&](size_t plate) {
    const PlateStatus status = plateStatusOf(written().color.plateStates[plate], *this);
    if (status == PlateStatus::untouched) return out.write(untouched);
    if (status == PlateStatus::knocksOut && !written().colorForbidden) out.print("1 sg\n");
    mark();
  });
}

/* Returns the image of an image paint, placed in user space; nullopt for any other paint. */
std::optional<PlacedImage> PDPSPrintPortImpl::placedImage(const PaintRef& paint,
                                                          const Matrix& toDevice) const {
  if (!paint || paint->type != graphics::Paint::image) return std::nullopt;
  const auto& image = static_cast<const ImagePaint&>(*paint);
  const uint32_t flags = image.flags & ImagePaint::interpolate ? imageInterpolated : 0u;
  return PlacedImage{image.picture, image.matrix * toUser(toDevice), flags};
}

void PDPSPrintPortImpl::paintStencil(const PlacedImage& stencil) {
  std::optional<SavedPortState> saved;
  if (colorIsEmulatedShading(*this)) {
    const graphics::IntRect& box = stencil.image->parts.bounds;
    saved.emplace(*this);
    clipToRect(*this, stencil.toUser.map(Rect{1.0 * box.x0, 1.0 * box.y0, 1.0 * box.x1, 1.0 * box.y1}));
  }
  selectColor(*this);
  EmitImage(*this, stencil);
}

void PDPSPrintPortImpl::paintImage(const PlacedImage& image, const std::optional<PlacedImage>& mask) {
  if (!image.toUser.inverse() || (mask && !mask->toUser.inverse())) return;
  if (image.flags & imageIsStencil) return paintStencil(image);
  if (written().colorForbidden) return;
  const SavedPortState saved(*this); /* restores the color space, which writing an image changes */
  if (mask)
    EmitMaskedImage(*this, image, *mask);
  else
    EmitImage(*this, image);
}

void PDPSPrintPortImpl::DrawImage(graphics::ImageRef image, const Matrix& toUser, uint32_t imageFlags) {
  if (!image || !canMark()) return;
  guarded([&] {
    const PlacedImage given{image, toUser, imageFlags};
    if (!(imageFlags & imageIsStencil))
      return paintImage(given, placedImage(state().mask, state().maskMatrix));
    if (const auto colors = placedImage(state().color, state().colorMatrix))
      return paintImage(*colors, given);
    if (!isInvisible(state().color)) paintImage(given, std::nullopt);
  });
}

void PDPSPrintPortImpl::paintImagePaint(MarkingOp& op) {
  const PlacedImage image = *placedImage(state().color, state().colorMatrix);
  const std::optional<PlacedImage> mask = placedImage(state().mask, state().maskMatrix);
  if (mask) return paintImage(image, mask);
  const SavedPortState saved(*this);
  op.Clip();
  paintImage(image, std::nullopt);
}

/* Paints the process color image, then overprints the image of each spot colorant. */
void PDPSPrintPortImpl::paintParts(MarkingOp& op, const CompositePaint& composite,
                                   const Matrix& paintToUser) {
  for (size_t i = 0; i < composite.images.size(); ++i) {
    const SavedPortState saved(*this);
    SetOverPrint(i > 0);
    SetColorServer(composite.GetPaintServerFromComposite(i), paintToUser, false);
    paintImagePaint(op);
  }
}

/* Paints a CompositePaint: a flattened region that consists of one process color image and one image per
 * spot colorant. A device that lacks a colorant would paint that colorant's image opaquely over the
 * others, so such a device gets a single image converted to process colors. */
void PDPSPrintPortImpl::paintComposite(MarkingOp& op) {
  const TAVRef<CompositePaint> inked = withoutBlankPlates(static_cast<const CompositePaint&>(*state().color));
  const CompositePaint& composite = *inked;
  const Matrix paintToUser = toUser(state().colorMatrix);
  if (composite.images.size() == 1 || (!job.plates.empty() && !job.params.spotToProcess))
    return paintParts(op, composite, paintToUser);
  const bool printerChooses = out.level() >= 3 && !job.params.spotToProcess;
  if (printerChooses) {
    const SavedPortState saved(*this);
    clipAwayIfInksKnown(out, composite, false);
    paintParts(op, composite, paintToUser);
  }
  const SavedPortState saved(*this);
  if (printerChooses) clipAwayIfInksKnown(out, composite, true);
  SetColorServer(QELNewImageServer(composite.ConvertCompositeToProcess(), {}, 0), paintToUser, false);
  paintImagePaint(op);
}

/* Clips to the shape of `op` and fills the clip with the current color, a shading. This is cheaper than
 * emulating the shading by a pattern whose cell is as large as the clip. */
void PDPSPrintPortImpl::paintThroughClip(MarkingOp& op) {
  const PaintRef shading = state().color;
  const Matrix paintToDevice = state().colorMatrix;
  const SavedPortState saved(*this);
  op.Clip();
  NewPath();
  SetMatrix(paintToDevice);
  paintShading(*this, static_cast<const graphics::Shading&>(*shading), ShadingUse::pattern);
}

void PDPSPrintPortImpl::Paint(MarkingOp& op) {
  auto endPath = onExit([this] { NewPath(); });
  if (!canMark()) return;
  const PaintRef color = state().color;
  if (isInvisible(color)) return;
  if (color && color->type == graphics::Paint::image) {
    withTrappingHints(*this, *color, [&] { paintImagePaint(op); });
  } else if (color && color->type == graphics::Paint::composite) {
    withTrappingHints(*this, *color, [&] { paintComposite(op); });
  } else if (std::optional<PlacedImage> stencil = placedImage(state().mask, state().maskMatrix)) {
    stencil->flags |= imageIsStencil;
    paintImage(*stencil, std::nullopt);
  } else if (colorIsEmulatedShading(*this) && op.clipsExactly()) {
    paintThroughClip(op);
  } else {
    selectColor(*this);
    op.Mark();
  }
}

}  // namespace tovk
