/* BMC, BDC, MP, DP and EMC. Every sequence pushes one optional-content membership dictionary (null when
 * the sequence has none) onto ocContext_, which thus knows whether the current operator is visible. */
#include "graphics/interpreter/group_reports.h"
#include "objects/names.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

/* Returns the membership that the property list of an OC sequence stands for; null if the list is missing. */
PDOCMD IPMachineLookupOCMD(KelObj properties) {
  return isDict(properties) ? PDOCMDGetFromKelObj(properties) : nullptr;
}

}  // namespace

// contentVisible_ caches the answer of ocContext_ for the painting operators, which read only the
// flag. It must be recomputed after every push and pop, or marks would be shown or hidden by the
// rules of another sequence.
void IPMachine::IPMachinePushOCMD(PDOCMD membership) {
  PDOCContextPushOCMD(ocContext_, membership);
  contentVisible_ = PDOCContextContentIsVisible(ocContext_);
}

void IPMachine::IPMachinePopOCMD() {
  PDOCContextPopOCMD(ocContext_);
  contentVisible_ = PDOCContextContentIsVisible(ocContext_);
}

// Does nothing without a callback or once the run has stopped. A tag that is not a name, such as
// the default one at the end of a sequence, is passed as BXAtomNull.
void IPMachine::tellSequenceProc(MonitorEvent::Kind kind, KelObj tag, KelObj properties) {
  if (!callbacks.sequenceProc || run_->stopped) return;
  const MonitorEvent event = {kind,
                              {execContext_->parser->content(), *execContext_->current},
                              noBounds,
                              isName(tag) ? KelNameValue(tag) : BXAtomNull,
                              properties};
  // Stays true if the callback fails before it returns, so that `failure` alone then tells
  // stopUnless what happened.
  bool goOn = true;
  const BXErrorCode failure =
      attempt([&] { goOn = callbacks.sequenceProc(*this, event, callbacks.monitorData); });
  stopUnless(failure, goOn);
}

void IPMachine::OpBMC(Operands operands) {
  if (monitors())
    Monitor({MonitorEvent::beginMarkedContent, operands, noBounds, KelNameValue(operands.name()), {}});
  // The null entry is needed, because endMarkedContent pops one entry for each sequence, whether
  // or not it is optional content.
  IPMachinePushOCMD(nullptr);
  ++execContext_->markedContentDepth;
  tellSequenceProc(MonitorEvent::beginMarkedContent, operands.name());
  if (IPMachineWantsMarkedContent(*this))
    beginMarkedContentGroup(*this, {.tag = settings.reportMarkedContent ? operands.name() : kelNullObj});
}

void IPMachine::OpMP(Operands operands) {
  if (monitors()) Monitor({MonitorEvent::markPoint, operands, noBounds, KelNameValue(operands.name()), {}});
  if (settings.reportMarkedContent) beginMarkedContentGroup(*this, {.tag = operands.name(), .isPoint = true});
}

void IPMachine::OpBDC(Operands operands) { OpBDCDP(operands, false); }
void IPMachine::OpDP(Operands operands) { OpBDCDP(operands, true); }

// Optional content needs the tag OC and a property list given by name, and a point never hides
// anything. Replacement text is taken only from a Span whose list is written inline, and only for
// a recording port.
void IPMachine::OpBDCDP(Operands operands, bool isPoint) {
  const CompiledContent& content = operands.content();
  const MarkedContentRecord& record = content.markedContent[operands.record()];
  MarkedContentInfo info = {.tag = content.names[record.tag], .isPoint = isPoint};
  const bool named = record.properties.type == Operand::name;
  const bool isOptional = named && !isPoint && isName(info.tag, atoms::OC);
  const bool mayReplaceText =
      !named && port().GetPortType() == graphics::Port::recording && KelNameGetString(info.tag) == "Span";

  // The properties are read only if something below uses them. An error is kept in `fault` and
  // reported last, so that a damaged list still gets its push and its depth count, and the
  // matching EMC finds both.
  const BXErrorCode fault = unlessDamaged([&] {
    if (!isOptional && !mayReplaceText && !monitors() && !callbacks.sequenceProc && !settings.reportMetadata)
      return;
    info.properties = execContext_->parser->properties(operands.record());
    // For a named list the parser yields just the name, which is looked up in the resources here.
    if (named) info.properties = IPMachineLookupResource(atoms::Properties, info.properties);
    if (isOptional) info.membership = IPMachineLookupOCMD(info.properties);
  });
  if (monitors()) {
    const auto kind =
        isPoint ? MonitorEvent::markPointWithProperties : MonitorEvent::beginMarkedContentWithProperties;
    Monitor({kind, operands, noBounds, KelNameValue(info.tag), info.properties});
  }
  if (!isPoint) {
    IPMachinePushOCMD(info.membership);
    ++execContext_->markedContentDepth;
    tellSequenceProc(MonitorEvent::beginMarkedContentWithProperties, info.tag, info.properties);
  }
  if (IPMachineWantsMarkedContent(*this)) beginMarkedContentGroup(*this, info);
  if (mayReplaceText) actualText = stringBytes(entryOf(info.properties, atoms::ActualText));
  if (fault) ReportError(fault);
}

void IPMachine::OpEMC(Operands operands) {
  // DoForm pushes a membership too but does not count it here, so an EMC with no open sequence
  // must not pop anything.
  if (execContext_->markedContentDepth == 0) return;
  endMarkedContent();
  if (monitors()) Monitor(MonitorEvent::endMarkedContent, operands);
}

void IPMachine::endMarkedContent() {
  --execContext_->markedContentDepth;
  // Told before the pop, as the beginning is told after the push, so the callback finds the
  // sequence's own visibility in force both times.
  tellSequenceProc(MonitorEvent::endMarkedContent);
  IPMachinePopOCMD();
  if (IPMachineWantsMarkedContent(*this)) BeginEndGroupInfo::End(port());
  actualText.clear();
}

}  // namespace tovk
