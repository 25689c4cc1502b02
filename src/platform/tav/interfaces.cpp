/*
 * Keeps one process-wide list of procedures, sorted by interface, method and procedure name, and
 * searches it by halving. Each registration or removal advances a stamp. TAVGet compares that
 * stamp with the one it stored last, and calls TAVAcquireProcTable to refill its static table only
 * when they differ. The registry's mutex guards the entries; the stamp is atomic and is read
 * without it.
 */
#include "platform/tav/interfaces.h"

#include <algorithm>
#include <mutex>
#include <string_view>
#include <tuple>
#include <vector>

#include "support/errors.h"

namespace tovk {
namespace {

/* One registered procedure. The three names are not copied, since every caller passes string literals. */
struct Entry {
  std::string_view interfaceName, method, procedure;
  BXProcedure address;
  auto key() const { return std::tie(interfaceName, method, procedure); }
};

struct Registry {
  std::mutex lock;
  std::vector<Entry> entries; /* sorted by key() */
  std::atomic<uint32_t> stamp = 1;

  void changed() {
    // Skips 0 when the counter wraps: after 4294967295 the first increment gives 0 and the second
    // gives 1. The stamp stored in TAVGet starts at 0, so a 0 here would make its unfilled table
    // look current.
    if (++stamp == 0) ++stamp;
  }
};

Registry& registry() {
  // Never deleted, so destructors of static objects can still use it at exit.
  static auto* theRegistry = new Registry;
  return *theRegistry;
}

void notImplemented() { BXRaise(err::notImplemented); }

}  // namespace

void TAVRegisterProcAddress(const char* interfaceName, const char* method, const char* procedure,
                            BXProcedure address) {
  Registry& all = registry();
  // A null address is stored as notImplemented, so a null from TAVGetProcedure means only that
  // there is no such entry.
  const Entry entry{interfaceName, method, procedure, address ? address : notImplemented};
  std::lock_guard hold(all.lock);
  auto place = std::ranges::lower_bound(all.entries, entry.key(), {}, &Entry::key);
  if (place != all.entries.end() && place->key() == entry.key()) {
    place->address = entry.address;
  } else {
    // The lower bound is the first entry not less than the new key, so inserting there keeps the
    // order that the searches rely on.
    all.entries.insert(place, entry);
  }
  all.changed();
}

void TAVUnregisterInterface(const char* interfaceName) {
  Registry& all = registry();
  std::lock_guard hold(all.lock);
  std::erase_if(all.entries, [&](const Entry& entry) { return entry.interfaceName == interfaceName; });
  if (all.entries.empty()) all.entries.shrink_to_fit(); /* the library may be about to be unloaded */
  all.changed();
}

void TAVOffer(TAVReplaceProc replace, void* clientData) {
  Registry& all = registry();
  std::unique_lock hold(all.lock);
  // The loop works on a copy, since TAVRegisterProcAddress takes the same lock and may move the
  // entries.
  const std::vector<Entry> offered = all.entries;
  hold.unlock(); /* the callback may call TAVGetProcedure, which locks too */
  for (const Entry& entry : offered) {
    // The views were made from whole C strings, so data() is null-terminated.
    const char* const names[] = {entry.interfaceName.data(), entry.method.data(), entry.procedure.data()};
    const BXProcedure present = entry.address == notImplemented ? nullptr : entry.address;
    if (BXProcedure address = replace(names[0], names[1], names[2], present, clientData))
      TAVRegisterProcAddress(names[0], names[1], names[2], address);
  }
}

BXProcedure TAVGetProcedure(const char* interfaceName, const char* method, const char* procedure) {
  Registry& all = registry();
  const Entry wanted{interfaceName, method, procedure, nullptr};
  std::lock_guard hold(all.lock);
  auto place = std::ranges::lower_bound(all.entries, wanted.key(), {}, &Entry::key);
  return place != all.entries.end() && place->key() == wanted.key() ? place->address : nullptr;
}

uint32_t TAVGetRegistrationStamp() { return registry().stamp.load(std::memory_order_acquire); }

bool TAVAcquireProcTable(const TAVMethod* methods, size_t count, const char* interfaceName, void* slots) {
  std::vector<BXProcedure> found(count);
  for (size_t i = 0; i < count; ++i) {
    found[i] = TAVGetProcedure(interfaceName, methods[i].method, methods[i].procedure);
    // The procedures are collected aside first, so a missing one leaves `slots` as it was.
    if (!found[i]) return false;
  }
  /* Another thread may be calling through the table, so it is only written if it has changed. */
  static std::mutex writing;
  std::lock_guard hold(writing);
  if (std::memcmp(slots, found.data(), count * sizeof(BXProcedure)) != 0)
    std::memcpy(slots, found.data(), count * sizeof(BXProcedure));
  return true;
}

}  // namespace tovk
