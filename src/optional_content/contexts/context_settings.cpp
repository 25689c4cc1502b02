/* Reading and changing the group states and the settings of a context. */
#include "optional_content/contexts/context.h"
#include "optional_content/lists.h"
#include "tovk/pdoc/groups.h"

namespace tovk {

void PDOCContextToggleOCGStates(PDOCContext context, Vector<PDOCG> groups) {
  Vector<BXBool> states;
  // All new states are read before the first is set, so a group named twice does not flip back: if
  // A is on, the list A, A gives false, false.
  for (PDOCG group : groups) states.push_back(!PDOCGGetCurrentState(group, context));
  // PDOCContextSetOCGStates reads the list up to a null. The list was taken by value, so the
  // caller's own stays as it is.
  groups.push_back(nullptr);
  PDOCContextSetOCGStates(context, groups.data(), states.data());
}

bool PDOCContextTestFlags(PDOCContext context, uint32_t mask) { return (synced(context).flags & mask) != 0; }

// Changing flags sends no notification and leaves the change count alone.
void PDOCContextSetFlags(PDOCContext context, uint32_t mask, bool on) {
  uint32_t& flags = synced(context).flags;
  flags = on ? flags | mask : flags & ~mask;
}

}  // namespace tovk

using namespace tovk;

/* ---- Group states ---- */

BXBool PDOCGGetCurrentState(PDOCG group, PDOCContext context) {
  return edge([&] { return synced(context, group).GetOCGState(group); });
}

void PDOCGSetCurrentState(PDOCG group, PDOCContext context, BXBool state) {
  edge([&] {
    // Without this check a null group would form an empty list, and the call would silently do
    // nothing.
    require(group);
    const PDOCG groups[] = {group, nullptr};
    PDOCContextSetOCGStates(context, groups, &state);
  });
}

void PDOCContextGetOCGStates(PDOCContext context, const PDOCG* groups, BXBool* states) {
  edge([&] {
    // Validates the context even when the list is empty and the loop never reaches it.
    synced(context);
    require(states || itemsOf(groups).empty());
    for (PDOCG group : itemsOf(groups)) *states++ = PDOCGGetCurrentState(group, context);
  });
}

void PDOCContextSetOCGStates(PDOCContext context, const PDOCG* groups, const BXBool* states) {
  edge([&] {
    // An empty list returns before the context is looked at, and without notifications.
    if (itemsOf(groups).empty()) return;
    require(states);
    changeContext(context, kPDOCContextStates, groups, [&](PDOCContextRec& record) {
      // All groups are checked before the first state is set. In a list A, X, B where X is no
      // longer living, the call raises and A keeps its state.
      for (PDOCG group : itemsOf(groups)) requireLivingMember(*record.registry, group);
      for (PDOCG group : itemsOf(groups)) record.SetOCGState(group, *states++ != 0);
    });
  });
}

BXBool PDOCGGetUserOverride(PDOCG group, PDOCContext context) {
  return edge([&] { return synced(context, group).states[group->index].userOverride; });
}

void PDOCGSetUserOverride(PDOCG group, PDOCContext context, BXBool overridden) {
  // Written without notifying or counting a change, unlike the state itself.
  edge([&] { synced(context, group).states[group->index].userOverride = overridden != 0; });
}

void PDOCContextClearAllUserOverrides(PDOCContext context) {
  edge([&] {
    for (OCGStateRec& state : synced(context).states) state.userOverride = false;
  });
}

BXBool PDOCGUsedInOCContext(PDOCG group, PDOCContext context) {
  return edge([&] {
    require(group);
    // Without a context, each group counts as used.
    return !context || group->IsUsedInContext(synced(context, group));
  });
}

/* ---- Settings ---- */

PDOCDrawEnumType PDOCContextGetOCDrawEnumType(PDOCContext context) {
  return edge([&] { return synced(context).drawType; });
}

void PDOCContextSetOCDrawEnumType(PDOCContext context, PDOCDrawEnumType type) {
  edge([&] {
    // A value above the last draw type falls back to the default instead of raising.
    if (type > kPDOCDrawNone) type = kPDOCDrawVisible;
    changeContext(context, kPDOCContextDrawEnumType, nullptr, [&](PDOCContextRec& record) {
      // Setting the same type again still notifies the listeners, but the change count stays.
      if (std::exchange(record.drawType, type) != type) record.noteChange();
    });
  });
}

BXBool PDOCContextGetNonOCDrawing(PDOCContext context) {
  return edge([&] { return synced(context).nonOCDrawing; });
}

void PDOCContextSetNonOCDrawing(PDOCContext context, BXBool draw) {
  edge([&] {
    changeContext(context, kPDOCContextNonOCDrawing, nullptr, [&](PDOCContextRec& record) {
      record.nonOCDrawing = draw != 0;
      // Counted even when the value is the same as before, unlike the draw type.
      record.noteChange();
    });
  });
}

BXAtom* PDOCContextGetIntent(PDOCContext context) {
  return edge([&] { return newList(synced(context).intent, BXAtomNull); });
}

void PDOCContextSetIntent(PDOCContext context, const BXAtom* intent) {
  // Stands in for a null list. An empty list is different: it leaves the context with no intent at
  // all.
  static constexpr BXAtom all[] = {atoms::All, BXAtomNull};
  edge([&] {
    changeContext(context, kPDOCContextIntent, nullptr, [&](PDOCContextRec& record) {
      record.SetIntent(itemsOf(intent ? intent : all, BXAtomNull));
    });
  });
}
