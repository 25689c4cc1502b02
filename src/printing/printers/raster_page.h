/* Draws one page on a printer's port in one of three ways: directly; through the flattener, if the page
 * has transparency or overprint is simulated; or as bands of pixels, if the job is in image mode. */
#pragma once

#include "printing/printers/printer_job.h"

namespace tovk {

enum class PageFit { keepSize, shrink, shrinkOrExpand };

struct RasterPageOptions {
  PageFit fit = PageFit::keepSize;
  uint32_t flags = 0;  /* kPDDraw flags */
  int32_t quality = 0; /* flattening quality: 1 rasterizes everything, 5 keeps the most vectors */
};

/* Draws the page. Call between the printer's startPage and endPage. */
void WinRenderPage(WinPrintRec& job, PDPage page, const RasterPageOptions& options);

}  // namespace tovk
