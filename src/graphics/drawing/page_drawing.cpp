#include "graphics/drawing/page_drawing.h"

#include "document/document.h"
#include "document/pages/page.h"
#include "graphics/color/separation_images.h"
#include "graphics/drawing/annotations.h"
#include "graphics/drawing/page_run.h"
#include "graphics/drawing/raster_bands.h"
#include "graphics/interpreter/color_environment.h"
#include "graphics/interpreter/port_colors.h"
#include "interactive/handler_list.h"
#include "support/files/file_classes.h"
#include "tovk/pd/annotation_handlers.h"

namespace tovk {
namespace {

using graphics::Port;

/* One drawing of a page on a raster port. */
class RasterPage {
 public:
  RasterPage(PDPage page, CQELRasterPort target, const RunOptions& options);
  void draw();

 private:
  bool has(uint32_t flag) const { return options_.flags & flag; }
  bool drawPixels();
  bool simulatesInks() const;
  bool needsPageGroup(const CQELColorSpace& space) const;
  SeparationImages PDPageSetupCompositing();
  bool drawContents(const CQELColorSpace& space);
  void paintComposite(const SeparationImages& inks);

  const PDPage page_;
  const CQELRasterPort target_;
  RunOptions options_;
  const CompiledContentRef content_;
  const graphics::Matrix toDevice_;
  uint32_t walk_;            /* kPDWalk options for scanning the page's resources */
  graphics::IntRect pixels_; /* the area being drawn, in device pixels */
};

/* Whether a client's handler expects to be asked for the drawing layer of each link, even of one that draws
 * nothing. */
bool linkHandlerHasInfo() {
  const PDAnnotHandler* handler = PDGetAnnotHandlerByName(atoms::Link);
  return TOVK_HAS_PROC(handler, GetInfo);
}

RasterPage::RasterPage(PDPage page, CQELRasterPort target, const RunOptions& options)
    : page_(page),
      target_(std::move(target)),
      options_(options),
      content_(PDPageAcquirePDContent(page)),
      toDevice_(target_->state().matrix),
      walk_(options.printing() ? kPDWalkAnnotations | kPDWalkForPrinting : 0) {
  if (!options.printing() && has(kPDDrawAnnotations)) {
    if (!linkHandlerHasInfo() && hasOnlyBareLinks(page))
      options_.flags &= ~kPDDrawAnnotations;
    else
      walk_ = kPDWalkAnnotations;
  }
}

void RasterPage::draw() {
  const bool erases = has(kPDDrawBackground);
  options_.flags &= ~kPDDrawBackground;
  const bool hasGroups = simulatesInks() || content_->IPHasTransparencyCached(walk_);
  const graphics::Rect bounds = options_.bounds.value_or(unboundedRect);
  drawInBands(*target_, options_.fixedPrintList ? bounds : content_->box & bounds, hasGroups,
              [&](const graphics::IntRect& band, const graphics::Rect& area) {
                pixels_ = band;
                options_.bounds = area;
                if (erases) IPEraseToPaperColor(*target_, graphics::rectOf(band), false);
                return drawPixels();
              });
}

/* Draws the page on `pixels_`. Returns false if the client stopped the drawing. */
bool RasterPage::drawPixels() {
  const SeparationImages inks = PDPageSetupCompositing();
  if (inks.images.empty()) return drawContents(PDPageGetOutputIntentSpace(page_));
  const bool goesOn = drawContents({});
  paintComposite(inks);
  return goesOn;
}

bool RasterPage::simulatesInks() const {
  if (has(kPDDrawNeverComposite)) return false;
  if (has(kPDDrawOverprintPreview))
    return content_->IPHasOverprintCached(walk_) || content_->IPHasSpotColorsCached(walk_);
  return options_.printing() && content_->IPHasTransparencyCached(walk_) &&
         content_->IPHasSpotColorsCached(walk_);
}

/* By the standard a page is an isolated group that is composited onto the paper. Returns whether that
 * group is needed; usually painting directly onto the paper gives the same result. A placed page needs it
 * more often, because what lies below it may not be white. */
bool RasterPage::needsPageGroup(const CQELColorSpace& space) const {
  if (options_.printing() && has(kPDDrawNeverComposite)) return false;
  const bool knockout = IPParserGroupIsKnockout(*content_->parser);
  const bool otherFamily = space && space->family != PortBlendSpace(options_.port)->family;
  return ((knockout || otherFamily || has(kPDDrawPlaced)) && content_->IPHasTransparencyCached(walk_)) ||
         content_->hasPaperDependentBlending(walk_);
}

/* Runs the page into options_.port, within a page group that blends in `space` if one is needed. Returns
 * false if the client stopped it. */
bool RasterPage::drawContents(const CQELColorSpace& space) {
  const CQELPort port = options_.port;
  const bool opensGroup = needsPageGroup(space);
  if (opensGroup) {
    IPSetPortColorDefaults(*port);
    port->StartTransparencyGroup(*options_.bounds, space, true, IPParserGroupIsKnockout(*content_->parser));
  }
  const auto endGroup = onExit([&] {
    if (opensGroup) port->EndTransparencyGroup();
  });
  return !PDPageRunContentsAndAnnots(page_, options_).interrupted;
}

/* If inks are simulated, makes one plane per ink and points options_.port at a port that draws into them.
 * Returns the planes; none when the page is drawn directly into the target. */
SeparationImages RasterPage::PDPageSetupCompositing() {
  if (!simulatesInks()) return {};
  CQELColorSpace process = PDPageGetOutputIntentSpace(page_);
  if (!process || process->family != qel::ColorSpace::cmyk)
    process = PDAcquireColorSettings()->GetWorkingSpace(workingCMYK);
  const SeparationImages inks = IPNewCompositeBitmap(pixels_, content_->spotColors(walk_), process);
  if (inks.images.empty()) return inks;
  const CQELRasterPort planes = QELNewCompositePort(inks.images, inks.mask);
  require(static_cast<bool>(planes), err::outOfMemory);
  planes->SetMatrix(toDevice_);
  options_.outputIntentSpace = process;
  options_.port = planes;
  return inks;
}

/* Combines the ink planes, into which options_.port has drawn, and paints the result on the target. */
void RasterPage::paintComposite(const SeparationImages& inks) {
  QELPortAs<qel::RasterPort>(options_.port)->Flush();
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
  /* The client may release the page and close the document in the cancel callback. */
  const DocHold openDocument(page->doc);
  const AcquiredPDPage heldPage(page->doc, page->index);
  /* The page's dictionaries are always waited for, also with kPDDrawWithoutWaiting. */
  const BXFileModeScope waitForBytes(page->doc->file, false, page->doc->file != nullptr);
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
