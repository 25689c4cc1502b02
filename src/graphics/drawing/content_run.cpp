/* Builds the interpreter for one run of a content, and handles the run's result and errors. */
#include <bit>

#include "document/document.h"
#include "document/preferences.h"
#include "graphics/drawing/content.h"
#include "graphics/state.h"
#include "objects/document.h"
#include "support/limits.h"

namespace tovk {
namespace {

/* Bits that mark which kinds of drawing error a document has already recorded. */
enum NotedProblem : uint32_t {
  missingData = 0x2,
  badSyntax = 0x4,
  misplacedOperator = 0x8,
  otherProblem = 0x40
};

NotedProblem problemOf(BXErrorCode code) {
  switch (code) {
    case err::badType3Font:
    case err::severalParseErrors: return badSyntax;
    case err::fontResourceNotFound:
    case err::imageDataShort:
    case err::indexedTableTooSmall: return missingData;
    case err::operatorInText: return misplacedOperator;
    default: return otherProblem;
  }
}

RunMode runModeOf(uint32_t flags) {
  if (flags & kPDDrawIgnorePortError) return RunMode::normal;
  if (flags & kPDDrawSkipXObjects) return RunMode::skipXObjects;
  return flags & kPDDrawXObjectsOnly ? RunMode::xobjectsOnly : RunMode::normal;
}

RunSettings settingsOf(const RunOptions& options) {
  constexpr int fontOptionsShift = std::countr_zero(uint32_t{kPDDrawNoBuiltFonts});
  const auto has = [&](uint32_t flag) { return (options.flags & flag) != 0; };
  return {.measureBBox = options.measure,
          .preloadFonts = options.preloadFonts,
          .allowBytesNotReady = has(kPDDrawWithoutWaiting),
          .runMode = runModeOf(options.flags),
          .paintPageBackground = has(kPDDrawBackground),
          .overprintPreview = has(kPDDrawOverprintPreview),
          .printing = options.printing() || has(kPDDrawPrintColors),
          .useRectFill = has(kPDDrawPrintColors),
          .zeroWidthLines = has(kPDDrawZeroWidthLines),
          .usePrinterProfile = has(kPDDrawPrinterProfile),
          .paperThroughProfile = has(kPDDrawPaperThroughProfile),
          .fontRealizeFlags =
              (options.flags & (kPDDrawNoBuiltFonts | kPDDrawNoEmbeddedFonts)) >> fontOptionsShift};
}

DrawingContext DrawingContextInitForDevice(const PDContent& content, const RunOptions& options) {
  DrawingContext drawing(options.port ? options.port : QELNewNullPort(), content.box, options.scale);
  /* Only raster ports and measurements are limited to the crop box. Other ports, for printing or text
   * extraction, also get what lies outside it. */
  if (drawing.port->GetPortType() != graphics::Port::raster && !options.measure)
    drawing.deviceBounds = unboundedRect;
  drawing.antialiasLevel = options.antialiasLevel.value_or(drawing.antialiasLevel);
  drawing.deviceDependentRendering |= (options.flags & kPDDrawDeviceDependent) != 0;
  drawing.dropsPageClips |= (options.flags & kPDDrawDropPageClips) != 0;
  if (options.replaceColors) drawing.replacement = PDPrefGetDocColors();
  if (options.drawProcs && options.drawProcs->willDraw) options.drawProcs->willDraw(options.drawProcs);
  return drawing;
}

std::unique_ptr<IPMachine> PDContentMakeMachine(PDContent& content, const RunOptions& options) {
  auto made = std::make_unique<IPMachine>(content.parser, DrawingContextInitForDevice(content, options),
                                          options.resources, options.ocContext, options.useOCAsIs);
  IPMachine& machine = *made;
  if (options.budget) machine.budget = options.budget;
  machine.settings = settingsOf(options);
  machine.settings.pageGroupOn = (options.flags & kPDDrawPlaced) &&
                                 machine.port().GetPortType() != graphics::Port::raster &&
                                 content.IPHasTransparencyCached(options.printing() ? kPDWalkForPrinting : 0);
  machine.callbacks = options.callbacks;
  machine.callbacks.errorData = options.reportErrors ? content.doc : nullptr;
  machine.callbacks.errorProc = [](void* doc, BXErrorCode code, const char* detail) {
    if (doc) PDDocNoteDrawError(static_cast<PDDoc>(doc), code, detail);
  };
  machine.outputIntentSpace =
      options.outputIntentSpace ? options.outputIntentSpace : content.outputIntentSpace;
  if (void* preferred = preferences().blendingColorSpace)
    machine.outputIntentSpace = static_cast<qel::ColorSpace*>(preferred);
  machine.clientMatrix = options.clientMatrix;
  machine.execContext().annotation = options.annotation;
  if (options.preloadFonts)
    machine.type3Usage = options.type3Usage ? options.type3Usage : &content.type3Usage;
  return made;
}

void failOrNote(PDDoc doc, const RunOptions& options, BXErrorCode cause) {
  warnOfContent(kelNullObj, cause, nullptr);
  require(!options.mustFinish && !options.printing(), err::drawingFailed);
  PDDocNoteError(doc, cause, nullptr);
}

/* Only clients start such a run, perhaps in a callback of another one. It may need the forms and patterns
 * that are in progress there, so the recursion guards of that run are set aside. Callbacks that start such
 * runs without end are stopped by the count of runs. */
RunResult PDContentRunMachine(IPMachine& machine, PDContent& content, const RunOptions& options) {
  GraphicsState& thread = graphicsState();
  ++thread.clientRuns;
  const RecursionGuard* const outerGuard = std::exchange(thread.innermostGuard, nullptr);
  const auto restore = onExit([&] {
    thread.innermostGuard = outerGuard;
    --thread.clientRuns;
  });
  RunResult result;
  const BXErrorCode error = unlessDamaged([&] {
    require(thread.clientRuns <= limits::nestedContent, err::badNestedContent);
    static_cast<PDContentDrawResult&>(result) = machine.Draw(options.bounds.value_or(unboundedRect));
  });
  CachedResResize(content);
  raiseIf(machine.cancelError());
  require(error == 0 || machine.draws(), error);
  if (error) failOrNote(content.doc, options, error);
  require(!machine.lacksImage || !options.printing(), err::drawingFailed);
  result.marksBBox = machine.markBBox;
  result.lacksResource = machine.lacksResource;
  return result;
}

}  // namespace

void PDDocNoteDrawError(PDDoc doc, BXErrorCode code, const char* detail) {
  const NotedProblem problem = problemOf(code);
  if (doc->notedOnce & problem) return;
  doc->notedOnce |= problem;
  if (code != err::badFont) PDDocNoteErrorString(doc, code, detail);
}

void checkPortError(PDDoc doc, const RunOptions& options) {
  if (!options.port || !options.port->HasError() || options.flags & kPDDrawIgnorePortError) return;
  /* A failed read, for example, is no fault of the page: another try may succeed. */
  const auto code = static_cast<BXErrorCode>(options.port->GetTAVError().GetID());
  require(code == 0 || isDamage(code), code);
  failOrNote(doc, options, err::drawingFailed);
}

RunResult PDContentDraw(PDContent& content, const RunOptions& options) {
  return PDContentRunMachine(*PDContentMakeMachine(content, options), content, options);
}

RunResult PDContentDrawWithOCContext(PDContent& content, RunOptions options) {
  const OCContextHolder context(options.ocContext ? PDOCContextMakeCopy(options.ocContext)
                                                  : PDOCContextNewWithOCDisabled(content.doc));
  options.ocContext = context.get();
  options.useOCAsIs = true;
  const RunResult result = PDContentDraw(content, options);
  checkPortError(content.doc, options);
  return result;
}

void PDContentDrawOCDisabled(PDContent& content, uint32_t flags) {
  PDContentDrawWithOCContext(content, {.flags = flags, .preloadFonts = true});
}

void IPRunContentStream(KelObj stream, KelObj resources, PDOCContext ocContext, PDOCContext* contextUsed,
                        MonitorProc monitorProc, void* monitorData) {
  const auto machine =
      std::make_unique<IPMachine>(IPParser::make(stream), DrawingContext(), resources, ocContext);
  if (contextUsed) *contextUsed = machine->ocContext();
  machine->callbacks = {.monitorProc = monitorProc, .monitorData = monitorData};
  machine->Draw();
}

}  // namespace tovk
