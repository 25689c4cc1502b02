/* When a resource is defined in the printer, and when it is undefined again. */
#include "printing/job/print_job.h"
#include "printing/port/resources.h"

namespace tovk {
namespace {

/* Whether the job's `resourcePolicy` has the resource defined in the job's current phase. */
bool isDue(const PrintJob& job, const CPDRes& node) {
  switch (job.params.resourcePolicy) {
    case kPDSendNever: return false;
    case kPDSendWithPage: return job.phase == PrintPhase::pageContent;
    case kPDSendInPageSetup:
      return job.phase == (node.singlePage ? PrintPhase::pageContent : PrintPhase::pageSetup);
    case kPDSendInSetup: return !node.singlePage || job.phase == PrintPhase::pageContent;
    default: return !node.singlePage || job.phase != PrintPhase::documentSetup;
  }
}

/* Defines the resource, between calls of the client's `resourceBeginProc` and `resourceEndProc`. */
void DefinePageResource(PrintJob& job, CPDRes& node) {
  PrintClientRec& client = job.client;
  const BXAtom category = ResKindGetAtom(node.kind);
  if (client.resourceBeginProc) client.resourceBeginProc(job.stm(), category, "", node.object, &client);
  DefineResource(*job.port, node);
  if (client.resourceEndProc) client.resourceEndProc(job.stm(), category, "", node.object, &client);
}

}  // namespace

void PSEmitPageResource(PrintJob& job, CPDRes& node) {
  if (node.kind == ResKind::font) return job.fonts.PSEmitFontForResource(node);
  if (isDue(job, node) && !job.levels.holds(node.defined) && canBeDefined(job, node))
    DefinePageResource(job, node);
}

void PSReleasePageResource(PrintJob& job, CPDRes& node) {
  if (node.kind == ResKind::font) return job.fonts.unloadFont(node);
  const int policy = job.params.resourcePolicy;
  if ((policy < 0 || policy > kPDSendNever) && job.levels.holds(node.defined))
    UndefineResource(*job.port, node);
}

}  // namespace tovk
