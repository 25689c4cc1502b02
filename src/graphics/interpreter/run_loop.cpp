/* The loop over the instructions of a content, and the ways in which it ends early. */
#include "graphics/interpreter/machine.h"
#include "graphics/state.h"
#include "objects/names.h"
#include "support/time/clock.h"

namespace tovk {
namespace {

constexpr uint32_t ticksBetweenCancelChecks = 30;

}  // namespace

const IPMachine::Handler IPMachine::handlers[] = {
    &IPMachine::OpNothing,
#define OPERATOR(constant, keyword, signature, parse, execute) &IPMachine::execute,
#include "graphics/interpreter/operators/operators.def"
#undef OPERATOR
};

/* Runs all instructions of the current context, which is compiled already. */
void IPMachine::ExecuteParsed() {
  IPExecContext& context = *execContext_;
  context.startState = &state();
  gstateStack.Push(); /* keeps *startState unchanged: the operators work on a copy */
  context.stackFloor = gstateStack.depth();
  const auto unwind = onExit([&] { EndContent(); });
  PDContentInterpRun(context.parser->content().instructions);
}

/* Closes the text object, marked-content sequences and saved states that the content left open. */
void IPMachine::EndContent() noexcept {
  IPExecContext& context = *execContext_;
  if (context.textGroupOpen) ignoreErrors([&] { endTextKnockout(); });
  context.textClipItems.clear();
  context.textClipGlyphs = 0;
  context.ignoredSaves = 0;
  while (context.markedContentDepth > 0) ignoreErrors([&] { endMarkedContent(); });
  while (gstateStack.depth() > context.stackFloor) GRestore();
  gstateStack.Pop();
}

/* Runs `instructions`. One that raises for a fault in the file is reported, and the next one follows. */
void IPMachine::PDContentInterpRun(std::span<const Instruction> instructions) {
  const Instruction* next = instructions.data();
  const Instruction* const end = next + instructions.size();
  while (const BXErrorCode fault = unlessDamaged([&] { execute(next, end); })) {
    if (run_->stopped) return;
    ReportError(fault, operatorName(next[-1].op));
  }
}

void IPMachine::execute(const Instruction*& next, const Instruction* end) {
  IPExecContext& context = *execContext_;
  const CompiledContent& content = context.parser->content();
  while (next != end && !run_->stopped) {
    if (callbacks.cancelProc && CheckCancel()) return;
    const Instruction& instruction = *next++;
    context.current = &instruction;
    (this->*handlers[static_cast<size_t>(instruction.op)])(Operands(content, instruction));
  }
}

/* The callback may draw what this run is just drawing, so the recursion guards of the run are set aside. */
bool RunCallbacks::cancels() const {
  if (!cancelProc) return false;
  GraphicsState& thread = graphicsState();
  require(thread.clientCallbacks < limits::nestedCallbacks, err::badNestedContent);
  ++thread.clientCallbacks;
  const RecursionGuard* const guard = std::exchange(thread.innermostGuard, nullptr);
  const auto restore = onExit([&] {
    thread.innermostGuard = guard;
    --thread.clientCallbacks;
  });
  return cancelProc(cancelData);
}

void IPMachine::stopUnless(BXErrorCode failure, bool goOn) {
  if (run_->stopped || (goOn && failure == 0)) return;
  run_->stopped = true;
  run_->failure = failure;
}

bool IPMachine::CheckCancel(bool force) {
  if (run_->stopped || !callbacks.cancelProc) return run_->stopped;
  const uint32_t now = BXTickCount();
  if (!force && run_->lastCancelCheck && now - *run_->lastCancelCheck < ticksBetweenCancelChecks)
    return false;
  run_->lastCancelCheck = now;
  bool cancels = false;
  const BXErrorCode failure = attempt([&] { cancels = callbacks.cancels(); });
  /* Too many drawings inside each other end only the innermost one. */
  if (failure != err::badNestedContent) run_->cancelError = failure;
  stopUnless(failure, !cancels);
  return run_->stopped;
}

void IPMachine::Monitor(const MonitorEvent& event) {
  if (!monitors() || run_->stopped) return;
  bool goOn = true;
  const BXErrorCode failure =
      attempt([&] { goOn = callbacks.monitorProc(*this, event, callbacks.monitorData); });
  stopUnless(failure, goOn);
}

void IPMachine::ReportError(BXErrorCode code, const char* detail) {
  charge(cost::ofFault);
  warnOfContent(execContext_->parser->owner(), code, detail);
  tellErrorProc(code, detail);
}

void IPMachine::tellErrorProc(BXErrorCode code, const char* detail) {
  require(callbacks.errorProc, code);
  callbacks.errorProc(callbacks.errorData, code, detail);
}

void IPMachine::ReportError(BXErrorCode code, KelObj name) {
  ReportError(code, KelNameGetString(name).data());
}

}  // namespace tovk
