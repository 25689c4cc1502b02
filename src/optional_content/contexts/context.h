/* An optional content context: the state of every group (OCG) of a document, the settings that decide what
 * is drawn, and the stack of the membership dictionaries (OCMD) that enclose the content being
 * interpreted. */
#pragma once

#include <span>

#include "optional_content/contexts/visibility.h"
#include "optional_content/registry.h"
#include "support/notifications.h"

namespace tovk {

struct OCGStateRec {
  bool on = true;
  bool userOverride = false;
};

/* Whether content inside a membership dictionary is visible, taking all enclosing ones into account. */
struct OCStackRecord {
  bool visible = true; /* according to the group states alone */
  /* Equals `visible`, unless the context's `drawType` is to draw all or no optional content. */
  bool drawn = true;
  PDOCMD membership = nullptr;
  uint32_t node = 0; /* node number in the registry's OCVisCache */
};

/* The members that are copied when a context is copied. */
struct OCContextSettings {
  Vector<OCGStateRec> states;        /* indexed by PDOCGRec::index */
  Vector<BXAtom> intent{atoms::All}; /* either just All, or names sorted by OCProperties::IntentIndex */
  bool nonOCDrawing = true;
  PDOCDrawEnumType drawType = kPDOCDrawVisible;
  uint32_t flags = 0;
};

}  // namespace tovk

struct PDOCContextRec : tovk::BXAlloc, tovk::OCContextSettings {
  explicit PDOCContextRec(tovk::OCProperties& owner);

  /* Adds a state, ON, for each group created since the last call. */
  void Sync();
  /* Called when `registry` is destroyed with its document while a client still holds the context. */
  void detach();
  bool isDocContext() const { return registry && registry->GetDocContext() == this; }
  void noteChange() { ++stamp.changeCount; }

  void Init(PDOCContextInitMode mode, PDOCContext other, PDOCConfig config);
  void InitFromConfig(PDOCConfig config);
  void SetIntent(std::span<const BXAtom> names);
  bool GetOCGState(PDOCG group) const { return states[group->index].on; }
  void SetOCGState(PDOCG group, bool on);

  const tovk::OCStackRecord& current() const { return stack.empty() ? outside : stack.back(); }
  /* Returns the stack record for `membership` (which may be null) nested in `enclosing`, without pushing
   * it. */
  tovk::OCStackRecord ApplyOCMD(PDOCMD membership, tovk::OCStackRecord enclosing) const;
  void PushOCMD(PDOCMD membership);
  void ResetOCMDStack();
  tovk::Vector<PDOCMD> GetOCMDStack() const; /* outermost first; null entries of the stack are left out */

  tovk::OCProperties* registry; /* null after `detach` */
  uint32_t references = 1;
  uint32_t registryChanges; /* the registry's change count at the last Sync */
  tovk::OCContextStamp stamp;
  bool notificationsSuppressed = false;
  bool recording = false;
  tovk::OCStackRecord outside;
  tovk::Vector<tovk::OCStackRecord> stack;
};

namespace tovk {

/* Validates the context and calls Sync; every operation on a context starts with this. Raises for null,
 * and for a context whose document is closed. */
PDOCContextRec& synced(PDOCContext context);
/* Like synced(context), and raises differentDocuments when `doc` or `handle` is not of the context's
 * document. */
PDOCContextRec& synced(PDOCContext context, PDDoc doc);
PDOCContextRec& synced(PDOCContext context, const KelObjContainer* handle);

/* Keeps a context and its document alive across notifications, whose listeners may free the one or close
 * the other. */
class OCContextHold {
 public:
  explicit OCContextHold(PDOCContext context)
      : doc_(synced(context).registry->doc()), context_(PDOCContextAddRef(context)) {}

 private:
  DocHold doc_;
  OCContextHolder context_;
};

/* Runs `change` between the OCContextWillChange and OCContextDidChange notifications. An error is passed
 * to the listeners and then raised again. */
template <class Change>
void changeContext(PDOCContext context, PDOCContextChange kind, const void* data, Change&& change) {
  const OCContextHold hold(context);
  const bool notify = !context->notificationsSuppressed;
  if (notify) BXNotifyOCContextWillChange(context, kind, const_cast<void*>(data));
  const BXErrorCode error = attempt([&] { change(synced(context)); });
  if (notify) BXNotifyOCContextDidChange(context, kind, const_cast<void*>(data), error);
  raiseIf(error);
}

/* Inverts the states of the groups, with one pair of notifications. */
void PDOCContextToggleOCGStates(PDOCContext context, Vector<PDOCG> groups);

}  // namespace tovk
