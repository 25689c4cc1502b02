/*
 * Sets up a machine, runs its content once and turns the outcome into a result or an error. Draw
 * guards the shared library state around Step, which compiles the content, prepares port and
 * colors, opens the groups and executes. Machines for cells and masks share the parent's run
 * record and budget, so a stop noted by one is seen by the others. The rest looks up resources and
 * keeps or tests bounds in base space.
 */
#include "graphics/interpreter/machine.h"

#include "document/document.h"
#include "graphics/interpreter/color_environment.h"
#include "graphics/interpreter/group_reports.h"
#include "graphics/interpreter/port_colors.h"
#include "graphics/interpreter/print_port.h"
#include "graphics/state.h"
#include "objects/document.h"
#include "objects/type_tests.h"
#include "optional_content/error_codes.h"
#include "support/files/error_codes.h"
#include "support/files/file_classes.h"

namespace tovk {
namespace {

using PortOptions = graphics::Port::OptionsChange;

constexpr double cullMarginInPixels = 2;

// Converts the margin from pixels to base space by mapping one device pixel back and taking its
// longer side. If the matrix scales by 2, a pixel is 0.5 units wide and the margin is 1. With a
// singular matrix, or a port that is not a raster, the margin is simply 2 units.
double cullMargin(const DrawingContext& drawing) {
  const auto toBase = drawing.matrix.inverse();
  if (!toBase || drawing.port->GetPortType() != graphics::Port::raster) return cullMarginInPixels;
  const graphics::Rect pixel = toBase->map(graphics::Rect{0, 0, 1, 1});
  return cullMarginInPixels * std::max(pixel.width(), pixel.height());
}

}  // namespace

IPMachine::IPMachine(ParserRef parser, DrawingContext drawing, KelObj resources, PDOCContext ocContext,
                     bool shareOC)
    : drawingContext(std::move(drawing)) {
  // This comes first because document(), used for the budget and the optional content, reads the
  // parser of this context.
  topContext_.Reset(std::move(parser), resources);
  budget = &ownBudget_.emplace(document());
  UpdateRunFlags();
  IPMachineSetupOCContext(ocContext, shareOC);
}

IPMachine::IPMachine(IPMachine& parent, ParserRef parser, graphics::PortRef port, PDOCContext ocContext)
    : settings(parent.settings),
      callbacks{.errorProc = parent.callbacks.errorProc,
                .errorData = parent.callbacks.errorData,
                .cancelProc = parent.callbacks.cancelProc,
                .cancelData = parent.callbacks.cancelData},
      drawingContext(parent.drawingContext, std::move(port)),
      outputIntentSpace(parent.outputIntentSpace),
      type3Usage(parent.type3Usage),
      budget(parent.budget),
      run_(parent.run_) {
  // These settings concern the page as a whole. If they stayed on, a cell or mask would, for
  // example, paint the page background into its own recording.
  settings.measureBBox = false;
  settings.runMode = RunMode::normal;
  settings.paintPageBackground = false;
  settings.pageGroupOn = false;
  settings.paperThroughProfile = false;
  topContext_.Reset(std::move(parser), parent.execContext().resources);
  UpdateRunFlags();
  IPMachineSetupOCContext(ocContext ? ocContext : parent.ocContext_, false);
}

IPMachine::~IPMachine() = default;

/* Caches what the handlers need to know about the port. */
void IPMachine::UpdateRunFlags() {
  draws_ = port().GetPortType() != graphics::Port::null;
  printPort_ = dynamic_cast<PrintPort*>(&port());
  cullMargin_ = cullMargin(drawingContext);
}

void IPMachine::IPMachineSetupOCContext(PDOCContext ocContext, bool shareOC) {
  auto* doc = static_cast<PDDoc>(KelDocGetPDDoc(document()));
  require(doc, err::noSuchDocument);
  require(!ocContext || PDOCContextGetPDDoc(ocContext) == doc, err::differentDocuments);
  const PDOCContext ofDocument = PDDocGetOCContext(doc);
  // Even with `shareOC`, the document's own context is copied, not shared.
  const bool shares = shareOC && ocContext && ocContext != ofDocument;
  heldOCContext_.reset(shares ? PDOCContextAddRef(ocContext)
                              : PDOCContextMakeCopy(ocContext ? ocContext : ofDocument));
  ocContext_ = heldOCContext_.get();
}

PDContentDrawResult IPMachine::Draw(const graphics::Rect& bounds) {
  // A machine runs only once: a second call returns at once and reports a finished run.
  if (std::exchange(finished_, true)) return {.finished = true};
  const bool wasPrinting = std::exchange(graphicsState().printing, settings.printing);
  IPMachine* const outer = std::exchange(graphicsState().runningMachine, this);
  // The error is held as a code, so the lines below restore the outer machine and printing mode
  // before it is raised again. This keeps nested runs in order.
  const BXErrorCode error = attempt([&] { Step(bounds); });
  graphicsState().runningMachine = outer;
  graphicsState().printing = wasPrinting;
  return IPMachineGetRunState(error);
}

/* Returns the result of a run that ended with `error`, which is 0 for none. Raises if the run failed. */
PDContentDrawResult IPMachine::IPMachineGetRunState(BXErrorCode error) const {
  if (!run_->stopped) {
    // Neither flag is set in this result, which tells the caller that bytes are still missing. A
    // recording machine raises instead, so that a partial recording does not pass for a complete
    // one.
    if (error == err::bytesNotReady && settings.allowBytesNotReady && !isRecording()) return {};
    require(error == 0, error);
    return {.finished = true};
  }
  require(!isRecording(), err::userCanceled); /* a partly recorded pattern cell must not be cached */
  // What remains after this is a stop on request, which is not an error.
  require(run_->failure == 0, run_->failure);
  return {.interrupted = true};
}

void IPMachine::Step(const graphics::Rect& bounds) {
  /* Only streams are guarded against recursion: a callback may run the same page again. */
  const RecursionGuard guard(isStream(topContext_.owner) ? topContext_.owner : kelNullObj, atoms::Contents);
  const BXFile file = PDOCContextGetPDDoc(ocContext_)->file;
  const BXFileModeScope fileMode(file, settings.allowBytesNotReady, file != nullptr);
  // The content must be compiled before the test below can ask which operators it has.
  compileAndCharge(*topContext_.parser);
  if (settings.preloadFonts) preloadFonts();
  topContext_.runMode = draws_ ? settings.runMode : RunMode::normal;
  // Returning here is cheap and needs no cleanup, since neither the port nor the graphics state
  // has been touched.
  if (topContext_.runMode == RunMode::xobjectsOnly && !topContext_.parser->content().has(Operator::doXObject))
    return;

  // The order of these objects matters, since they are destroyed in reverse: first the page and
  // document reports close, then the transparency group, then the color engine's scope, and last
  // the graphics state is restored.
  const SavedState saved(*this);
  const ColorEngineScope engine(*this);
  BeginContent(bounds);
  const bool groupOpen = BeginPageGroup();
  const auto endGroup = onExit([&] {
    if (groupOpen) port().EndTransparencyGroup();
  });
  const GroupReport documentGroup = GroupReport::ofDocument(*this);
  const GroupReport pageGroup = GroupReport::ofPage(*this);
  ExecuteParsed();
}

void IPMachine::BeginContent(const graphics::Rect& bounds) {
  contentVisible_ = PDOCContextContentIsVisible(ocContext_);
  IEGStateRec& start = changeState();
  const graphics::Rect visibleRect = drawingContext.deviceBounds & bounds;
  // Intersected, not assigned, because the state may have been given a clip before Draw.
  start.clipBounds = start.clipBounds & visibleRect;
  start.ForgetInstalledColor();
  if (draws_) {
    if (port().GetPortType() == graphics::Port::raster) port().SetStrokeAdjust(true);
    IPSetPortColorDefaults(port());
    if (!settings.printing && !isRecording()) {
      port().PortOptions(PortOptions::replace, drawingContext.antialiasLevel);
      port().SetLinearizationFunction(settings.overprintPreview ? CQELFunction() : gammaFunction());
    }
    if (settings.zeroWidthLines) port().SetLineWidth(0);
  }
  IPMachineSetupColorEnvironment(*this, topContext_.owner);
  // Colors set before Draw survive, since ResetColors changes only a color that has no space.
  if (!state().fill.space || !state().stroke.space) ResetColors();

  const bool onRaster = port().GetPortType() == graphics::Port::raster;
  const bool whitePaper =
      draws_ && settings.printing && settings.usePrinterProfile && settings.paperThroughProfile;
  // An unbounded clip gives no finite rectangle to paint, so the background is skipped then.
  if (((settings.paintPageBackground && onRaster) || whitePaper) && !isUnbounded(state().clipBounds))
    PaintPageBackground(state().userClipBounds(), true);
}

/* Opens the page's transparency group if the settings ask for it, and returns whether it did. On a raster
 * port the caller has opened that group already. */
bool IPMachine::BeginPageGroup() {
  if (!draws_) return false;
  const IPParser& page = *topContext_.parser;
  // Noted before the return below, because content whose group was opened elsewhere needs it too.
  topContext_.inKnockoutGroup = IPParserGroupIsKnockout(page);
  /* Whoever draws a stream, such as the group of a soft mask, has opened its group. */
  if (isStream(topContext_.owner) || !settings.pageGroupOn) return false;
  port().StartTransparencyGroup(drawingContext.contentBox & state().clipBounds, topContext_.blendSpace,
                                IPParserGroupIsIsolated(page), topContext_.inKnockoutGroup);
  return true;
}

void IPMachine::Parse(IPParser& parser) {
  if (parser.parsed()) return;
  parser.ParseAll(execContext_->resources,
                  {.onError = [this](BXErrorCode code, const char* detail) { tellErrorProc(code, detail); },
                   .cancels = [this] { return CheckCancel(); }});
}

KelObj IPMachine::IPMachineLookupResource(BXAtom category, KelObj name) {
  /* The enclosing contexts are searched too: many forms use resources that only the page has, though the
   * standard no longer allows that. */
  for (const IPExecContext* context = execContext_; context; context = context->outer) {
    // The innermost match wins. A context that has the category but not the name does not end the
    // search; it goes on outward.
    const KelObj entries = dictOf(context->resources, category);
    if (isNull(entries)) continue;
    if (const KelObj found = KelDictGetKey(entries, name); !isNull(found)) return found;
  }
  lacksResource = true;
  return kelNullObj;
}

/* ---- Bounds ---- */

/* Whether content hidden by optional content counts for markBBox too. */
bool IPMachine::IPMachineOCDrawsAll() const {
  return !PDOCContextTestFlags(ocContext_, kOCSkipHiddenContent);
}

void IPMachine::IPMachineAddToMarkBBox(const graphics::Rect& bounds) {
  if (!settings.measureBBox || !(contentVisible_ || IPMachineOCDrawsAll())) return;
  // Only the part inside the clip counts, so a mark that is clipped away entirely does not enlarge
  // the box.
  const graphics::Rect seen = mapBounds(bounds, state().ctm) & state().clipBounds;
  if (!holdsNothing(seen)) markBBox = unite(markBBox, seen);
}

graphics::Rect IPMachine::MeasureSilently(const std::function<void()>& run) {
  const auto before = std::tuple(draws_, settings, callbacks, markBBox, shownCharCount);
  // Pushes the graphics state alone, not through GSave, because the port must not notice the
  // measuring.
  gstateStack.Push();
  const auto restore = onExit([&] {
    std::tie(draws_, settings, callbacks, markBBox, shownCharCount) = before;
    gstateStack.Pop();
  });
  draws_ = false;
  settings = {.measureBBox = true};
  callbacks.textProc = nullptr;
  callbacks.monitorProc = nullptr;
  markBBox = noBounds;
  // With an identity CTM the current user space serves as base space, so the box comes out in the
  // caller's user space. The clip is lifted so that hidden parts are measured too.
  changeState().ctm = {};
  changeState().clipBounds = unboundedRect;
  run();
  // The result is copied before `restore` runs and puts the previous box back.
  return markBBox;
}

bool IPMachine::IPRectOutsideVisible(const graphics::Rect& bounds) const {
  const graphics::Rect& clip = state().clipBounds;
  // The margin also gives a line of zero height some area, so it is not dropped as empty. With a
  // margin of 1, a mark that ends 0.5 units outside the clip still counts as visible.
  return holdsNothing(clip) || holdsNothing(outset(IPMachineRectToDevice(bounds), cullMargin_) & clip);
}

}  // namespace tovk
