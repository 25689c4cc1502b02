/* The pre-scan: before any output, collects the pages' resources and from them the fonts, colorants and
 * procsets to list in the DSC header. */
#include <algorithm>

#include "document/pages/page.h"
#include "graphics/drawing/page_run.h"
#include "objects/type_tests.h"
#include "printing/job/print_job.h"
#include "printing/pages/page.h"
#include "tovk/pd/pages.h"

namespace tovk {
namespace {

// Stops at the first page that needs flattening, so later pages are not even acquired.
bool anyPageIsFlattened(PrintJob& job) {
  return std::any_of(job.pages.begin(), job.pages.end(), [&](int32_t number) {
    const AcquiredPDPage page(job.doc(), number);
    return flatteningOf(page, printedAppearances(pageToPrint(job, page, nullptr)), job.params).isNeeded();
  });
}

// Receives the job's resource tree as `tree`. Forms that the tree lacks are passed over, and the
// result is true in each case so that the run goes on to the end of the page.
bool countForm(IPMachine&, const MonitorEvent& event, void* tree) {
  if (event.kind != MonitorEvent::xObject) return true;
  if (CPDRes* node = static_cast<CPDResTree*>(tree)->Find(event.object, ResKind::form)) ++node->useCount;
  return true;
}

// Runs the page contents only to count: a form drawn three times adds 3 to its node's `useCount`.
// Annotations take part only if all of them are to be printed.
void countForms(PrintJob& job, PDPage page) {
  const uint32_t flags =
      kPDDrawForPrinting | (job.params.annotMode == kPDPrintAllAnnots ? kPDDrawAnnotations : 0);
  unlessDamaged(
      [&] { PDPageRunContentsToPort(page, flags, countForm, &job.resources, job.ocContext.get()); });
}

void PrintJobCensusResource(PrintJob& job, CPDRes& node) {
  switch (node.kind) {
    case ResKind::colorSpace: job.colors.PSCollectSpaceColors(node.object); break;
    // Falls through because an image, like a form, may carry an OPI dictionary whose inks must be
    // collected.
    case ResKind::image: job.procsetUsage.images = true; [[fallthrough]];
    case ResKind::form:
      if (const KelObj opi = dictOf(node.object, atoms::OPI); !isNull(opi))
        job.colors.PSCollectOPIColors(opi);
      break;
    case ResKind::shading:
      // Below level 3, a shading makes the job list the image procset too.
      if (job.params.psLevel < 3) job.procsetUsage.images = true;
      break;
    default: break;
  }
}

}  // namespace

void PrintJobPrescan(PrintJob& job) {
  // Decided before the first page is added, because one flattened page turns `collectResources`
  // off for the whole job, and with it the counting of forms.
  if (job.params.collectResources && anyPageIsFlattened(job)) job.params.collectResources = false;
  for (const int32_t number : job.pages) {
    const AcquiredPDPage page(job.doc(), number);
    // Must come before `countForms`, which finds only forms that are already in the tree.
    job.resources.AddPage(page, printedAppearances(pageToPrint(job, page, nullptr)));
    if (job.params.collectResources) countForms(job, page);
  }
  // Runs once the tree holds the resources of all pages; the fonts, colors and procset flags
  // gathered here are ready before the header is written.
  for (CPDRes* node : job.resources.all()) {
    if (node->kind == ResKind::font) {
      job.procsetUsage.text = true;
      job.fonts.PrintJobCensusFont(*node);
    } else {
      unlessDamaged([&] { PrintJobCensusResource(job, *node); });
    }
  }
}

}  // namespace tovk
