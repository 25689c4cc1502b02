/*
 * Keeps the registered text kinds and hands out lists of their names and values. Registering
 * stores a checked copy of the record and then rebuilds both public lists from the private one. An
 * entry of `all` therefore has the same index as its record, which is what find relies on.
 */
#include "text/access/kinds.h"

#include <cstring>

#include "support/atoms.h"
#include "support/errors.h"
#include "text/finder/state.h"

namespace tovk {

void TextKinds::add(const PDTextKindRec& given) {
  if (given.size <= offsetof(PDTextKindRec, value) || given.size > sizeof given || !given.name ||
      !*given.name)
    return;
  /* Round `size` down to a multiple of the pointer size, so that a callback pointer that lies only partly
   * within `size` stays null. */
  const size_t whole =
      given.size > offsetof(PDTextKindRec, create) ? given.size - given.size % sizeof(void*) : given.size;
  // Fields beyond the caller's `size` stay zero, so a caller with a shorter record simply lacks
  // those callbacks.
  PDTextKindRec record = {};
  std::memcpy(&record, &given, whole);
  const BXAtom name = atomFromText(record.name);
  // The name now points to the atom's text, not to the caller's memory. The search below compares
  // these pointers, not characters, which works because equal names share one atom.
  record.name = atomText(name).data();

  const auto same = std::ranges::find(records_, record.name, &PDTextKindRec::name);
  // A replaced kind keeps its position, so the order of the others does not change.
  if (same == records_.end())
    records_.push_back(record);
  else
    *same = record;
  all.clear();
  defaults.clear();
  for (const PDTextKindRec& kind : records_) {
    all.push_back({atomFromText(kind.name), kind.value});
    if (kind.isDefault) defaults.push_back(all.back());
  }
}

PDTextKindRec TextKinds::find(BXAtom name) const {
  const auto found = std::ranges::find(all, name, &PDTextKindPair::name);
  return found == all.end() ? PDTextKindRec{} : records_[found - all.begin()];
}

}  // namespace tovk

using namespace tovk;

namespace {

uint16_t handOut(const Vector<PDTextKindPair>& table, const PDTextKindPair** pairs) {
  // A caller that wants just the count may pass null.
  if (pairs) *pairs = table.data();
  return static_cast<uint16_t>(table.size());
}

}  // namespace

extern "C" {

uint16_t PDTextKindsGetAll(const PDTextKindPair** pairs) {
  return edge([&] { return handOut(textAccessState().kinds.all, pairs); });
}

uint16_t PDTextKindsGetDefault(const PDTextKindPair** pairs) {
  return edge([&] { return handOut(textAccessState().kinds.defaults, pairs); });
}

void PDTextKindRegister(const PDTextKindRec* record) {
  edge([&] { textAccessState().kinds.add(required(record)); });
}

}  // extern "C"
