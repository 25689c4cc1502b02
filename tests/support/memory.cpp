/*
 * Exercises the heap and the callbacks it asks to give memory back. Random allocations are checked
 * by fill patterns, oversized requests must fail cleanly, and purge callbacks log a character into
 * a shared string so that their order can be compared. The last test puts a counting allocator
 * with a settable budget under the heap, to force purges and to find pages that are not returned.
 */
#include "support/memory.h"

#include <gtest/gtest.h>

#include <atomic>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "raises.h"
#include "tovk/tovk.h"

using namespace tovk;

TEST(Memory, BlocksKeepTheirContentsWhateverHappensAroundThem) {
  struct Held {
    uint8_t* data;
    size_t size;
    uint8_t mark;
  };
  // Value-initialised entries hold a null pointer and size 0, so they pass the check and the first
  // reallocation or free of a slot gets null.
  std::vector<Held> held(500);
  uint32_t seed = 7;
  // Scales the 32-bit seed to 0 up to below - 1 by keeping the upper half of a 64-bit product:
  // seed 0x80000000 with below 500 gives 250. The fixed start makes each run repeat the same
  // steps.
  auto random = [&](uint32_t below) {
    seed = seed * 1664525 + 1013904223;
    return static_cast<uint32_t>(uint64_t{seed} * below >> 32);
  };
  auto check = [](const Held& block) {
    for (size_t n = 0; n < block.size; ++n) {
      if (block.data[n] != block.mark) return false;
    }
    return reinterpret_cast<uintptr_t>(block.data) % 16 == 0;
  };
  for (int step = 0; step < 20000; ++step) {
    Held& block = held[random(500)];
    ASSERT_TRUE(check(block));
    // About one request in twenty may reach 199999 bytes, the others stay below 9000; size 0 can
    // occur too.
    size_t size = random(20) ? random(9000) : random(200000);
    if (random(3) == 0) {
      auto* moved = static_cast<uint8_t*>(BXrealloc(block.data, size));
      // Only the bytes common to the old and new size are defined after a reallocation, so just
      // those must still carry the old mark.
      size_t kept = std::min(size, block.size);
      ASSERT_TRUE(check({moved, kept, block.mark}));
      block.data = moved;
    } else {
      BXfree(block.data);
      block.data = static_cast<uint8_t*>(BXmalloc(size));
    }
    block.size = size;
    block.mark = static_cast<uint8_t>(step);
    std::memset(block.data, block.mark, size);
  }
  for (Held& block : held) BXfree(block.data);
}

TEST(Memory, SizesThatOverflowAreOutOfMemory) {
  EXPECT_EQ(BXcalloc(SIZE_MAX / 2, 3), nullptr);
  EXPECT_EQ(BXmalloc(SIZE_MAX), nullptr);
  EXPECT_RAISE(err::outOfMemory, BXmallocOrRaise(SIZE_MAX - 8));
  EXPECT_RAISE(err::outOfMemory, BXClientCallocOrRaise(SIZE_MAX / 2, 3));
  void* kept = BXmalloc(100000);
  std::memset(kept, 5, 100000);
  // A failed reallocation must leave the old block alone: its last byte is still 5, and it still
  // has to be freed.
  EXPECT_RAISE(err::outOfMemory, BXreallocOrRaise(kept, SIZE_MAX));
  EXPECT_EQ(static_cast<char*>(kept)[99999], 5);
  BXfree(kept);
}

namespace {

std::string asked;

// Name and answer are template arguments, so each combination is a function of its own that can be
// added and removed separately.
template <char name, bool gives>
BXBool cache(size_t, void*) {
  asked += name;
  EXPECT_FALSE(BXMemoryPurgeRound(1)); /* not from inside */
  return gives;
}

BXBool failing(size_t, void*) {
  asked += '!';
  BXRaise(err::internal);
}

// Removes its own registration while the round is running; self has to be the pointer it was added
// with, since removal matches on both.
BXBool leaving(size_t, void* self) {
  asked += '-';
  BXMemoryPurgeProcRemove(leaving, self);
  return false;
}

}  // namespace

// Higher priorities are asked first, and equal ones in the order they were added. The round goes
// 9, 5, 1, 0 and stops at 'b', which gives, so 'c' is not reached; a callback that raises counts
// as giving nothing.
TEST(Memory, CachesAreAskedByPriorityUntilOneGives) {
  int data;
  BXMemoryPurgeProcAdd(cache<'a', false>, nullptr, 1);
  BXMemoryPurgeProcAdd(cache<'b', true>, nullptr, 0);
  BXMemoryPurgeProcAdd(cache<'c', true>, nullptr, 0);
  BXMemoryPurgeProcAdd(failing, nullptr, 5);
  BXMemoryPurgeProcAdd(leaving, &data, 9);
  asked.clear();
  EXPECT_TRUE(BXMemoryPurgeRound(100));
  EXPECT_EQ(asked, "-!ab");
  BXMemoryPurgeProcRemove(cache<'b', true>, &data); /* not this one */
  BXMemoryPurgeProcRemove(cache<'b', true>, nullptr);
  BXMemoryPurgeProcRemove(failing, nullptr);
  asked.clear();
  EXPECT_TRUE(BXMemoryPurgeRound(100));
  // 'b' and the raising callback were removed here and the leaving one removed itself, so 'a'
  // declines and 'c' now answers.
  EXPECT_EQ(asked, "ac");

  /* A cache that always claims to have given something does not hold up a request that cannot be met. */
  EXPECT_EQ(BXClientMalloc(size_t{1} << 47), nullptr);
  BXPurgeMemory(SIZE_MAX);
  BXMemoryPurgeProcRemove(cache<'a', false>, nullptr);
  BXMemoryPurgeProcRemove(cache<'c', true>, nullptr);
  EXPECT_FALSE(BXMemoryPurgeRound(100));
}

#ifndef TOVK_SANITIZED /* there the heap is the system's */

namespace {

std::atomic<int> blocksOfTheClient;
// How many more blocks the client hands out; at 0 it returns null, which drives the heap to its
// caches.
std::atomic<int> blocksLeft;
int blocksGained; /* by the client, when the cache drops something */

void* allocateFromClient(void*, size_t size) {
  if (blocksLeft == 0) return nullptr;
  --blocksLeft;
  ++blocksOfTheClient;
  return std::malloc(size);
}

void freeForClient(void*, void* pointer) {
  --blocksOfTheClient;
  std::free(pointer);
}

// Clearing the list makes a second call report false instead of freeing the same blocks again.
BXBool drop(size_t, void* data) {
  auto& blocks = *static_cast<std::vector<void*>*>(data);
  if (blocks.empty()) return false;
  for (void* block : blocks) BXfree(block);
  blocks.clear();
  blocksLeft += blocksGained;
  return true;
}

}  // namespace

/* What caches drop serves the request for which they dropped it, and no page is lost on the way. */
TEST(Memory, RoomThatCachesMakeIsUsed) {
  ASSERT_EQ(BXSetMemProcs({allocateFromClient, nullptr, freeForClient, nullptr, nullptr}), 0u);
  std::thread([] {
    blocksLeft = INT_MAX / 2;
    // Taken before initialisation, so that after termination the count must be back at this value.
    const int before = blocksOfTheClient;
    TOVKInitRec record = {};
    record.size = sizeof record;
    record.flags = kTOVKInitNoPlugIns;
    ASSERT_EQ(TOVKInit(&record), 0u);
    std::vector<void*> cached;
    BXMemoryPurgeProcAdd(drop, &cached, 0);
    // The passes let a purge free up 0, 1 and 2 further client blocks. With 0, the request can be
    // met only from memory the heap already holds.
    for (blocksGained = 0; blocksGained < 3; ++blocksGained) {
      for (int n = 0; n < 200; ++n) cached.push_back(BXmalloc(750));
      blocksLeft = 0;
      std::vector<void*> held;
      // Requests of another size use up the free room until one of them triggers the purge that
      // empties the list; that very request must succeed too.
      while (!cached.empty()) {
        held.push_back(BXmalloc(1250));
        ASSERT_TRUE(held.back()) << blocksGained;
      }
      for (void* block : held) BXfree(block);
      blocksLeft = INT_MAX / 2;
    }
    // The callback holds the address of a local vector, so it has to go before the vector does.
    BXMemoryPurgeProcRemove(drop, &cached);
    TOVKTerm();
    EXPECT_EQ(blocksOfTheClient, before);
  }).join();
}

#endif
