/* One page as it is printed: its content, the annotations that a printout shows, and the printer's marks. */
#pragma once

#include "graphics/drawing/content.h"
#include "tovk/pd/printing.h"

namespace tovk {

struct _t_PDPrintController;

/* Writes the job's present page: straight, or through the flattener. */
void PrintPageWithFlattener(_t_PDPrintController& job);

/* Why a page has to be flattened. */
struct Flattening {
  bool transparency = false;
  bool overprint = false;   /* which the job is to simulate */
  bool allPictures = false; /* it has marks that the LanguageLevel cannot express */
  bool isNeeded() const { return transparency || overprint || allPictures; }
};
Flattening flatteningOf(PDPage page, std::span<const KelObj> appearances, const PrintParamsRec& params);

/* The forms of the annotations that will be printed. */
Vector<KelObj> printedAppearances(PDPage page, const PrintParamsRec& params, PDOCContext ocContext);

/* What drawing a page for any printer takes. */
struct PageToPrint {
  PDPage page;
  ContentRef content;
  const PrintParamsRec& params;
  PDOCContext ocContext;
  BXStm stm = nullptr; /* of a PostScript job */
  bool simulatesOverprint = false;
  graphics::ColorSpaceRef outputIntent; /* may be empty */
  BXCancelProc cancelProc = nullptr;
  void* cancelData = nullptr;
  RunBudget* budget = nullptr; /* shared by the content and the annotations; null: each run has its own */
};

/* For the job's present page, or with a null `page` for a form or a pattern cell by itself. */
PageToPrint pageToPrint(_t_PDPrintController& job, PDPage page, ContentRef content);

/* In points: the print area, or the page's clipping area. */
graphics::Rect printedArea(PDPage page, const PrintParamsRec& params);

/* Draws content and annotations, clipped to the printed area, into a port whose units are points. Faults of
 * the content are noted on the document. Raises err::userCanceled after a cancel. */
void PrintPageIntoPort(PageToPrint page, const graphics::PortRef& target);

/* Clips the port to the printed area and gives it the page's units. Returns the area in those. */
graphics::Rect enterPageSpace(const PageToPrint& page, graphics::Port& target);

/* Runs the page's content, or an appearance on it, in the port's present user space. Only marks within
 * `bounds` need to be painted. */
void drawForPrinting(const PageToPrint& page, PDContent& content, const graphics::PortRef& target,
                     const graphics::Rect& bounds);

}  // namespace tovk
