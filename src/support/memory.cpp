/*
 * Each thread has one heap and one list of caches, kept together in its thread block, and the
 * heaps draw on a process-wide table of client procedures. When a client allocation fails,
 * `withPurging` runs purge rounds and repeats the request until it succeeds, nothing more is freed
 * or the rounds run out. A round first drops the heap's idle memory, then asks the caches in order
 * of priority. `BXPurgeMemory` drives the same rounds toward a target of available memory.
 */
#include "support/memory.h"

#include <malloc.h>
#include <sys/sysinfo.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>

#include "support/heap.h"
#include "support/limits.h"
#include "support/thread_block.h"
#include "support/time/clock.h"
#include "tovk/library.h"

namespace tovk {

// Made with plain `new` and a plain std::vector, because the thread's heap is itself a member and
// cannot supply its own storage.
struct MemoryState {
  struct Cache {
    BXMemoryPurgeProc drop; /* null: unregistered, to be erased after the purge */
    void* clientData;
    int32_t priority;
  };

  Heap heap;
  std::vector<Cache> caches; /* the highest priority first */
  // True while a round walks `caches`. It stops nested rounds and delays erasing, so that the
  // index of the walk stays valid.
  bool purging = false;

  void forgetRemoved() {
    std::erase_if(caches, [](const Cache& cache) { return !cache.drop; });
  }
};

namespace {

/* What /proc/meminfo says the system can still give, swap included. Services often run without that file;
 * half of the machine's memory is assumed then. */
size_t readAvailableMemory() {
  FILE* file = std::fopen("/proc/meminfo", "re");
  if (!file) {
    struct sysinfo machine;
    // `totalram` counts units of `mem_unit` bytes. If sysinfo fails as well, 1 GiB is assumed.
    return sysinfo(&machine) == 0 ? size_t{machine.totalram} * machine.mem_unit / 2 : size_t{1} << 30;
  }
  unsigned long long sum = 0, kilobytes;
  char line[128];
  while (std::fgets(line, sizeof line, file)) {
    if (std::sscanf(line, "MemAvailable: %llu", &kilobytes) == 1 ||
        std::sscanf(line, "SwapFree: %llu", &kilobytes) == 1)
      sum += kilobytes;
  }
  std::fclose(file);
  // The file counts in units of 1024 bytes: 1000 available and 500 of free swap give 1536000.
  return sum * 1024;
}

/* Reading /proc/meminfo is slow and callers ask often, so while memory is ample the result is cached for
 * one BXTickCount tick. */
size_t availableMemory(void*) {
  constexpr size_t ample = 1 << 28;
  thread_local size_t available = 0;
  thread_local uint32_t readAt = 0;
  const uint32_t now = BXTickCount();
  // Below 256 MiB every call reads afresh, since a stale figure matters most there. The initial 0
  // makes the first call on each thread read too.
  if (available < ample || now != readAt) available = readAvailableMemory();
  readAt = now;
  return available;
}

/* Sizes from 1 TB on are refused without asking the C library, since sanitizers would abort on them. */
constexpr size_t absurdSize = size_t{1} << 40;

void* DefaultMemProcAlloc(void*, size_t size) { return size >= absurdSize ? nullptr : std::malloc(size); }
void* DefaultMemProcRealloc(void*, void* pointer, size_t size) {
  return size >= absurdSize ? nullptr : std::realloc(pointer, size);
}
void DefaultMemProcFree(void*, void* pointer) { std::free(pointer); }

/* The allocator under the heaps; a client may replace it once, before any heap exists. */
BXMemProcs client = {
    DefaultMemProcAlloc, DefaultMemProcRealloc, DefaultMemProcFree, availableMemory, nullptr,
};

/* Repeats a failed allocation as long as purging the caches frees something. */
template <class Request>
void* withPurging(Request request) {
  // SIZE_MAX asks the caches for as much as they can give. During a purge, or on a thread without
  // a heap, the round returns false, so the request is made only once and cannot recurse.
  void* result = request();
  for (int round = 0; !result && round < limits::purgeRounds && BXMemoryPurgeRound(SIZE_MAX); ++round) {
    result = request();
  }
  return result;
}

void* orRaise(void* pointer) {
  require(pointer, err::outOfMemory);
  return pointer;
}

}  // namespace

/* ---- From the client ---- */

BXErrorCode BXSetMemProcs(const BXMemProcs& procedures) {
  static std::once_flag once;
  // Stays the result of every call after the first, because `call_once` then skips the body.
  BXErrorCode result = err::badParameter;
  std::call_once(once, [&] {
    client = procedures;
    if (!client.available) client.available = availableMemory;
    result = 0;
  });
  return result;
}

void* BXClientMalloc(size_t size) {
  return withPurging([&] { return client.allocate(client.clientData, size); });
}

void* BXClientRealloc(void* pointer, size_t oldSize, size_t size) {
  if (client.reallocate)
    return withPurging([&] { return client.reallocate(client.clientData, pointer, size); });
  // Without a client procedure for it, reallocation is allocate, copy and free. `oldSize` bounds
  // the copy: growing from 100 to 300 bytes, or shrinking from 300 to 100, copies 100. If the
  // allocation fails, the old block is untouched and still belongs to the caller.
  void* moved = BXClientMalloc(size);
  if (!moved) return nullptr;
  std::memcpy(moved, pointer, std::min(oldSize, size));
  BXClientFree(pointer);
  return moved;
}

void* BXClientCallocOrRaise(size_t count, size_t size) {
  size_t bytes = checkedMul(count, size);
  return std::memset(orRaise(BXClientMalloc(bytes)), 0, bytes);
}

void BXClientFree(void* pointer) {
  if (pointer) client.free(client.clientData, pointer);
}

/* ---- The heap ---- */

void BXHeapCreate() { block().memory = new MemoryState; }

void BXHeapDestroy() {
  delete block().memory;
  block().memory = nullptr;
}

void* BXcalloc(size_t count, size_t size) {
  size_t bytes;
  // A product that wraps around would yield a block far smaller than the caller expects, so
  // overflow counts as a failed allocation.
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void* result = BXmalloc(bytes);
  return result ? std::memset(result, 0, bytes) : nullptr;
}

void* BXmallocOrRaise(size_t size) { return orRaise(block().memory->heap.allocate(size)); }
void* BXreallocOrRaise(void* pointer, size_t size) { return orRaise(BXrealloc(pointer, size)); }
void* BXcallocOrRaise(size_t count, size_t size) { return orRaise(BXcalloc(count, size)); }

void wipe(void* data, size_t size) { explicit_bzero(data, size); }

/* ---- Caches ---- */

void BXMemoryPurgeProcAdd(BXMemoryPurgeProc procedure, void* clientData, int32_t priority) {
  auto& caches = block().memory->caches;
  // Stops at the first lower priority, so equals keep their order of registration: adding 3 to 5,
  // 3, 1 puts it between 3 and 1.
  auto place =
      std::find_if(caches.begin(), caches.end(), [&](auto& cache) { return cache.priority < priority; });
  caches.insert(place, {procedure, clientData, priority});
}

void BXMemoryPurgeProcRemove(BXMemoryPurgeProc procedure, void* clientData) {
  MemoryState& memory = *block().memory;
  for (auto& cache : memory.caches) {
    // Both the procedure and its data must match, and one call removes one registration. An
    // unknown pair is ignored.
    if (cache.drop != procedure || cache.clientData != clientData) continue;
    cache.drop = nullptr;
    if (!memory.purging) memory.forgetRemoved();
    return;
  }
}

bool BXMemoryPurgeRound(size_t amount) {
  if (!threadBlock || !threadBlock->memory || threadBlock->memory->purging) return false;
  MemoryState& memory = *threadBlock->memory;
  memory.purging = true;
  const bool droppedIdle = memory.heap.dropIdle();
  BXBool dropped = false;
  // A purge procedure may add or remove caches, which can move the vector's storage. Hence the
  // index, the size read anew each time, and the copy of the entry.
  for (size_t n = 0; !dropped && n < memory.caches.size(); ++n) {
    MemoryState::Cache cache = memory.caches[n];
    // If the procedure raises, `dropped` stays false and the next cache gets its turn.
    if (cache.drop) ignoreErrors([&] { dropped = cache.drop(amount, cache.clientData); });
  }
  memory.purging = false;
  // Erases what `BXMemoryPurgeProcRemove` could only mark during the walk.
  memory.forgetRemoved();
  return dropped || droppedIdle;
}

size_t BXGetAvailableMemory() { return client.available(client.clientData); }

}  // namespace tovk

using namespace tovk;

void* BXmalloc(size_t size) { return threadBlock ? block().memory->heap.allocate(size) : nullptr; }
void* BXrealloc(void* pointer, size_t size) {
  return threadBlock ? block().memory->heap.reallocate(pointer, size) : nullptr;
}
void BXfree(void* pointer) {
  if (pointer && threadBlock) block().memory->heap.release(pointer);
}

void tovk::returnFreedMemory() {
  // The heap must let go of its idle memory first, or malloc_trim would find that memory still in
  // use.
  if (threadBlock && threadBlock->memory) threadBlock->memory->heap.dropIdle();
  if (client.allocate == DefaultMemProcAlloc) malloc_trim(0);
}

size_t BXPurgeMemory(size_t target) {
  size_t before = BXGetAvailableMemory(), now = before;
  /* /proc/meminfo shows freed memory too late, so the C library is asked what is still in use. */
  const bool asksHeap = client.available == availableMemory && client.allocate == DefaultMemProcAlloc;
  const auto inUse = [] {
    // Large blocks that malloc maps separately are counted in `hblkhd`, not in `uordblks`.
    const struct mallinfo2 heap = mallinfo2();
    return heap.uordblks + heap.hblkhd;
  };
  const size_t inUseBefore = inUse();
  for (int round = 0; now < target && round < limits::purgeRounds && BXMemoryPurgeRound(target - now);
       ++round) {
    // With 300 MB available before and use falling from 400 to 250 MB, `now` becomes 450 MB; for a
    // target of 500, the next round asks for 50. The `min` keeps `now` at `before` if use has
    // grown.
    now = asksHeap ? before + inUseBefore - std::min(inUseBefore, inUse()) : BXGetAvailableMemory();
  }
  returnFreedMemory();
  return now > before ? now - before : 0;
}
