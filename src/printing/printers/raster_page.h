/* One page on the port of a printer. It goes one of three ways: straight onto the port; through the
 * flattener, when it has transparency or its overprint is simulated; or as bands of pixels, when the job is
 * in image mode. */
#pragma once

#include "printing/printers/printer_job.h"

namespace tovk {

enum class PageFit { keepSize, shrink, shrinkOrExpand };

struct RasterPageOptions {
  PageFit fit = PageFit::keepSize;
  uint32_t flags = 0;  /* kPDDraw flags */
  int32_t quality = 0; /* of flattening: 1 gives nothing but pixels, 5 keeps all that it can as it is */
};

/* Between the printer's startPage and endPage. */
void WinRenderPage(WinPrintRec& job, PDPage page, const RasterPageOptions& options);

}  // namespace tovk
