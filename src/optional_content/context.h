/* A context: the state of every group of a document, the settings that decide what is drawn, and the stack of
 * the memberships around the content that is being walked. */
#pragma once

#include <span>

#include "optional_content/registry.h"
#include "optional_content/visibility.h"
#include "support/notifications.h"

namespace tovk {

struct OCGStateRec {
  bool on = true;
  bool userOverride = false;
};

/* What holds inside a membership, with all that enclose it. */
struct OCStackRecord {
  bool visible = true; /* by the group states alone */
  bool drawn = true;   /* after the draw type was applied */
  PDOCMD membership = nullptr;
  uint32_t node = 0; /* in the registry's OCVisCache */
};

/* What a copy of a context takes over. */
struct OCContextSettings {
  Vector<OCGStateRec> states;        /* by group index */
  Vector<BXAtom> intent{atoms::All}; /* All alone, or names in the order of OCProperties::IntentIndex */
  bool nonOCDrawing = true;
  PDOCDrawEnumType drawType = kPDOCDrawVisible;
  uint32_t flags = 0;
};

}  // namespace tovk

struct PDOCContextRec : tovk::BXAlloc, tovk::OCContextSettings {
  explicit PDOCContextRec(tovk::OCProperties& owner);

  /* Catches up with the registry: new groups are ON. */
  void Sync();
  /* The registry ends, while a client still holds the context. */
  void detach();
  bool isDocContext() const { return registry && registry->GetDocContext() == this; }
  void noteChange() { ++stamp.changeCount; }

  void Init(PDOCContextInitMode mode, PDOCContext other, PDOCConfig config);
  void InitFromConfig(PDOCConfig config);
  void SetIntent(std::span<const BXAtom> names);
  bool GetOCGState(PDOCG group) const { return states[group->index].on; }
  void SetOCGState(PDOCG group, bool on);

  const tovk::OCStackRecord& current() const { return stack.empty() ? outside : stack.back(); }
  /* What would hold inside the membership, which may be null, if it stood in `enclosing`. */
  tovk::OCStackRecord ApplyOCMD(PDOCMD membership, tovk::OCStackRecord enclosing) const;
  void ResetOCMDStack();
  tovk::Vector<PDOCMD> GetOCMDStack() const; /* outermost first, without the null ones */

  tovk::OCProperties* registry; /* null after `detach` */
  uint32_t references = 1;
  uint32_t registryChanges; /* its change count at the last Sync */
  tovk::OCContextStamp stamp;
  bool notificationsSuppressed = false;
  bool recording = false;
  tovk::OCStackRecord outside;
  tovk::Vector<tovk::OCStackRecord> stack;
};

namespace tovk {

/* How every operation on a context begins: raises for null and for a context whose document is gone, and
 * brings it up to date. */
PDOCContextRec& synced(PDOCContext context);
/* The same where it meets a document or a handle; raises differentDocuments for a stranger. */
PDOCContextRec& synced(PDOCContext context, PDDoc doc);
PDOCContextRec& synced(PDOCContext context, const KelObjContainer* handle);

/* Runs `change` between the two notifications; listeners hear of its error, which is then raised again. */
template <class Change>
void changeContext(PDOCContext context, PDOCContextChange kind, const void* data, Change&& change) {
  const bool notify = !synced(context).notificationsSuppressed;
  if (notify) BXNotifyOCContextWillChange(context, kind, const_cast<void*>(data));
  const BXErrorCode error = attempt([&] { change(synced(context)); });
  if (notify) BXNotifyOCContextDidChange(context, kind, const_cast<void*>(data), error);
  if (error) BXRaise(error);
}

/* Inverts the states of the groups, with one pair of notifications. */
void PDOCContextToggleOCGStates(PDOCContext context, Vector<PDOCG> groups);

}  // namespace tovk
