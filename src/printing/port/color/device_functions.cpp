/* Transfer functions, black generation and undercolor removal. */
#include <algorithm>

#include "graphics/color/function.h"
#include "printing/port/color/color_setting.h"
#include "printing/port/color/color_spaces.h"
#include "printing/port/functions/functions.h"
#include "printing/port/print_port.h"

namespace tovk {
namespace {

using graphics::FunctionRef;

/* A null function is written as the identity. */
void writeTransfer(PDPSPrintPortImpl& port, const FunctionRef& function) {
  if (function) {
    WritePSFunction(port, function, ResKind::transferFunction);
  } else {
    port.out.write("{} ");
  }
}

// In host-based separation, writes one transfer function per process plate; otherwise writes one
// operator for the whole list. The list must hold at least one function, because the comparison
// below starts at the second.
void writeTransfers(PDPSPrintPortImpl& port, const graphics::FunctionList& functions) {
  PrintJob& job = port.job;
  if (job.plates.onHost())
    return forEachPlate(job, [&](size_t plate) {
      // A negative index marks a plate with no entry in the list, so its transfer function is left
      // alone.
      if (job.plates[plate].processIndex < 0) return;
      writeTransfer(port, functions[static_cast<size_t>(job.plates[plate].processIndex)]);
      job.out.print("settransfer\n");
    });
  // Compares each function with the one before it, which is enough to show that they are all
  // equal. Two null functions should also count as alike here, since both are written as the
  // identity.
  const bool allAlike =
      std::equal(functions.begin() + 1, functions.end(), functions.begin(), graphics::FunctionEqual);
  for (size_t i = 0; i < (allAlike ? 1 : functions.size()); ++i) writeTransfer(port, functions[i]);
  // The name is put together from two choices. Equal functions without combineTransfer give one
  // operand and settransfer; differing functions with it give all operands and
  // concatandsetcolortransfer.
  job.out.print("%sset%stransfer\n", job.params.combineTransfer ? "concatand" : "", allAlike ? "" : "color");
}

/* Writes black generation or undercolor removal with the operator `op`, unless the printer already has
 * that function (recorded in `field`). `function` comes from the color space and overrides `ofState`,
 * which comes from the graphics state. Null and `zeroFunction()` both mean the device default. */
void writeIfChanged(PDPSPrintPortImpl& port, FunctionRef function, const std::optional<FunctionRef>& ofState,
                    std::optional<FunctionRef> PrintGStateRec::* field, ResKind kind, const char* op) {
  // Turning the zero function into null gives the device default a single form, so the comparison
  // below does not take its two forms for a change.
  if (!function && ofState && *ofState != zeroFunction()) function = *ofState;
  // An empty record counts as null. A default therefore writes nothing at first, but is written
  // once another function has been recorded.
  if (FunctionEqual((port.written().*field).value_or(FunctionRef()), function)) return;
  WritePSFunction(port, function, kind);
  port.out.print("%s\n", op);
  port.written().*field = function;
}

// Follows base and alternate spaces, so an Indexed space over DeviceRGB qualifies, while RGB with
// a profile does not.
bool EndsInDeviceRGB(const graphics::ColorSpace& space) {
  const graphics::ColorSpace* process = processSpaceBehind(space);
  return process && process->family == graphics::ColorSpace::rgb && !process->profile;
}

}  // namespace

void PDPSPrintPortImpl::SetTransfer(graphics::FunctionList functions) {
  guarded([&] {
    StatePort::SetTransfer(std::move(functions));
    // Read back from the state because the argument has been moved from. The state is updated even
    // when the job emits no transfer functions.
    const graphics::FunctionList wanted = state().transfer;
    if (!job.params.emitTransfer || !written().setsDeviceFunctions()) return;
    const auto& before = written().transfer;
    if (before && std::equal(wanted.begin(), wanted.end(), before->begin(), graphics::FunctionEqual)) return;
    writeTransfers(*this, wanted);
    written().transfer = wanted;
  });
}

void EmitPendingBGAndUCR(PDPSPrintPortImpl& port, const graphics::ColorSpace& given) {
  if (!EndsInDeviceRGB(given) || !port.written().setsDeviceFunctions()) return;
  // The functions are taken from the process space at the end of the chain, not from the Indexed
  // or ink space that was given.
  const graphics::ColorSpace* space = processSpaceBehind(given);
  if (port.job.params.emitBlackGeneration)
    writeIfChanged(port, space->blackGeneration, port.state().blackGeneration,
                   &PrintGStateRec::blackGeneration, ResKind::blackGeneration, "setblackgeneration");
  if (port.job.params.emitUndercolorRemoval)
    writeIfChanged(port, space->undercolorRemoval, port.state().undercolorRemoval,
                   &PrintGStateRec::undercolorRemoval, ResKind::undercolorRemoval, "setundercolorremoval");
}

}  // namespace tovk
