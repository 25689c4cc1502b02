/* PDDocPrintPages: the state of a job, the order of its stages, and its loop over pages and copies. */
#include <algorithm>

#include "document/document.h"
#include "document/pages/page.h"
#include "document/preferences.h"
#include "printing/job/params.h"
#include "printing/job/print_job.h"
#include "printing/port/print_port.h"
#include "support/notifications.h"
#include "support/streams/buffered.h"

namespace tovk {
namespace {

/* Passes one block of output to the client's `write` callback. Raises err::writeError unless the callback
 * takes all of it. */
void PrintOutputProc(PrintWriteProc write, const uint8_t* data, int32_t count, PrintClientRec& client) {
  require(write(reinterpret_cast<const char*>(data), count, &client) == count, err::writeError);
}

/* A buffered stream that passes the job's output to a client write callback. */
class ClientStream final : public BufferOutIOStm {
 public:
  ClientStream(PrintWriteProc write, PrintClientRec& client)
      : BufferOutIOStm(blockSize), write_(write), client_(client) {}

 private:
  static constexpr size_t blockSize = 32000;

  size_t Push(const uint8_t* data, size_t count) override {
    const size_t block = std::min(count, blockSize);
    if (block > 0) PrintOutputProc(write_, data, static_cast<int32_t>(block), client_);
    return block;
  }

  const PrintWriteProc write_;
  PrintClientRec& client_;
};

}  // namespace

_t_PDPrintController::_t_PDPrintController(const PrintClientRec* given)
    : client(takeSizedRecord(given)),
      params(settledParams(client.params)),
      flattener(settledFlattenerSettings(params)),
      plates(client.plateList, !params.plateSetupByClient),
      stream(client.writeProc ? makeStream<ClientStream>(client.writeProc, client) : nullptr),
      prologStream(stream && client.writePrologProc ? makeStream<ClientStream>(client.writePrologProc, client)
                                                    : stream),
      out(stream.get(), params.psLevel, params.binaryOK),
      fonts(*this) {
  out.compresses = !params.noCompression;
  client.params = &params;
  params.flattenerSettings = &flattener;
}

_t_PDPrintController::~_t_PDPrintController() = default;

bool _t_PDPrintController::askCancel() {
  if (cancelled || !client.cancelQueryProc) return cancelled;
  BXBool answer = false;
  const std::optional<BXErrorCode> error = raisedBy([&] { answer = client.cancelQueryProc(&client); });
  if (answer || error) cancelled = 1;
  cancelError = error.value_or(0);
  return cancelled;
}

/* Trapping hints tell a trapping device which objects were flattened into an image. The hints need
 * LanguageLevel 2, and are useless for plates separated on the host, which the device cannot trap. */
bool _t_PDPrintController::wantsTrappingHints() const {
  return (params.trappingHints || PDPrintGetTrappingSetting()) && params.psLevel >= 2 && !plates.onHost();
}

namespace {

void checkRequest(const PrintJob& job) {
  const PrintClientRec& client = job.client;
  PDDocCheckValid(client.doc);
  int32_t operation = client.printPageProc ? kPDPermOprPrintLow : kPDPermOprPrintHigh;
  if (job.params.emitDSC && job.params.epsMode) operation = kPDPermOprExport;
  PDDocRequirePerm(client.doc, kPDPermObjDocument, operation);
  require(!job.params.emitDocStructure || (client.writeProc && client.downloadFontProc &&
                                           client.emitGlyphsProc && client.componentFontListProc));
}

void choosePages(PrintJob& job) {
  PrintPageRange all = {-1, -1, PrintRangeAll};
  const bool given = job.params.pageRanges && job.params.numPageRanges >= 1;
  PrintPageRange* ranges = given ? job.params.pageRanges : &all;
  int32_t count =
      PrintPageRangesNormalize(ranges, given ? job.params.numPageRanges : 1, PDDocGetNumPages(job.doc()) - 1);
  if (count > 0 && job.params.epsMode) {
    ranges[0].last = ranges[0].first;
    count = 1;
  }
  job.ranges.assign(ranges, ranges + count);
  job.pages = pagesOfRanges(job.ranges);
}

void prepare(PrintJob& job) {
  PDDoc doc = job.doc();
  job.ocContext = printingOCContext(doc, job.params.ocContext);
  for (const PrintPageRange& range : job.ranges)
    PDDocReadAheadPages(doc, range.first, range.last - range.first + 1);
  job.port = NewPDPSPrintPort(job);
  BXNotifyDocPrintBegin(doc, job.params.annotMode);
  PrintJobPrescan(job);
}

void emitHeaderAndSetup(PrintJob& job) {
  std::optional<BXTimeRec> created;
  if (job.params.emitDSC) {
    created = PrintJobEmitHeader(job);
  } else {
    job.out.print("%%%%DocumentProcessColors: (atend)\n");
    job.colors.writeCustomColors(job.out, job.client.plateList);
  }
  const BXBool halftones = job.params.emitHalftones;
  if (job.params.plateSetupByClient) job.params.emitHalftones = true;
  PrintJobEmitSetup(job, created);
  job.params.emitHalftones = halftones;
}

void reportProgress(PrintJob& job, const PrintPageSequence& sequence, float percent) {
  const PrintClientRec& client = job.client;
  if (client.progressProc && !job.cancelled)
    job.cancelled =
        client.progressProc(sequence.position() + 1, sequence.count(), percent, 0, 0, client.progressData);
}

/* Calls the client's page callbacks for a blank page, so that a duplex printer can start the next copy on
 * a new sheet. */
void offerBlankSheet(PrintJob& job, int32_t page) {
  PrintClientRec& client = job.client;
  if (client.pageSetupBeginProc) client.pageSetupBeginProc(job.stm(), page, 0, &client);
  if (client.pageSetupProc) client.pageSetupProc(job.stm(), page, &client);
  if (client.afterPageProc) client.afterPageProc(job.stm(), page, false, &client);
}

void emitPages(PrintJob& job) {
  const auto [lowest, highest] = std::minmax_element(job.pages.begin(), job.pages.end());
  PrintPageSequence sequence(job.pages, job.params.reverseOrder, job.params.copies);
  auto tellOfCancel = onExit([&] {
    if (job.cancelled == 1 && !job.cancelError && job.client.cancelledProc)
      job.client.cancelledProc(&job.client);
  });
  BXNotifyDocWillPrintPages(job.doc(), *lowest, *highest, job.params.psLevel, job.params.binaryOK);
  do {
    reportProgress(job, sequence, static_cast<float>(sequence.position() * 100.0 / sequence.count()));
    if (job.cancelled) break;
    PrintJobEmitPage(job, sequence.page(), sequence.IsLast());
    if (job.cancelled || job.stopped) break;
    if (sequence.endsCopy() && !sequence.IsLast() && sequence.count() % 2 == 1)
      offerBlankSheet(job, sequence.page());
  } while (sequence.Next());
  BXNotifyDocDidPrintPages(job.doc(), *lowest, *highest, 0);
  reportProgress(job, sequence, 100);
}

/* Frees what was parsed for printing, so that it does not stay in the document's caches. */
void dropParsedContents(PrintJob& job) {
  for (const int32_t number : job.pages) PDPageContentsChanged(AcquiredPDPage(job.doc(), number));
}

void run(PrintJob& job) {
  checkRequest(job);
  choosePages(job);
  if (job.pages.empty()) return;
  auto dropCaches = onExit([&] { dropParsedContents(job); });
  prepare(job);

  PrintClientRec& client = job.client;
  if (client.beginJobProc)
    client.beginJobProc(job.ranges.data(), static_cast<int32_t>(job.ranges.size()), job.stm(), 0, &client);
  try {
    const BXExceptionFrameGuard guard;
    if (job.params.emitDocStructure) emitHeaderAndSetup(job);
  } catch (...) {
    /* Writing a shared resource raises if the client cancels meanwhile, but a cancel is not an error. */
    if (!job.cancelled) throw;
  }
  emitPages(job);
  if (!job.cancelled) {
    if (client.endJobProc) client.endJobProc(job.stm(), &client);
    PSEmitTrailer(job);
  }
  job.fonts.PrintJobReportFontWarnings();
  /* If the client's `writeProc` cancelled the job by raising, the stream takes nothing more. */
  if (job.stream && !(job.cancelled && job.stream->broken)) job.stream->Flush();
}

}  // namespace

BXErrorCode printPages(PrintClientRec& client, const std::optional<graphics::Rect>& sheet) {
  const auto job = std::make_unique<PrintJob>(&client);
  job->sheet = sheet;
  run(*job);
  raiseIf(job->cancelError);
  return job->cancelled ? 0 : job->pageFailure;
}

}  // namespace tovk

using namespace tovk;

void PDDocPrintPages(PrintClientRec* client) {
  edge([&] {
    require(client);
    raiseIf(printPages(*client));
  });
}
