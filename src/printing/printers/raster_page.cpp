/*
 * Draws one page of a print job on the printer's port, placed on the printable area of the paper.
 * PrinterPage settles the geometry and the question of fixed watermarks in its constructor, and
 * render then chooses direct drawing, the flattener or pixel bands. All three routes go through
 * draw, which watches for an abort, and differ in the port they give it. The flattened and banded
 * routes hold back an error code from unlessDamaged until the partial result has been sent to the
 * printer.
 */
#include "printing/printers/raster_page.h"

#include "document/document.h"
#include "frame/bindings/qel_records.h"
#include "graphics/color/color_settings.h"
#include "graphics/drawing/page_drawing.h"
#include "graphics/error_codes.h"
#include "graphics/interpreter/bounds.h"
#include "graphics/interpreter/port_colors.h"
#include "interactive/annotations/appearance.h"
#include "printing/error_codes.h"
#include "printing/job/print_to_file.h"
#include "printing/pages/page.h"
#include "printing/port/color/device_space.h"
#include "tovk/pd/annotations.h"
#include "tovk/pd/color.h"

namespace tovk {
namespace {

using graphics::IntRect;
using graphics::Matrix;
using graphics::Rect;

// In a matrix product the left factor applies first, so multiplying by a scaling on the right
// scales what is already mapped.
Matrix scaling(double x, double y) { return {x, 0, 0, y, 0, 0}; }
Matrix translation(double x, double y) { return {1, 0, 0, 1, x, y}; }

struct PageGeometry {
  Matrix toDevice;
  Rect page;    /* the printable part of the page, in its user space */
  Rect pixels;  /* what can be marked, in device pixels: the same, or all that is printable */
  Rect visible; /* the area of `pixels`, in the page's user space */
};

/* Computes the page-to-device mapping: applies Rotate, turns the page to the paper's orientation, fits it
 * and centers it on the printable area. */
PageGeometry WinPageGeometry(const printer::Printer& printer, PDPage page, PageFit fit,
                             bool marksWholeSheet) {
  BXFixedRect cropBox;
  BXFixedMatrix flipped;
  PDPageGetCropBox(page, &cropBox);
  PDPageGetFlippedMatrix(page, &flipped);
  // Maps user space to points: a user unit of 2 at a scale of 50 percent gives 1.
  const double unit = PDPageGetUserUnitSize(page) * printer.settings().scale / 100.0;
  Matrix matrix = toMatrix(flipped) * scaling(unit, unit);
  // Reads the current matrix at each call, so the result changes with every step below.
  const auto placed = [&] { return matrix.map(toRect(cropBox).normalized()); };

  const printer::Capabilities& device = printer.capabilities();
  const double width = device.paper.printable.width(), height = device.paper.printable.height();
  // A square counts as upright. A 612 by 792 page on a 792 by 612 area differs in orientation, so
  // it is turned by mapping (x, y) to (y, -x). The negative coordinates do no harm, because the
  // translation below moves the page into place.
  if ((placed().width() <= placed().height()) != (width <= height))
    matrix = matrix * Matrix{0, -1, 1, 0, 0, 0};
  // Measured after the turn. For a 612 by 792 page on a 576 by 756 area the ratios are 0.941 and
  // 0.955, and the smaller one keeps the whole page visible. With shrinkOrExpand this also cancels
  // the scale from the settings.
  const double fitting = std::min(width / placed().width(), height / placed().height());
  if (fit == PageFit::shrinkOrExpand || (fit == PageFit::shrink && fitting < 1))
    matrix = matrix * scaling(fitting, fitting);

  const Matrix toPixels = scaling(device.xDPI / 72.0, device.yDPI / 72.0);
  matrix = matrix * toPixels;
  const Rect printable = toPixels.map(Rect{0, 0, width, height});
  // Truncation keeps the margin a whole number of pixels: 4701 pixels on 4800 leave 49.5 on each
  // side and start at 49. A page that is too large gets a negative margin and loses about as much
  // on both sides.
  matrix = matrix * translation(std::trunc((printable.width() - placed().width()) / 2) - placed().x0,
                                std::trunc((printable.height() - placed().height()) / 2) - placed().y0);
  const Rect inPage = placed() & printable, pixels = marksWholeSheet ? printable : inPage;
  return {matrix, unmapBounds(inPage, matrix), pixels, unmapBounds(pixels, matrix)};
}

bool WinIsFaxPrinter(const WinPrintRec& job) {
  return modelContains(job, "WinFax") && !modelContains(job, "Photo");
}

int bandBitsPerPixel(const WinPrintRec& job) {
  // The search is case-sensitive, hence three spellings. A name that mentions color keeps a 1-bit
  // device at 24 bits, unless the settings ask for monochrome or it is a fax printer.
  const bool saysColor =
      modelContains(job, "Color") || modelContains(job, "COLOR") || modelContains(job, "color");
  const bool black = job.printer->capabilities().bitsPerPixel == 1 && !saysColor;
  return job.printer->settings().monochrome || black || WinIsFaxPrinter(job) ? 8 : 24;
}

/* Dithers an 8-bit gray image to 1 bit per pixel. */
CQELImage dithered(const graphics::Image& gray) {
  const IntRect& bounds = gray.parts.bounds;
  const CQELImage result = QELNewImage({.space = gray.parts.space, .bounds = bounds, .bitsPerPixel = 1});
  require(static_cast<bool>(result), err::outOfMemory);
  std::vector<uint8_t> ink;
  for (int y = bounds.y0; y < bounds.y1; ++y) {
    // The row number is not counted from the top of the band, so it runs on from one band to the
    // next.
    printer::dither(gray.row(y), bounds.width(), y, ink);
    // The dither sets a bit for ink, but in the gray space a 1 is white, so the bits are inverted.
    std::ranges::transform(ink, result->row(y), std::bit_not<uint8_t>());
  }
  return result;
}

class PrinterPage {
 public:
  PrinterPage(WinPrintRec& job, PDPage page, const RasterPageOptions& options)
      : job_(job),
        page_(page),
        options_(options),
        hasFixedPrint_(options.flags & kPDDrawAnnotations && hasFixedPrint(page)),
        geometry_(WinPageGeometry(*job.printer, page, options.fit, hasFixedPrint_)),
        device_(job.printer->port()) {}

  void render() {
    if (geometry_.pixels.empty()) return;
    device_->GSave();
    // Runs on errors too, so that this page's clip and matrix do not stay on the port.
    const auto restore = onExit([&] { device_->GRestore(); });
    // Must come before Concat, since the rectangle is in device pixels.
    clipToRect(*device_, geometry_.pixels);
    if (job_.imageMode || WinIsFaxPrinter(job_)) {
      WinRenderBanded();
    } else {
      device_->Concat(geometry_.toDevice);
      if (needsFlattening())
        flatten();
      else
        draw(device_, options_.flags);
    }
    require(!device_->HasError(), err::drawingFailed);
  }

 private:
  bool simulatesOverprint() const { return options_.flags & kPDDrawOverprintPreview; }
  bool needsFlattening() const {
    return PDPageHasTransparency(page_, true) || (simulatesOverprint() && PDPageHasOverprint(page_));
  }

  /* Draws the page into `port`, whose user space must be the page's. */
  void draw(const CQELPort& port, uint32_t flags) {
    // The bounds cover the whole printable area if there are fixed watermarks, which may lie
    // outside the page.
    RunOptions run = {.port = port, .flags = flags, .bounds = geometry_.visible};
    run.callbacks.cancelProc = [](void* job) -> BXBool {
      return WinCallAbortProc(*static_cast<WinPrintRec*>(job));
    };
    run.callbacks.cancelData = &job_;
    run.ocContext = job_.ocContext.get();
    if (hasFixedPrint_) {
      const printer::Capabilities& device = job_.printer->capabilities();
      const printer::Paper& paper = device.paper;
      // Maps device pixels, with y down from the printable corner, to points on the sheet with y
      // up. At 600 dpi, with a printable corner at (18, 18) on paper 792 high, pixel (0, 0) goes
      // to (18, 774) and pixel (0, 600) to (18, 702).
      const Matrix toSheet = {72.0 / device.xDPI,
                              0,
                              0,
                              -72.0 / device.yDPI,
                              paper.printable.x0,
                              paper.height - paper.printable.y0};
      placeOnSheet(run, geometry_.page, {paper.width, paper.height}, geometry_.toDevice * toSheet);
    }
    PDPageDrawContentsCore(page_, run);
    // Checked before the port's error, so an abort is reported as such even if it left the port in
    // error.
    require(!job_.aborted, err::userCanceled);
    require(!port->HasError(), err::drawingFailed);
  }

  void flatten() {
    constexpr float pictureDPI = 300;
    constexpr uint32_t usualLevel = 75;
    const CQELFlatSettings settings = QELNewFlatSettings();
    require(static_cast<bool>(settings), err::flatteningFailed);
    // The resolution is relative to user space, so it follows the page's scale: at half size, 150
    // per 72 units gives 300 dpi on paper.
    const double pointsPerUnit = geometry_.toDevice.scale() * 72 / job_.printer->capabilities().xDPI;
    settings->resolution = static_cast<float>(pictureDPI * pointsPerUnit);
    settings->options |= graphics::FlatSettings::strokesAsOutlines;
    if (options_.quality == 1) settings->options |= graphics::FlatSettings::allPictures;
    settings->complexRegionMarks = complexityOf(flattenerLevelOf(options_.quality, usualLevel));
    // Overprint is a matter of inks, so simulating it takes a CMYK space.
    const CQELColorSpace space = simulatesOverprint() ? PDAcquireColorSettings()->GetWorkingSpace(workingCMYK)
                                                      : newStandardSpace(qel::ColorSpace::rgb);
    const CQELFlatteningPort recording = QELNewFlatPort(settings, space, geometry_.visible);
    require(static_cast<bool>(recording), err::flatteningFailed);
    const BXErrorCode failure = unlessDamaged([&] { draw(recording, options_.flags); });
    // Replays the recording, which is in user space, through the matrix that render has put on the
    // printer's port. Until then nothing has been drawn there.
    require(recording->ShowPageB(*device_, nullptr), err::flatteningFailed);
    raiseIf(failure); /* now that a page that is too complex shows what was drawn of it */
    require(!recording->HasError(), err::drawingFailed);
  }

  /* Returns the height of a band in pixel rows: as many whole inches as fit the memory budget, but at
   * least one inch. */
  int bandRows(const IntRect& area, int bitsPerPixel, int rowsPerInch) const {
    constexpr size_t largestBand = 45 << 20;
    constexpr int bitsForGroups = 40;
    const size_t budget = std::min(BXGetAvailableMemory() / 5 * 4, largestBand);
    const int bits =
        bitsPerPixel + (PDPageHasTransparency(page_, true) || simulatesOverprint() ? bitsForGroups : 0);
    // For 2400 pixels at 300 dpi and 24 bits, an inch takes 300 * 7200 = 2160000 bytes, so with
    // ample memory 21 inches fit. The extra bits for groups reduce that to 8. The minimum of 1
    // keeps the divisor above zero for very narrow areas.
    const size_t bytesPerInch =
        static_cast<size_t>(std::max(area.width() / 8, 1)) * static_cast<size_t>(bits * rowsPerInch);
    return static_cast<int>(std::max<size_t>(budget / bytesPerInch, 1)) * rowsPerInch;
  }

  void WinRenderBanded() {
    const Resolution render = WinChooseRenderResolution(job_);
    const printer::Capabilities& device = job_.printer->capabilities();
    // From device pixels to band pixels: 0.5 for a 600 dpi device rendered at 300. The factor 1.0
    // prevents an integer division, which would give 0.
    const Matrix toBands = scaling(1.0 * render.x / device.xDPI, 1.0 * render.y / device.yDPI);
    const IntRect area = graphics::pixelsOf(toBands.map(geometry_.pixels));
    const int bits = bandBitsPerPixel(job_);
    int rows = bandRows(area, bits, render.y);
    const CQELColorSpace space = newStandardSpace(bits <= 8 ? qel::ColorSpace::gray : qel::ColorSpace::rgb);
    BXErrorCode failure = 0; /* a page that is too complex shows what was drawn of it */
    for (int top = area.y0; top < area.y1;) {
      const IntRect bounds = {area.x0, top, area.x1, std::min(top + rows, area.y1)};
      const CQELImage pixels = QELNewImage({.space = space, .bounds = bounds, .bitsPerPixel = bits});
      const CQELRasterPort band = pixels ? QELNewImagePort(pixels) : CQELRasterPort();
      if (!band) {
        /* Forget the failure, and try again with a band that is one inch shorter. */
        TAVTakePendingError();
        // Starts from the actual height, since the last band may be shorter than rows. The reduced
        // height also holds for the bands that follow. As top has not moved, the same rows are
        // tried again.
        rows = bounds.height() - render.y;
        require(rows >= render.y, err::outOfMemory);
        continue;
      }
      top = bounds.y1;
      band->Erase();
      band->SetMatrix(geometry_.toDevice * toBands);
      // The font flags are dropped because they concern fonts sent to the printer, while a band is
      // rasterized here.
      if (const BXErrorCode code = unlessDamaged(
              [&] { draw(band, options_.flags & ~uint32_t{kPDDrawNoBuiltFonts | kPDDrawNoEmbeddedFonts}); }))
        failure = code;
      band->Flush();
      // The inverse enlarges the band back to device pixels and puts it at its own rows.
      device_->DrawImage(WinIsFaxPrinter(job_) ? dithered(*pixels) : pixels, *toBands.inverse(), 0);
    }
    raiseIf(failure);
  }

  WinPrintRec& job_;
  const PDPage page_;
  const RasterPageOptions options_;
  // Must stay declared before geometry_, whose initializer reads it.
  const bool hasFixedPrint_;
  const PageGeometry geometry_;
  const CQELPort device_;
};

}  // namespace

bool hasFixedPrint(PDPage page) {
  bool found = false;
  // The error code is ignored on purpose: an annotation list that cannot be read then counts as
  // having no such watermark.
  unlessDamaged([&] {
    BXFixedRect rect;
    for (int32_t i = 0; i < PDPageGetNumAnnots(page) && !found; ++i)
      found = PDAnnotGetRectEx(PDPageGetAnnot(page, i), &rect, 1, 1);
  });
  return found;
}

void placeOnSheet(RunOptions& run, const Rect& page, graphics::Point sheetSize, const Matrix& toSheet) {
  const std::optional<Matrix> toPage = toSheet.inverse();
  // Without an inverse, run stays unchanged and gets no separate lists.
  if (!toPage) return;
  run.pageWidth = saturate<uint32_t>(sheetSize.x);
  run.pageHeight = saturate<uint32_t>(sheetSize.y);
  run.contentsList = QELNewDisplayListPort();
  run.fixedPrintList = QELNewDisplayListPort();
  require(run.contentsList && run.fixedPrintList, err::outOfMemory);
  // The two lists differ in setup: contents are clipped to the page, while fixed watermarks are
  // given in sheet coordinates and mapped back to user space without that clip.
  clipToRect(*run.contentsList, page);
  run.fixedPrintList->Concat(*toPage);
}

void WinRenderPage(WinPrintRec& job, PDPage page, const RasterPageOptions& options) {
  PrinterPage(job, page, options).render();
}

}  // namespace tovk
