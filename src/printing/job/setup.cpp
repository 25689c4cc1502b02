/* Writes the prolog and document setup: a comment with the settings, the procsets, and shared resources. */
#include "printing/fonts/font_setup.h"
#include "printing/job/global_vm.h"
#include "printing/job/print_job.h"
#include "resources/procsets.h"
#include "support/notifications.h"

namespace tovk {
namespace {

/* Writes a PostScript comment that lists the job's settings. The abbreviation of a boolean setting is in
 * capitals if the setting is on. */
void writePrintSettings(PrintJob& job) {
  constexpr uint32_t irtOn = 4;
  const PrintParamsRec& p = job.params;
  const std::pair<std::string_view, int> switches[] = {
      {"vm", p.useVMPerPage},        {"op", p.simulateOverprint},
      {"crd", p.crdWorkaround},      {"os", p.useGlobalVM},
      {"scsa", p.emitSCSA},          {"t", p.emitTransfer},
      {"h", p.emitHalftones},        {"ef", p.collectResources},
      {"bg", p.emitBlackGeneration}, {"ucr", p.emitUndercolorRemoval},
      {"sf", p.shrinkToFit},         {"ef", p.expandToFit},
      {"r", p.reverseOrder},         {"b", p.binaryOK},
      {"fa", p.fontNameOption},      {"pr", p.useProofProfile},
      {"seps", p.separationsEPS},    {"ttf", p.trueTypeFlag},
      {"hb", p.useColorMgmtMethod},  {"ef", p.emitFlatness},
      {"t2", p.type2Fonts},          {"irt", p.irtMode == irtOn}};
  PSOutput& out = job.out;
  out.print("%%ZMOPrintSettings: L%d W%d ", p.psLevel, p.annotMode);
  for (const auto& [token, on] : switches) {
    // Characters below 'a', such as digits, are written unchanged: "t2" becomes "T2" when the
    // setting is on.
    for (const char letter : token)
      out.stream().PutByte(static_cast<uint8_t>(on && letter >= 'a' ? letter - 'a' + 'A' : letter));
    out.write(" ");
  }
  if (!p.useColorMgmtMethod && *p.colorMgmtMethod) out.print("%W", p.colorMgmtMethod);
  out.print(" %d", job.plates.size());
  out.write("\n\r\r");
}

// A client with a `procsetProc` is handed the number of each procset, and the library's own text
// is not written. Otherwise the two encodings are generated as lists and the other procsets come
// from stored text.
void PSProcsetEmit(PrintJob& job, Procset id) {
  if (job.client.procsetProc) {
    // The client writes to the stream itself, so text that is still buffered must go out first, or
    // it would land after the client's.
    job.out.stream().Flush();
    job.client.procsetProc(job.stm(), static_cast<int32_t>(id), &job.client);
  } else if (id == Procset::macRomanEncoding || id == Procset::winAnsiEncoding) {
    writeEncodingList(job.out, id == Procset::winAnsiEncoding);
  } else {
    job.out.write(procsetText(id));
  }
}

void emitFontSupport(PrintJob& job) {
  const PrintParamsRec& params = job.params;
  if (params.useGlobalVM) PSGlobalVMBegin(job.out, job.params);
  job.fonts.PSSetupFonts();
  if (params.useGlobalVM) PSGlobalVMEnd(job.out, job.params);
}

void emitOperators(PrintJob& job) {
  const PrintParamsRec& params = job.params;
  PSProcsetEmit(job, Procset::utilities);
  PSProcsetEmit(job, Procset::operators);
  // `separationsEPS` takes precedence over the level: a level 3 job with it gets the two
  // separation procsets and not `level3`. Without it, a level 1 job gets no procset here.
  if (params.separationsEPS) {
    PSProcsetEmit(job, Procset::separationConventions);
    PSProcsetEmit(job, Procset::level1Separations);
  } else if (params.psLevel >= 2) {
    PSProcsetEmit(job, params.psLevel == 2 ? Procset::level2 : Procset::level3);
  }
  if (job.plates.onHost()) PSProcsetEmit(job, Procset::plates);
  if (params.emitHalftones || !job.plates.empty()) PSProcsetEmit(job, Procset::spotFunctions);
}

void emitTextOperators(PrintJob& job) {
  PSProcsetEmit(job, Procset::text);
  job.out.print("PDFText begin\n[");
  PSGlobalVMBegin(job.out, job.params);
  PSProcsetEmit(job, Procset::macRomanEncoding);
  job.out.print("0 TE\n[");
  PSProcsetEmit(job, Procset::winAnsiEncoding);
  job.out.print("1 TE\nend\n");
  PSGlobalVMEnd(job.out, job.params);
}

/* Writes the procsets, shared resources and XMP metadata: the part of the setup that is left out when the
 * client's `docSetupProc` returns 0. */
void emitOwnSetup(PrintJob& job, const std::optional<BXTimeRec>& created) {
  // PSEmitPageResource looks at the phase to decide what is due, so it must be set before the loop
  // below. Apart from fonts, which follow their own path, a resource used by a single page is not
  // defined in this phase.
  job.phase = PrintPhase::documentSetup;
  BXNotifyPSEmitPrintSettings(job.doc(), job.stm());
  if (job.params.procsetPolicy == kPDSendInSetup) PSEmitProcsets(job);
  if (job.params.emitPDFVars)
    job.out.print("PDFVars begin PDF begin\nPDFVars/DocInitAll get exec PDFVars/InitAll get exec\n");
  for (CPDRes* node : job.resources.all()) PSEmitPageResource(job, *node);
  PrintJobEmitXMP(job, created);
  if (job.params.emitPDFVars) job.out.print("PDFVars/TermAll get exec end end\n");
}

}  // namespace

void PSEmitProcsets(PrintJob& job) {
  PSOutput& out = job.out;
  if (out.level() >= 2) PSProcsetEmit(job, out.level() == 2 ? Procset::level2Check : Procset::level3Check);
  emitFontSupport(job);
  // Leaves the old packing mode on the operand stack, where the `setpacking` after the procsets
  // picks it up. Whatever is written in between must therefore leave the stack as it found it. An
  // interpreter without `currentpacking` skips both steps.
  out.print("/currentpacking where{pop currentpacking true setpacking}if\n");
  PSProcsetEmit(job, Procset::variables);
  out.print("PDFVars begin PDF begin\n");
  emitOperators(job);
  emitTextOperators(job);
  PSProcsetEmit(job, Procset::placement);
  // The current dictionary is PDF here, because emitTextOperators has closed PDFText again.
  // Nothing can be defined in PDF after this, so all its procsets must come earlier; the
  // procedures below go into PDFVars.
  out.print("currentdict readonly pop\nend end\n/currentpacking where {pop setpacking}if\n");
  if (job.wantsTrappingHints()) out.write(trappingProcedures());
  // emitOwnSetup runs these three by name. TermAll visits the two dictionaries in the reverse of
  // the order used to initialize them.
  out.print(
      "PDFVars/DocInitAll{[PDF PDFText]{/docinitialize get exec}forall }put\n"
      "PDFVars/InitAll{[PDF PDFText]{/initialize get exec}forall initgs}put\n"
      "PDFVars/TermAll{[PDFText PDF]{/terminate get exec}forall}put\n");
}

void PrintJobEmitSetup(PrintJob& job, const std::optional<BXTimeRec>& created) {
  PSOutput& out = job.out;
  PrintClientRec& client = job.client;
  // The prolog may have a stream of its own. In that case each stream is flushed before output
  // switches away from it, so that no text is left behind in its buffer.
  const bool ownChannel = job.prologStream != job.stream;
  if (ownChannel) job.stream->Flush();
  out.setStream(job.prologStream.get());
  if (job.params.emitDSC) {
    out.print("%%%%BeginProlog\n");
    BXNotifyPSEmitProlog(job.doc(), job.stm());
    // The prolog section gets only what the notification adds. The procsets are written after
    // `%%BeginSetup` and so belong to the setup section.
    out.print("%%%%EndProlog\n%%%%BeginSetup\n");
    BXNotifyPSEmitSetupBegin(job.doc(), job.stm());
  }
  // Makes `setcolorrendering` just drop its operand, so later uses of the operator in the job have
  // no effect.
  if (job.params.crdWorkaround) out.print("%% Work-around\n/setcolorrendering { pop } def\n");
  writePrintSettings(job);
  // A client without a `docSetupProc`, or one whose proc returns nonzero, gets the library's
  // setup. The notifications and DSC comments around it are written in either case.
  if (!client.docSetupProc ||
      client.docSetupProc(job.ranges.data(), static_cast<int32_t>(job.ranges.size()), job.stm(), &client))
    emitOwnSetup(job, created);
  BXNotifyPSEmitDocSetup(job.doc(), job.stm(), job.params.psLevel);
  if (client.endDocSetupProc) client.endDocSetupProc(job.stm(), &client);
  BXNotifyPSEmitSetupEnd(job.doc(), job.stm());
  if (job.params.emitDSC) out.print("\n%%%%EndSetup\n");
  if (ownChannel) job.prologStream->Flush();
  out.setStream(job.stream.get());
  if (!job.params.separationsEPS && job.params.emitPDFVars) out.write(" PDF /docinitialize get exec\n");
}

}  // namespace tovk
