/*
 * Gives a thread its own block of state, and keeps the blocks of all threads in one linked list
 * under a lock. Creating a block registers it, and destroying it unregisters it; both act on the
 * calling thread and do nothing when repeated.
 */
#include "support/thread_block.h"

#include <algorithm>
#include <mutex>
#include <new>
#include <vector>

#include "support/errors.h"
#include "tovk/library.h"

namespace tovk {

thread_local constinit BXThreadBlock* threadBlock = nullptr;

namespace {

struct Registry {
  std::mutex lock;
  uint32_t lastSerial = 0;
  uint32_t highestNumber = 0;
  BXThreadBlock* blocks = nullptr;
  std::vector<uint32_t> freeNumbers;
};

Registry& registry() {
  // Never deleted, so threads that finish while the program exits can still use it.
  static auto& theRegistry = *new Registry;
  return theRegistry;
}

/* Gives the block its serial number and thread number, and links it into the list of all blocks. */
void BXThreadBlockRegister(BXThreadBlock& added) {
  Registry& all = registry();
  std::lock_guard hold(all.lock);
  added.serial = ++all.lastSerial;
  added.next = std::exchange(all.blocks, &added);
  // Numbers are reused, serials are not: if the second of three threads ends, the next one gets
  // number 2 but serial 4.
  if (all.freeNumbers.empty()) {
    added.number = ++all.highestNumber;
  } else {
    added.number = all.freeNumbers.back();
    all.freeNumbers.pop_back();
  }
}

/* Unlinks the block, and makes its thread number available to later threads. */
void BXThreadBlockUnregister(const BXThreadBlock& removed) {
  Registry& all = registry();
  std::lock_guard hold(all.lock);
  // If the list cannot grow, the number is just not reused; the block must still be unlinked.
  ignoreErrors([&] { all.freeNumbers.push_back(removed.number); });
  BXThreadBlock** link = &all.blocks;
  while (*link && *link != &removed) link = &(*link)->next;
  if (*link) *link = removed.next;
}

}  // namespace

BXErrorCode BXThreadBlockCreate() {
  if (threadBlock) return 0;
  threadBlock = new (std::nothrow) BXThreadBlock{};
  if (!threadBlock) return err::outOfMemory;
  BXThreadBlockRegister(*threadBlock);
  return 0;
}

BXErrorCode BXThreadBlockDestroy() {
  if (!threadBlock) return 0;
  // Must precede the delete, or the list would keep a pointer to freed memory.
  BXThreadBlockUnregister(*threadBlock);
  delete std::exchange(threadBlock, nullptr);
  return 0;
}

bool BXGetTestMode() { return threadBlock && threadBlock->startFlags & kTOVKInitTestMode; }

}  // namespace tovk

using namespace tovk;

uint32_t DebugThreadGetID() { return threadBlock ? threadBlock->serial : 0; }

void DebugThreadSetAllocFailure() {}

uint32_t* DebugThreadGetMemoryUsage(uintptr_t, uint32_t usage[3]) {
  if (usage) std::fill_n(usage, 3, 0u);
  return usage;
}
