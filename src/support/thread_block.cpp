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
  static Registry theRegistry;
  return theRegistry;
}

}  // namespace

BXErrorCode BXThreadBlockCreate() {
  if (threadBlock) return 0;
  auto* made = new (std::nothrow) BXThreadBlock{};
  if (!made) return err::outOfMemory;
  Registry& all = registry();
  std::lock_guard hold(all.lock);
  made->serial = ++all.lastSerial;
  made->next = all.blocks;
  all.blocks = made;
  if (all.freeNumbers.empty()) {
    made->number = ++all.highestNumber;
  } else {
    made->number = all.freeNumbers.back();
    all.freeNumbers.pop_back();
  }
  threadBlock = made;
  return 0;
}

BXErrorCode BXThreadBlockDestroy() {
  BXThreadBlock* old = threadBlock;
  if (!old) return 0;
  Registry& all = registry();
  {
    std::lock_guard hold(all.lock);
    all.freeNumbers.push_back(old->number);
    BXThreadBlock** link = &all.blocks;
    while (*link && *link != old) link = &(*link)->next;
    if (*link) *link = old->next;
  }
  delete old;
  threadBlock = nullptr;
  return 0;
}

}  // namespace tovk

using namespace tovk;

uint32_t DebugThreadGetID() { return threadBlock ? threadBlock->serial : 0; }

void DebugThreadSetAllocFailure() {}

uint32_t* DebugThreadGetMemoryUsage(uintptr_t, uint32_t usage[3]) {
  if (usage) std::fill_n(usage, 3, 0u);
  return usage;
}
