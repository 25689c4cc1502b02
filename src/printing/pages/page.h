/* Prints one page: its content, its printable annotations and the printer's marks. */
#pragma once

#include "graphics/drawing/content.h"
#include "printing/job/placement.h"
#include "tovk/pd/printing.h"

namespace tovk {

struct _t_PDPrintController;

/* Writes the job's current page, through the flattener if necessary. */
void PrintPageWithFlattener(_t_PDPrintController& job);

/* Why a page has to be flattened. */
struct Flattening {
  bool transparency = false;
  bool overprint = false;   /* the page has overprint that the job must simulate */
  bool allPictures = false; /* the LanguageLevel cannot express the page; rasterize it all */
  bool isNeeded() const { return transparency || overprint || allPictures; }
};
Flattening flatteningOf(PDPage page, std::span<const KelObj> appearances, const PrintParamsRec& params);

/* Maps the raster/vector balance of the flattener, from 1 (rasterize most) to 100 (keep the most vectors), to
 * the number of objects above which a region is rasterized. Empty means no limit. */
std::optional<size_t> complexityOf(double balance);

/* The inputs for drawing a page on any kind of printer. */
struct PageToPrint {
  PDPage page;
  CompiledContentRef content;
  const PrintParamsRec& params;
  PDOCContext ocContext;
  Sheet sheet;
  BXStm stm = nullptr; /* the output stream of a PostScript job, else null */
  bool simulatesOverprint = false;
  /* The job's target space for color conversion; null if it has no profile. */
  graphics::ColorSpaceRef outputIntent;
  /* Receives err::drawingFailed when drawing ends early, so that only a part of the page is printed. */
  BXErrorCode* failure = nullptr;
  BXCancelProc cancelProc = nullptr;
  void* cancelData = nullptr;
  /* Limits the interpreter's work for content and annotations together; if null, each has its own limit. */
  RunBudget* budget = nullptr;
};

/* Returns the inputs for drawing the job's current page or, if `page` is null, a standalone form or
 * pattern cell. */
PageToPrint pageToPrint(_t_PDPrintController& job, PDPage page, CompiledContentRef content);

/* Returns the appearance streams of the annotations that will be printed. */
Vector<KelObj> printedAppearances(const PageToPrint& page);

/* Returns `params.pageArea` if set, otherwise the page's clip box, in points. */
graphics::Rect printedArea(PDPage page, const PrintParamsRec& params);
/* The same, with the watermarks that have a fixed position on the paper, and may lie beside the page. */
graphics::Rect markedArea(const PageToPrint& page);

/* Draws the content and annotations, clipped to the printed area, into a port whose units are points.
 * Errors in the content are recorded on the document. Raises err::userCanceled if cancelled. */
void PrintPageIntoPort(PageToPrint page, const graphics::PortRef& target);

/* Clips the port to the printed area and scales it by the page's UserUnit. Returns the area in the new
 * user space. */
graphics::Rect enterPageSpace(const PageToPrint& page, graphics::Port& target);

/* Draws the page's content or an annotation appearance in the port's current user space. Objects outside
 * `bounds` may be skipped. Returns false if it lacks a resource or font, or ends early. */
bool drawForPrinting(const PageToPrint& page, PDContent& content, const graphics::PortRef& target,
                     const graphics::Rect& bounds);

}  // namespace tovk
