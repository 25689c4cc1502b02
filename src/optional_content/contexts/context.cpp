/* Creates, initializes and frees optional-content contexts. */
#include "optional_content/contexts/context.h"

#include <algorithm>

#include "optional_content/configurations.h"
#include "optional_content/intents.h"

using namespace tovk;

// Taking over the registry's change count along with its group count leaves Sync nothing to do
// until the registry changes again.
PDOCContextRec::PDOCContextRec(OCProperties& owner)
    : registry(&owner), registryChanges(owner.changeCount()), stamp{owner.NextSerial()} {
  states.resize(owner.nextGroupIndex());
}

void PDOCContextRec::Sync() {
  if (registryChanges == registry->changeCount()) return;
  // States are found by group index, so existing slots must keep their place. When nextGroupIndex
  // has gone from 3 to 5, slots 3 and 4 are appended and 0 to 2 stay as they were.
  states.resize(registry->nextGroupIndex());
  registryChanges = registry->changeCount();
  noteChange();
}

void PDOCContextRec::detach() {
  // From here on synced raises for this context, while PDOCContextRelease can still delete it
  // without touching the registry.
  registry = nullptr;
  stack.clear();
}

void PDOCContextRec::Init(PDOCContextInitMode mode, PDOCContext other, PDOCConfig config) {
  noteChange();
  switch (mode) {
    case kPDOCInitAllOff:
    case kPDOCInitAllOn:
      // Replaces whole records, so user overrides are cleared as well.
      std::ranges::fill(states, OCGStateRec{mode == kPDOCInitAllOn});
      nonOCDrawing = true;
      break;
    case kPDOCInitFromContext:
      // Assigns the settings part alone; registry, references, stamp and stack remain this
      // context's own. A context of another document is refused, since its group indices would
      // denote other groups.
      if (other) static_cast<OCContextSettings&>(*this) = synced(other, registry->doc());
      break;
    case kPDOCInitFromConfig:
      if (config) InitFromConfig(config);
      nonOCDrawing = true;
      break;
  }
  // The stacked records carry visibility worked out from the former settings.
  ResetOCMDStack();
}

void PDOCContextRec::InitFromConfig(PDOCConfig config) {
  requireMember(*registry, config);
  const KelObj dict = config->GetDict();
  const PDOCConfigBaseState base = GetBaseState(dict);
  if (base != kPDOCBaseStateUnchanged) std::ranges::fill(states, OCGStateRec{base == kPDOCBaseStateOn});
  for (PDOCG group : registry->OCGListFromKelArray(entryOf(dict, atoms::ON))) SetOCGState(group, true);
  // Applied after ON, so that OFF wins for a group in both, as in PDOCGGetInitialState. With base
  // state OFF, ON naming A and B, and OFF naming B, A ends on and B off.
  for (PDOCG group : registry->OCGListFromKelArray(entryOf(dict, atoms::OFF))) SetOCGState(group, false);
  SetIntent(OCIntentGet(dict));
}

void PDOCContextRec::SetIntent(std::span<const BXAtom> names) {
  // Keyed by index, so that repeated names collapse into one and the rest come out in the order
  // that the intent member requires.
  Map<size_t, BXAtom> ordered;
  for (BXAtom name : names) ordered[registry->IntentIndex(name)] = name;
  intent.clear();
  for (const auto& [index, name] : ordered) {
    intent.push_back(name);
    if (name == atoms::All) break;
  }
  noteChange();
}

void PDOCContextRec::SetOCGState(PDOCG group, bool on) {
  // The exchange returns the former state, so the change count moves only on a real flip. The user
  // override is untouched.
  if (std::exchange(states[group->index].on, on) != on) noteChange();
}

namespace tovk {

PDOCContextRec& synced(PDOCContext context) {
  require(context && context->registry);
  context->Sync();
  return *context;
}

PDOCContextRec& synced(PDOCContext context, PDDoc doc) {
  require(synced(context).registry->doc() == doc, err::differentDocuments);
  return *context;
}

PDOCContextRec& synced(PDOCContext context, const KelObjContainer* handle) {
  requireMember(*synced(context).registry, handle);
  return *context;
}

PDOCContext PDOCContextAddRef(PDOCContext context) {
  // The document context is not counted, here or in PDOCContextRelease, so that clients cannot end
  // it by releasing it.
  if (context && !context->isDocContext()) ++context->references;
  return context;
}

void PDOCContextRelease(PDOCContext context) {
  if (!context || context->isDocContext() || --context->references > 0) return;
  // The registry must drop its pointer before the record is deleted, or it could later detach
  // freed memory. A detached context has no registry to tell.
  if (context->registry) context->registry->forgetContext(context);
  delete context;
}

uint32_t PDOCContextGetChangeCount(PDOCContext context) {
  return context ? synced(context).stamp.changeCount : 0;
}

// Returns the serial drawn from the registry at construction, not a number of states; 0 stands for
// no context.
uint32_t PDOCContextGetStateCount(PDOCContext context) { return context ? synced(context).stamp.serial : 0; }

bool PDOCContextCheckChanged(PDOCContext context, OCContextStamp* saved) {
  const OCContextStamp now = synced(context).stamp;
  // Saves the current stamp while testing it, so a second call returns false until something
  // changes. As the serial is part of the stamp, going from serial 4 to serial 5 counts as a
  // change even at equal change counts.
  return std::exchange(*saved, now) != now;
}

}  // namespace tovk

PDOCContext PDDocGetOCContext(PDDoc doc) {
  return edge([&] { return OCProperties::Get(doc).GetDocContext(); });
}

PDOCContext PDOCContextNew(PDOCContextInitMode mode, PDOCContext other, PDOCConfig config, PDDoc doc) {
  return edge([&] {
    OCContextHolder context(OCProperties::Get(doc).NewContext());
    PDOCContextInit(context.get(), mode, other, config);
    return context.release();
  });
}

PDOCContext PDOCContextNewWithInitialState(PDDoc doc) {
  return edge([&] { return PDOCContextNew(kPDOCInitFromConfig, nullptr, PDDocGetOCConfig(doc), doc); });
}

PDOCContext PDOCContextNewWithOCDisabled(PDDoc doc) {
  return edge([&] {
    const PDOCContext context = OCProperties::Get(doc).NewContext();
    context->drawType = kPDOCDrawAll;
    // The draw type was set directly, without changeContext, so the change has to be counted by
    // hand.
    context->noteChange();
    return context;
  });
}

PDOCContext PDOCContextMakeCopy(PDOCContext context) {
  // Asking the context for its document raises for null, which Init alone would accept as nothing
  // to copy.
  return edge(
      [&] { return PDOCContextNew(kPDOCInitFromContext, context, nullptr, PDOCContextGetPDDoc(context)); });
}

void PDOCContextInit(PDOCContext context, PDOCContextInitMode mode, PDOCContext other, PDOCConfig config) {
  edge([&] {
    changeContext(context, kPDOCContextInitialized, nullptr,
                  [&](PDOCContextRec& record) { record.Init(mode, other, config); });
  });
}

void PDOCContextFree(PDOCContext context) { PDOCContextRelease(context); }

PDDoc PDOCContextGetPDDoc(PDOCContext context) {
  return edge([&] { return synced(context).registry->doc(); });
}
