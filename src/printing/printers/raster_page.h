/* Draws one page on a printer's port in one of three ways: directly; through the flattener, if the page
 * has transparency or overprint is simulated; or as bands of pixels, if the job is in image mode. */
#pragma once

#include "graphics/drawing/content.h"
#include "printing/printers/printer_job.h"

namespace tovk {

enum class PageFit { keepSize, shrink, shrinkOrExpand };

struct RasterPageOptions {
  PageFit fit = PageFit::keepSize;
  uint32_t flags = 0;  /* kPDDraw flags */
  int32_t quality = 0; /* flattening quality: 1 rasterizes everything, 5 keeps the most vectors */
};

/* Whether the page has a watermark with a fixed position on the paper. */
bool hasFixedPrint(PDPage page);
/* Has such watermarks drawn at their places on a sheet of the given size in points, and everything else only
 * within `page`. That rectangle is in the page's user space, from which `toSheet` maps to the sheet. */
void placeOnSheet(RunOptions& run, const graphics::Rect& page, graphics::Point sheetSize,
                  const graphics::Matrix& toSheet);

/* Draws the page. Call between the printer's startPage and endPage. */
void WinRenderPage(WinPrintRec& job, PDPage page, const RasterPageOptions& options);

}  // namespace tovk
