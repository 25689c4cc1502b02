/*
 * Prints a document to a stream or file instead of a printer. The caller's record is first
 * completed with defaults; then WinPrintFile fills a PrintClientRec whose callbacks reach their
 * shared state, a FileJob, through `clientData`. They pass the PostScript on to the stream,
 * remember the page begun last and decide which fonts to download. The error of a partly drawn
 * page is handed back rather than raised at once, so that the output can be finished before the
 * caller hears of it.
 */
#include "printing/job/print_to_file.h"

#include <mutex>

#include "document/document.h"
#include "printing/fonts/download_context.h"
#include "printing/job/params.h"
#include "printing/job/print_job.h"
#include "printing/printers/eps_preview.h"
#include "printing/printers/printer_job.h"
#include "support/files/file_system.h"
#include "support/files/new_file.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

// US Letter in points of 1/72 inch: 612/72 = 8.5 and 792/72 = 11 inches. Replaces a page size of
// 0.
constexpr uint16_t letterWidth = 612, letterHeight = 792;

/* The `clientData` of the PrintClientRec for a job that goes to a file. */
struct FileJob {
  const TOVKPrintParamsRec& print;
  BXStmRec& target;
  int32_t lastPage = -1; /* the number of the page that was begun last */
};

FileJob& fileJobOf(PrintClientRec* client) { return *static_cast<FileJob*>(client->clientData); }

int32_t writeToFile(const char* bytes, int32_t count, PrintClientRec* client) {
  fileJobOf(client).target.Write(bytes, static_cast<size_t>(count));
  return count;
}

void notePage(int32_t page, PrintClientRec* client) { fileJobOf(client).lastPage = page; }

// Names count as equal when their first 63 bytes agree, so longer names that differ only after
// that also match. A null list or a null entry matches nothing, and the font is then downloaded.
bool ResidentFontListHas(const TOVKPrintParamsRec& print, std::string_view name) {
  constexpr size_t comparedBytes = 63;
  for (int32_t i = 0; print.residentFonts && i < print.numResidentFonts; ++i) {
    const char* resident = print.residentFonts[i];
    if (resident && std::string_view(resident).substr(0, comparedBytes) == name.substr(0, comparedBytes))
      return true;
  }
  return false;
}

BXBool needsDownload(PDFont font, PrintClientRec* client) {
  return !ResidentFontListHas(fileJobOf(client).print, font->name());
}

PrintParamsRec paramsForFile(const TOVKPrintParamsRec& print) {
  PrintParamsRec params = PrintParamsInitDefaults(print.params);
  // Only a job with both `emitDSC` and `epsMode` keeps the caller's `emitDocStructure`; in the
  // other cases it is forced on.
  if (!params.emitDSC || !params.epsMode) params.emitDocStructure = true;
  params.fontNameOption = false;
  params.trueTypeFlag = false;
  params.usePageMatrix = params.epsMode != 0;
  // An EPS file is a single picture to be placed on another page, so it must neither change the
  // page size nor be split into tiles.
  if (params.epsMode) {
    params.setPageSize = false;
    params.tileMode = kPDTileNever;
  }
  params.flattenerLevel = flattenerLevelOf(print.quality, params.flattenerLevel);
  return params;
}

TOVKPrintParamsRec completed(const TOVKPrintParamsRec* given) {
  TOVKPrintParamsRec print = takeSizedRecord(given);
  if (!print.pageWidth) print.pageWidth = letterWidth;
  if (!print.pageHeight) print.pageHeight = letterHeight;
  return print;
}

/* A client's file system for temporary files may do without. */
bool canRename(BXFileSys fileSys) {
  return procedureOf(fileSys, &BXFileSysRec::replace) || procedureOf(fileSys, &BXFileSysRec::rename);
}

}  // namespace

uint32_t flattenerLevelOf(int32_t quality, uint32_t otherwise) {
  // A quality of 2 gives levels[1] = 25. With 0 or 6, paramsForFile keeps the level from the
  // caller's parameters.
  constexpr uint32_t levels[] = {1, 25, 50, 75, 100};
  return quality >= 1 && quality <= 5 ? levels[quality - 1] : otherwise;
}

BXErrorCode WinPrintFile(PDDoc doc, const TOVKPrintParamsRec& print) {
  require(print.outStream && print.outStream->writes);
  PrintParamsRec params = paramsForFile(print);
  /* Buffers the PostScript of an EPS file with a preview, because the file's header must state the length
   * of the PostScript. */
  std::optional<ScratchStm> postScript;
  if (params.epsMode >= kPDPrintEPSWithPreview) postScript.emplace();
  FileJob file{print, postScript ? *postScript->Target() : *print.outStream};
  PrintClientRec client = {.size = sizeof client, .doc = doc, .params = &params};
  client.clientData = &file;
  client.writeProc = writeToFile;
  client.fontDownloadQueryProc = needsDownload;
  client.beginPageProc = notePage;
  std::optional<graphics::Rect> sheet;
  if (!params.epsMode && !params.setPageSize)
    sheet = {0, 0, static_cast<double>(print.pageWidth), static_cast<double>(print.pageHeight)};
  const LibraryFontProcs fontProcs(client);
  const BXErrorCode pageFailure = printPages(client, sheet);
  require(file.lastPage >= 0); /* the ranges hold no page */
  if (postScript)
    EPSPreviewWrite(*print.outStream, *postScript->Read(), AcquiredPDPage(doc, file.lastPage), client);
  print.outStream->Flush();
  return pageFailure;
}

}  // namespace tovk

using namespace tovk;

void TOVKPrintDocToFile(PDDoc doc, BXPathName path, PrintParamsRec* params) {
  edge([&] {
    require(path);
    const PathName target(path, BXGetTempFileSys());
    requireWritable(target);
    const auto printInto = [&](BXStmRec& stream) {
      const TOVKPrintParamsRec print = {
          .size = sizeof print, .printToFile = true, .params = params, .outStream = &stream};
      return WinPrintFile(doc, completed(&print));
    };
    BXErrorCode pageFailure;
    // The job goes to a new file, which takes the target's place only after all of it is written.
    // An error raised before that point skips TakePlace.
    if (canRename(target.GetFileSys())) {
      NewFile file(target);
      const IOStm stream = BXFileWriteStmNew(file.Get());
      pageFailure = printInto(*stream);
      stream->Finish();
      file.TakePlace();
    } else {
      // Here the target itself has to be overwritten. The job is collected in a scratch stream
      // first, so an error raised while printing comes before the target is opened.
      ScratchStm job;
      pageFailure = printInto(*job.Target());
      const File file = File::Open(target, kBXFileWrite | kBXFileCreate);
      // An existing file may be longer than the new job; without this its old tail would remain
      // after the job.
      BXFileSetEOF64(file.Get(), 0);
      const IOStm stream = BXFileWriteStmNew(file.Get());
      IOStmCopyBytes(toTheEnd, *job.Read(), stream.get());
      stream->Finish();
      raiseIf(file->Close());
    }
    raiseIf(pageFailure);
  });
}

void ExtPrintAddClient(BXProcedure procedure, void* clientData) {
  static std::mutex lock;
  static auto& clients = *new std::vector<std::pair<BXProcedure, void*>>;
  edge([&] {
    const std::lock_guard hold(lock);
    if (procedure) clients.emplace_back(procedure, clientData);
  });
}

BXErrorCode TOVKPrintDoc(PDDoc doc, TOVKPrintParamsRec* given) {
  return attempt([&] {
    requireStarted();
    const TOVKPrintParamsRec print = completed(given);
    if (!isOn(print.printToFile)) return printOnPrinter(doc, print);
    raiseIf(WinPrintFile(doc, print));
    // The caller's record may be too short to contain the page size, and writing it anyway would
    // go past the record's end.
    if (!TOVK_HAS_FIELD(given, pageHeight)) return;
    given->pageWidth = print.pageWidth;
    given->pageHeight = print.pageHeight;
  });
}
