/* The state of one PostScript job, which lives for one call of PDDocPrintPages, and the stages that work on
 * it. */
#pragma once

#include <optional>

#include "graphics/resources/resource.h"
#include "optional_content/visibility.h"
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

/* Each phase has the value of the kPDSend policy whose resources are sent in it. */
enum class PrintPhase {
  documentSetup = kPDSendInSetup,
  pageContent = kPDSendWithPage,
  firstUse = kPDSendAtFirstUse,
  pageSetup = kPDSendInPageSetup
};

enum class XMPState { none, written, contentOpen, contentClosed };

/* The procsets that the DSC comments list. It does not decide which are sent. */
struct ProcsetUsage {
  bool text = false;
  bool images = false;
};

struct _t_PDPrintController : BXAlloc {
  /* Raises err::badParameter for a record that is not complete. */
  explicit _t_PDPrintController(const PrintClientRec* given);
  ~_t_PDPrintController();
  _t_PDPrintController(const _t_PDPrintController&) = delete;
  _t_PDPrintController& operator=(const _t_PDPrintController&) = delete;

  PDDoc doc() const { return client.doc; }
  /* What client procedures and notifications are given to write to; null without a `writeProc`. */
  BXStm stm() const { return stream ? &out.stream() : nullptr; }
  /* Calls the client's cancelQueryProc. A cancel is remembered. */
  bool askCancel();
  bool wantsTrappingHints() const;

  PrintClientRec client;
  PrintParamsRec params;
  FlattenerSettingsRec flattener;
  PlateSet plates; /* empty without a plate list */

  IOStm stream;
  IOStm prologStream; /* may be the same */
  PSOutput out;
  SaveLevels levels;

  Vector<PrintPageRange> ranges;
  PrintPageList pages; /* of one copy, in the order of the ranges */
  OCContextHolder ocContext;
  CPDResTree resources;
  DocumentColors colors;
  ProcsetUsage procsetUsage;
  graphics::Rect boundingBox;

  PrintPhase phase = PrintPhase::documentSetup;
  PDPage page = nullptr;       /* while one is being printed */
  Resource<PDContent> content; /* of that page, compiled once */
  int64_t pageOrdinal = 0;
  XMPState xmpState = XMPState::none;
  uint16_t cancelled = 0; /* the client's answer; only 1 calls its cancelledProc */
  bool stopped = false;

  TAVRef<PDPSPrintPortImpl> port;
  JobFonts fonts;
};

using PrintJob = _t_PDPrintController;

/* ---- The stages, in their order ---- */

/* Fills the resource tree, and collects the fonts and inks of the job. */
void PrintJobPrescan(PrintJob& job);
/* Returns the creation date that it wrote. */
BXTimeRec PrintJobEmitHeader(PrintJob& job);
void PrintJobEmitSetup(PrintJob& job, const std::optional<BXTimeRec>& created);
void PSEmitProcsets(PrintJob& job);
void PrintJobEmitXMP(PrintJob& job, const std::optional<BXTimeRec>& created);
/* One page, with its setup and trailer. May set `cancelled` or `stopped`. */
void PrintJobEmitPage(PrintJob& job, int32_t pageNumber, bool isLast);
void PSPageSetupBegin(PrintJob& job, int32_t pageNumber);
void PSEmitTrailer(PrintJob& job);

/* Sends the resource if the policies want it in the job's present phase. */
void PSEmitPageResource(PrintJob& job, CPDRes& node);
/* Undefines it after the last page that uses it, if the policies want that. */
void PSReleasePageResource(PrintJob& job, CPDRes& node);

}  // namespace tovk
