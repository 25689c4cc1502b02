/* The page setup: DSC comments, medium, resources, save level and placement. */
#include <algorithm>

#include "document/document.h"
#include "graphics/drawing/content.h"
#include "objects/type_tests.h"
#include "printing/job/comments.h"
#include "printing/job/placement.h"
#include "printing/job/print_job.h"
#include "printing/pages/page.h"
#include "printing/port/print_port.h"
#include "support/notifications.h"

namespace tovk {
namespace {

std::string_view nameOrString(KelObj object) {
  return isName(object) ? atomText(KelNameValue(object)) : stringBytes(object);
}

bool isOneWord(std::string_view label) {
  return std::all_of(label.begin(), label.end(), [](char c) {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
  });
}

// The ordinal counts %%Page comments, not document pages: with host separations, a page with four
// plates takes four ordinals. `quoted` has no effect in that case.
void WritePageComment(PrintJob& job, std::string_view label, bool quoted) {
  if (!job.plates.onHost())
    return job.out.print(quoted ? "%%%%Page: %C %d\n" : "%%%%Page: %W %d\n", label, ++job.pageOrdinal);
  forEachPlate(job, [&](size_t) { job.out.print("%%%%Page: %W %d\n", label, ++job.pageOrdinal); });
}

/* Writes the %%Page comment. In a pre-separated document, the label's "colorant:" prefix is removed. */
void writeLabel(PrintJob& job, int32_t pageNumber) {
  constexpr int32_t longestLabel = 60;
  const String whole = pageLabelText(job.doc(), pageNumber, longestLabel);
  std::string_view label = whole;
  const KelObj separation = dictOf(PDPageGetKelObj(job.page), atomFromText("SeparationInfo"));
  const std::string_view colorant = nameOrString(entryOf(separation, atomFromText("DeviceColorant")));
  // "Cyan:1" becomes "1". A label that is itself part of the colorant name is kept whole. Without
  // a colon, `find` returns npos, and adding 1 wraps it to 0, so nothing is removed.
  if (!colorant.empty() && colorant.find(label) == std::string_view::npos)
    label.remove_prefix(label.find(':') + 1);
  WritePageComment(job, label, isNull(separation) && !isOneWord(label));
}

void writePageComments(PrintJob& job, int32_t pageNumber) {
  PSOutput& out = job.out;
  writeLabel(job, pageNumber);
  writeBoundingBox(out, "Page", movedIntoFirstQuadrant(pageBoundingBox(job.page, job.client, job.sheet)));
  const graphics::Rect trim = boxInPoints(job.page, atoms::TrimBox);
  out.printText("%%%%PageCropBox: %F %F %F %F\n", trim.x0, trim.y0, trim.x1, trim.y1);
  // A plate color stored in the page itself takes precedence over the list of host plates.
  const KelObj plateColor = entryOf(PDPageGetKelObj(job.page), atomFromText("PlateColor"));
  if (!isNull(plateColor))
    out.print("%%%%PlateColor: %W\n", nameOrString(plateColor));
  else if (job.plates.onHost())
    PSWritePlateColorComments(job, pageNumber);
  out.print("%%%%BeginPageSetup\n");
  BXNotifyPSEmitPageSetup(job.doc(), pageNumber, job.stm());
}

// Runs twice per page. What the pageSetup phase writes comes before the page's `save`, so the
// `restore` in PrintJobEndPage leaves it in place; what the pageContent phase writes to local VM
// is undone there.
void emitResources(PrintJob& job, int32_t pageNumber, PrintPhase phase) {
  job.phase = phase;
  for (CPDRes* node : job.resources.ofPage(pageNumber)) PSEmitPageResource(job, *node);
}

/* Defines the page's Type 3 glyphs for a client that writes the page content itself. The page is
 * interpreted here only to find out which glyphs it uses. */
void PreflightType3Glyphs(PrintJob& job, int32_t pageNumber) {
  const auto isType3 = [](const CPDRes* node) {
    return node->kind == ResKind::font && nameOf(node->object, atoms::Subtype) == atoms::Type3;
  };
  // Without a Type 3 font there are no glyphs to find, and the cost of interpreting the page is
  // avoided.
  if (std::ranges::none_of(job.resources.ofPage(pageNumber), isType3)) return;
  const PageToPrint page = pageToPrint(job, job.page, job.content);
  job.port->writePage([&] {
    job.port->writeSkippable([&] { drawForPrinting(page, *job.content, job.port, unboundedRect); }, nullptr);
  });
}

// With host separations the library places the page itself, and `pageSetupProc` is not called.
bool clientPlacesPage(const PrintJob& job) { return job.client.pageSetupProc && !job.plates.onHost(); }

// With `usePageMatrix`, only the page's rotation is applied, if it has one, even when the client
// has a `pageSetupProc`.
void PSPlacePage(PrintJob& job) {
  if (!job.params.usePageMatrix) {
    if (!clientPlacesPage(job)) placeOnMedium(job.out, job.page, job.client, job.sheet);
  } else if (const auto m = PSPageRotationMatrix(job.page)) {
    job.out.printText("[ %F %F %F %F %F %F ] concat\n", m->a, m->b, m->c, m->d, m->e, m->f);
  }
}

void PSEmitPageSetup(PrintJob& job, int32_t pageNumber) {
  PSOutput& out = job.out;
  PrintClientRec& client = job.client;
  const PrintParamsRec& params = job.params;
  if (params.emitDSC && !params.epsMode)
    writePageComments(job, pageNumber);
  else if (job.plates.onHost())
    PSWritePlateColorComments(job, pageNumber);
  // The medium is selected outside the `gsave` and `save` below. PrintJobEndPage undoes both
  // before `showpage`, and would otherwise undo the selection with them.
  PSSelectMedia(out, job.page, client);
  if (params.emitDSC && !params.epsMode) out.print("gsave\r\n");
  // The two dictionaries opened here stay on the stack for the whole page, until the two `end`
  // operators in PrintJobEndPage.
  if (params.emitPDFVars) out.print("PDFVars begin PDF begin PDFVars/InitAll get exec\n");
  emitResources(job, pageNumber, PrintPhase::pageSetup);

  if (params.pageSaveRestore && !params.epsMode) out.print("userdict /pgsave save put\n");
  // PrintJobEndPage closes this scope before it writes the matching `restore`.
  job.levels.PushScope();
  // False only if the client was asked to place the page and refused. Clipping, placement, the
  // Type 3 pass and `pageSetupEndProc` are then skipped.
  const bool goesOn = !clientPlacesPage(job) || client.pageSetupProc(job.stm(), pageNumber, &client);
  if (goesOn) {
    // The clip is written before the placement, so the box is taken in the coordinates that apply
    // before the page's matrix. `rectclip` expects a width and height, not a second corner.
    const graphics::Rect& box = job.boundingBox;
    if (params.emitDSC && params.epsMode && params.clipEPSToBBox)
      out.printText("%F %F %F %F rectclip\n", box.x0, box.y0, box.width(), box.height());
    PSPlacePage(job);
  }
  /* If the library writes the page content, it needs the resources even when `pageSetupProc` returned
   * false. */
  if (goesOn || !client.printPageProc) emitResources(job, pageNumber, PrintPhase::pageContent);
  if (goesOn && client.printPageProc) PreflightType3Glyphs(job, pageNumber);
  if (goesOn && client.pageSetupEndProc) client.pageSetupEndProc(job.stm(), pageNumber, &client);
}

}  // namespace

void PSPageSetupBegin(PrintJob& job, int32_t pageNumber) {
  PrintClientRec& client = job.client;
  // This callback runs even when no document structure is written.
  if (client.pageSetupBeginProc) client.pageSetupBeginProc(job.stm(), pageNumber, 0, &client);
  if (!job.params.emitDocStructure) return;
  // Must come before PSEmitPageSetup, which reads the content when it looks for Type 3 glyphs.
  // PrintJobEmitPage clears the pointer when it leaves the page.
  job.content = PDPageAcquirePDContent(job.page, false);
  PSEmitPageSetup(job, pageNumber);
  // The condition is the one under which writePageComments wrote %%BeginPageSetup, so the two
  // comments stay paired.
  if (job.params.emitDSC && !job.params.epsMode) job.out.print("%%%%EndPageSetup\n");
}

}  // namespace tovk
