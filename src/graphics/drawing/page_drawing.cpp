#include "graphics/drawing/page_drawing.h"

#include "document/document.h"
#include "graphics/color/separation_images.h"
#include "graphics/drawing/annotations.h"
#include "graphics/drawing/page_run.h"
#include "graphics/interpreter/color_environment.h"
#include "graphics/interpreter/port_colors.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

using graphics::Port;

class RasterPage {
 public:
  RasterPage(PDPage page, CQELRasterPort target, const RunOptions& options);
  void draw();

 private:
  bool has(uint32_t flag) const { return options_.flags & flag; }
  void clipToPixels(Port& port) const;
  bool simulatesInks() const;
  bool needsPageGroup(const CQELColorSpace& space) const;
  void drawInto(const CQELPort& port);
  void drawThroughInks();
  void paintComposite(const SeparationImages& inks);

  const PDPage page_;
  const CQELRasterPort target_;
  RunOptions options_;
  const ContentRef content_;
  const graphics::Matrix toDevice_;
  uint32_t walk_;            /* kPDWalk options for scanning the page's resources */
  graphics::IntRect pixels_; /* the area to draw, in device pixels */
};

graphics::Rect areaOf(const graphics::IntRect& pixels) {
  return {1.0 * pixels.x0, 1.0 * pixels.y0, 1.0 * pixels.x1, 1.0 * pixels.y1};
}

bool IPParserGroupIsKnockout(const IPParser& parser) {
  const KelObj group = dictOf(parser.owner(), atoms::Group);
  return nameOf(group, atoms::S) == atoms::Transparency &&
         asBoolean(entryOf(group, atoms::K)).value_or(false);
}

RasterPage::RasterPage(PDPage page, CQELRasterPort target, const RunOptions& options)
    : page_(page),
      target_(std::move(target)),
      options_(options),
      content_(PDPageAcquirePDContent(page)),
      toDevice_(target_->state().matrix),
      walk_(options.printing() ? kPDWalkAnnotations | kPDWalkForPrinting : 0) {
  if (!options.printing() && has(kPDDrawAnnotations)) {
    if (hasOnlyBareLinks(page))
      options_.flags &= ~kPDDrawAnnotations;
    else
      walk_ = kPDWalkAnnotations;
  }
  constexpr double roundingError = 0.01; /* in pixels; allows for the rounding of 16.16 matrices */
  const graphics::Rect area = content_->box & options.bounds.value_or(unboundedRect);
  if (!area.empty())
    pixels_ = graphics::pixelsOf(outset(toDevice_.map(area), -roundingError)) & target_->state().clip.box;
}

/* Clips to whole pixels, so that separately drawn parts of a page join without a seam. */
void RasterPage::clipToPixels(Port& port) const {
  port.SetMatrix({});
  clipToRect(port, areaOf(pixels_));
  port.SetMatrix(toDevice_);
}

void RasterPage::draw() {
  if (pixels_.empty()) return;
  options_.bounds = unmapBounds(areaOf(pixels_), toDevice_);
  target_->GSave();
  const auto restore = onExit([&] {
    target_->GRestore();
    target_->Flush();
  });
  clipToPixels(*target_);
  if (has(kPDDrawBackground)) IPEraseToPaperColor(*target_, areaOf(pixels_), false);
  options_.flags &= ~kPDDrawBackground;
  if (simulatesInks()) {
    drawThroughInks();
  } else {
    drawInto(target_);
  }
}

bool RasterPage::simulatesInks() const {
  if (has(kPDDrawNeverComposite)) return false;
  if (has(kPDDrawOverprintPreview))
    return content_->IPHasOverprintCached(walk_) || content_->IPHasSpotColorsCached(walk_);
  return options_.printing() && content_->IPHasTransparencyCached(walk_) &&
         content_->IPHasSpotColorsCached(walk_);
}

/* By the standard a page is an isolated group that is composited onto the paper. Returns whether that
 * group is needed; usually painting directly onto the paper gives the same result. */
bool RasterPage::needsPageGroup(const CQELColorSpace& space) const {
  if (options_.printing() && has(kPDDrawNeverComposite)) return false;
  const bool knockout = IPParserGroupIsKnockout(*content_->parser);
  const bool otherFamily = space && space->family != PortBlendSpace(options_.port)->family;
  return ((knockout || otherFamily) && content_->IPHasTransparencyCached(walk_)) ||
         content_->hasPaperDependentBlending(walk_);
}

void RasterPage::drawInto(const CQELPort& port) {
  options_.port = port;
  const CQELColorSpace space =
      port == CQELPort(target_) ? PDPageGetOutputIntentSpace(page_) : CQELColorSpace();
  const bool opensGroup = needsPageGroup(space);
  if (opensGroup) {
    IPSetPortColorDefaults(*port);
    port->StartTransparencyGroup(*options_.bounds, space, true, IPParserGroupIsKnockout(*content_->parser));
  }
  const auto endGroup = onExit([&] {
    if (opensGroup) port->EndTransparencyGroup();
  });
  PDPageRunContentsAndAnnots(page_, options_);
}

/* Renders the page into one plane per ink, then composites the planes into the target. */
void RasterPage::drawThroughInks() {
  CQELColorSpace process = PDPageGetOutputIntentSpace(page_);
  if (!process || process->family != qel::ColorSpace::cmyk)
    process = PDAcquireColorSettings()->GetWorkingSpace(workingCMYK);
  const SeparationImages inks = IPNewCompositeBitmap(pixels_, content_->spotColors(walk_), process);
  if (inks.images.empty()) return drawInto(target_);
  const CQELRasterPort planes = QELNewCompositePort(inks.images, inks.mask);
  require(static_cast<bool>(planes), err::outOfMemory);
  planes->SetMatrix(toDevice_);
  options_.outputIntentSpace = process;
  drawInto(planes);
  planes->Flush();
  paintComposite(inks);
}

void RasterPage::paintComposite(const SeparationImages& inks) {
  const CQELPaint colors = QELNewCompositeServer(inks.images);
  const CQELPaint opacity = QELNewImageServer(inks.mask, {}, 0);
  require(colors && opacity, err::outOfMemory);
  IPSetPortColorDefaults(*target_);
  target_->SetMatrix({});
  target_->SetAlphaServer(opacity, {}, false);
  target_->SetColorServer(colors, {}, false);
  target_->Rectangle(pixels_.x0, pixels_.y0, pixels_.x1, pixels_.y1);
  if (PortBlendSpace(target_)->family == qel::ColorSpace::cmyk && !has(kPDDrawConvertComposite)) {
    target_->SourceCopy();
  } else {
    target_->Fill();
  }
  options_.port = target_;
  checkPortError(page_->doc, options_);
}

}  // namespace

void PDPageDrawContentsCore(PDPage page, RunOptions options) {
  PDPageCheckValid(page);
  if (!options.port) return;
  const bool notifies = options.flags & kPDDrawNotifyChange;
  if (notifies) PDPageNotifyContentsDidChangeEx(page, true);
  if (const CQELRasterPort raster = QELPortAs<qel::RasterPort>(options.port)) {
    RasterPage(page, raster, options).draw();
  } else {
    PDPageRunContentsAndAnnots(page, options);
  }
  if (notifies) PDPageNotifyContentsDidChangeEx(page, true);
}

}  // namespace tovk
