/* The state of one PostScript job, which lives for one call of printPages, and the stages that work on
 * it. */
#pragma once

#include <optional>

#include "graphics/resources/resource.h"
#include "optional_content/contexts/visibility.h"
#include "printing/fonts/job_fonts.h"
#include "printing/job/document_colors.h"
#include "printing/job/page_sequence.h"
#include "printing/job/resource_tree.h"
#include "printing/job/save_levels.h"
#include "printing/port/output.h"
#include "printing/port/plates.h"
#include "support/atoms.h"

namespace tovk {

class PDContent;
class PDPSPrintPortImpl;

/* A stage of the job. Each enumerator equals the kPDSend policy that sends resources in that stage. */
enum class PrintPhase {
  documentSetup = kPDSendInSetup,
  pageContent = kPDSendWithPage,
  firstUse = kPDSendAtFirstUse,
  pageSetup = kPDSendInPageSetup
};

/* How far the XMP metadata have been written. An EPS file also wraps its page in marked content that refers
 * to the metadata; the last two states say whether that is open or closed. */
enum class XMPState { none, written, contentOpen, contentClosed };

/* Which procsets the DSC comments list. This does not affect which procsets are sent. */
struct ProcsetUsage {
  bool text = false;
  bool images = false;
};

struct _t_PDPrintController : BXAlloc, NotCopied {
  /* Raises err::badParameter if the client record or its parameters are null or invalid. */
  explicit _t_PDPrintController(const PrintClientRec* given);
  ~_t_PDPrintController();

  PDDoc doc() const { return client.doc; }
  /* The output stream passed to client callbacks and notifications; null without a `writeProc`. */
  BXStm stm() const { return stream ? &out.stream() : nullptr; }
  /* Calls the client's `cancelQueryProc` and returns whether the job is cancelled. Once true, it stays
   * true. An error that the callback raises cancels the job too, and is raised at its end: raised at once, it
   * would count as a fault of the page that is being drawn. */
  bool askCancel();
  bool wantsTrappingHints() const;

  PrintClientRec client;
  PrintParamsRec params;
  FlattenerSettingsRec flattener;
  PlateSet plates; /* empty without a plate list */

  IOStm stream;
  IOStm prologStream; /* same as `stream` unless the client has a `writePrologProc` */
  PSOutput out;
  SaveLevels levels;

  Vector<PrintPageRange> ranges;
  PrintPageList pages; /* the pages of one copy, in the order of `ranges` */
  /* The sheet of paper, in points, when TOVKPrintDoc chooses it; empty: see ComputePrintPageMatrix. */
  std::optional<graphics::Rect> sheet;
  OCContextHolder ocContext;
  CPDResTree resources;
  DocumentColors colors;
  ProcsetUsage procsetUsage;
  graphics::Rect boundingBox;

  PrintPhase phase = PrintPhase::documentSetup;
  PDPage page = nullptr;       /* the page being printed, else null */
  Resource<PDContent> content; /* compiled content of `page` */
  int64_t pageOrdinal = 0;
  XMPState xmpState = XMPState::none;
  uint16_t cancelled = 0;      /* nonzero if cancelled; `cancelledProc` is called only for the value 1 */
  BXErrorCode cancelError = 0; /* what `cancelQueryProc` raised, unless that was kPDPrintRaiseToCancel */
  bool stopped = false;        /* a callback has raised kPDPrintRaiseToStop */
  /* err::drawingFailed if a page could be drawn only in part, for example because it is too complex. The job
   * goes on, and reports it at the end. */
  BXErrorCode pageFailure = 0;

  TAVRef<PDPSPrintPortImpl> port;
  JobFonts fonts;
};

using PrintJob = _t_PDPrintController;

/* Runs `work` and returns the code it raised, if any. Client callbacks may raise kPDPrintRaiseToCancel, whose
 * value is 0; `attempt` would turn that into err::internal. */
template <class F>
std::optional<BXErrorCode> raisedBy(F&& work) {
  BXExceptionFrameGuard guard;
  try {
    work();
    return std::nullopt;
  } catch (...) {
    return currentError().code;
  }
}

/* Prints a job for a caller who may know the sheet of paper (see PrintJob::sheet). Does not raise the error
 * of a page that was drawn only in part, but returns it: the job is complete. */
[[nodiscard]] BXErrorCode printPages(PrintClientRec& client, const std::optional<graphics::Rect>& sheet = {});

/* ---- The stages, in their order ---- */

/* Fills the resource tree, and collects the fonts and inks of the job. */
void PrintJobPrescan(PrintJob& job);
/* Writes the DSC header comments, and returns the creation date written in them. */
BXTimeRec PrintJobEmitHeader(PrintJob& job);
void PrintJobEmitSetup(PrintJob& job, const std::optional<BXTimeRec>& created);
void PSEmitProcsets(PrintJob& job);
void PrintJobEmitXMP(PrintJob& job, const std::optional<BXTimeRec>& created);
/* Writes one page, with its setup and trailer. May set `cancelled` or `stopped`. */
void PrintJobEmitPage(PrintJob& job, int32_t pageNumber, bool isLast);
void PSPageSetupBegin(PrintJob& job, int32_t pageNumber);
void PSEmitTrailer(PrintJob& job);

/* Defines the resource in the printer if the kPDSend policy for it matches the job's current phase. */
void PSEmitPageResource(PrintJob& job, CPDRes& node);
/* Called after the last page that uses the resource; undefines it if the resource policy asks for that. */
void PSReleasePageResource(PrintJob& job, CPDRes& node);

}  // namespace tovk
