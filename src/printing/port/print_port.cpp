/* The core of the PostScript port: error handling, and the scopes of pages and bodies. */
#include "printing/port/print_port.h"

#include "graphics/color/function.h"
#include "graphics/color/monitor.h"
#include "printing/port/color/device_space.h"
#include "support/limits.h"

namespace tovk {
namespace {

using Space = graphics::ColorSpace;

/* Returns the color space of the proof profile or the color management profile, or null for no conversion.
 * A missing proof profile raises; for a missing color management profile the result is null. */
CQELColorSpace profiledSpace(const PrintParamsRec& params) {
  if (params.useProofProfile) {
    const CQELColorSpace space = MakeWorkingSpaceFromUMVProfile(profileFromDescription(params.proofProfile));
    require(static_cast<bool>(space));
    return space;
  }
  if (!params.useColorMgmtMethod) return {};
  return MakeWorkingSpaceFromUMVProfile(profileFromDescription(params.colorMgmtMethod));
}

CQELColorSpace conversionSpaceOf(const PrintJob& job) {
  const CQELColorSpace space = profiledSpace(job.params);
  if (job.plates.onHost()) {
    const bool hasInks = space && (space->family == Space::cmyk || space->family == Space::gray);
    return hasInks ? space : newDeviceSpace(Space::cmyk, plainSpaceFlags);
  }
  if (space) return space;
  const auto model = static_cast<BXAtom>(job.params.colorMgmtValue);
  const Space::Family family = model == atoms::DeviceCMYK  ? Space::cmyk
                               : model == atoms::DeviceRGB ? Space::rgb
                                                           : Space::gray;
  return newDeviceSpace(family, plainSpaceFlags);
}

/* Returns the state that the procset's `initgs` sets. The color is left unknown, so that the page's first
 * color is always written and its inks get listed in the DSC comments. */
PrintGStateRec initialRecord() {
  PrintGStateRec record;
  record.lineWidth = 1;
  record.miterLimit = 10;
  record.flatness = 1;
  record.lineCap = graphics::LineCap::butt;
  record.lineJoin = graphics::LineJoin::miter;
  record.dash.emplace();
  record.strokeAdjust = false;
  record.overprint = false;
  record.intent = color::Intent::relativeColorimetric;
  record.halftone.emplace();
  record.transfer.emplace(4);
  return record;
}

}  // namespace

/* Saves the port's state for this object's lifetime, without writing PostScript. Meanwhile GRestore cannot
 * pop the saved state. */
class PDPSPrintPortImpl::GStackPusher : tovk::NotCopied {
 public:
  explicit GStackPusher(PDPSPrintPortImpl& port) : port_(port), floor_(port.floor_) {
    port.pushState();
    port.floor_ = port.records_.size();
  }
  ~GStackPusher() {
    while (port_.records_.size() >= port_.floor_) port_.popState();
    port_.floor_ = floor_;
  }

  /* Writes a "Q" for each unmatched "q", and raises the port's pending error. */
  void finish() {
    while (port_.records_.size() > port_.floor_) port_.GRestore();
    port_.raisePendingError();
  }

 private:
  PDPSPrintPortImpl& port_;
  const size_t floor_;
};

PDPSPrintPortImpl::PDPSPrintPortImpl(PrintJob& job)
    : job(job), out(job.out), conversionSpace_(conversionSpaceOf(job)), records_(1) {}

TAVRef<PDPSPrintPortImpl> NewPDPSPrintPort(PrintJob& job) { return TAVMake<PDPSPrintPortImpl>(job); }

bool PDPSPrintPortImpl::IsSpotColorCs(const Space& space) {
  if (space.isProcess() || space.family == Space::indexed) return false;
  return !job.params.spotToProcess && !job.plates.HasConvertedPlateColorant(space);
}

void PDPSPrintPortImpl::SetRealError(BXErrorCode code) {
  if (!code || pendingError_) return;
  pendingError_ = code;
  keepError([code] { BXRaise(code); });
}

/* Stores what `guarded` has caught. A client callback that raises kPDPrintRaiseToCancel cancels the job. */
void PDPSPrintPortImpl::storeRaised(std::optional<BXErrorCode> code) {
  if (code != kPDPrintRaiseToCancel) return SetRealError(code.value_or(0));
  job.cancelled = 1;
  SetRealError(err::userCanceled);
}

BXErrorCode PDPSPrintPortImpl::GetRealError() {
  takeError();
  return std::exchange(pendingError_, 0);
}

void PDPSPrintPortImpl::raisePendingError() const { raiseIf(pendingError_); }

void PDPSPrintPortImpl::checkCancel() { require(!job.askCancel(), err::userCanceled); }

graphics::Matrix PDPSPrintPortImpl::toUser(const Matrix& toDevice) const {
  return toDevice == state().matrix ? Matrix{} : toDevice * state().matrix.inverse().value_or(Matrix{});
}

graphics::ColorOptions PDPSPrintPortImpl::colorOptions() const {
  graphics::ColorOptions options;
  graphics::takeColorOptions(state(), options);
  /* `zeroFunction()` stands for the printer's default function. These options are for conversions in the
   * library, so replace it by null. Null selects the library's default, which prints black with black ink. */
  for (graphics::FunctionRef* function : {&options.blackGeneration, &options.undercolorRemoval})
    if (*function == zeroFunction()) *function = {};
  return options;
}

void PDPSPrintPortImpl::writePage(const std::function<void()>& write) {
  GStackPusher page(*this);
  written() = initialRecord();
  sampledSteps = 0;
  SetColorServer(QELNewConstantServer(newDeviceSpace(Space::gray), {0}), {}, false);
  write();
  page.finish();
}

void PDPSPrintPortImpl::writeSkippable(const std::function<void()>& write,
                                       const std::function<void(size_t)>& announce) {
  require(bodies_ < limits::postScriptBodies, err::tooComplex);
  if (!out.inBody()) pageDepth_ = job.levels.depth();
  PSOutput::Held text(out);
  {
    ++bodies_;
    auto leave = onExit([this] { --bodies_; });
    const IDcacheSaver level(job.levels);
    GStackPusher saved(*this);
    write();
    saved.finish();
  }
  if (!announce) return;
  announce(text.stop());
  text.release();
}

bool PDPSPrintPortImpl::writeUnlessDamaged(const std::function<void()>& write) {
  raisePendingError();
  if (!unlessDamaged([&] { writeSkippable(write, [](size_t) {}); })) return true;
  GetRealError();
  return false;
}

void PDPSPrintPortImpl::writeBody(const BodyOptions& options, const std::function<void()>& write) {
  auto writeInside = [&] {
    const PrintGStateRec outer = std::exchange(written(), {});
    PrintGStateRec& record = written();
    record.colorForbidden = options.colorForbidden || (outer.colorForbidden && !options.isPatternCell);
    record.inPatternCell = options.isPatternCell || outer.inPatternCell;
    record.inGlyph = options.isGlyph || outer.inGlyph;
    record.matrix = options.toDevice && options.toDevice->inverse() ? *options.toDevice : outer.matrix;
    record.clipBox = mapBounds(options.bounds, record.matrix);
    record.color.plateStates.fill(PlateState::painted);

    graphics::DrawingState& wanted = changed();
    wanted.matrix = record.matrix;
    wanted.path.clear();
    wanted.color = {};
    wanted.mask = {};
    if (options.isPatternCell) wanted.overprint = false;
    write();
  };
  writeSkippable(writeInside, [this](size_t) { out.write("{"); });
  out.write("}");
}

void PDPSPrintPortImpl::writeAhead(const std::function<void()>& write) {
  const uint32_t pageDepth = out.inBody() ? pageDepth_ : job.levels.depth();
  auto restoreDepth = onExit([this, before = pageDepth_] { pageDepth_ = before; });
  auto restoreProxy =
      onExit([this, before = std::exchange(trappingProxy, false)] { trappingProxy = before; });
  const SaveLevels::Hidden bodies(job.levels, pageDepth);
  const PSOutput::Ahead ahead(out);
  GStackPusher saved(*this);
  written().colorForbidden = written().inPatternCell = written().inGlyph = false;
  write();
  saved.finish();
}

}  // namespace tovk
