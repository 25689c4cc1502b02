/* The library's heap against the system's malloc: small blocks, blocks of all sizes, blocks that grow. */
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "support/memory.h"
#include "tovk/tovk.h"

namespace {

// Runs four patterns of allocating and releasing, each first on the system's heap and then on the
// library's, and prints the seconds. The record carries the three functions of a heap, so that the
// same pattern code serves both. Random sizes and slots come from one shared seed, which seconds()
// sets back before each run, so both heaps get the same requests.
struct Procedures {
  void* (*allocate)(size_t);
  void* (*reallocate)(void*, size_t);
  void (*release)(void*);
};

uint32_t seed;
uint32_t random(uint32_t below) {
  seed = seed * 1664525 + 1013904223;
  // The upper half of the product scales the seed to a number from 0 to below - 1: a seed of 2^31
  // with a limit of 120 gives 60.
  return static_cast<uint32_t>(uint64_t{seed} * below >> 32);
}

// Writes at most 64 bytes, so that the time includes a first use of the block but not the filling
// of large ones.
void* filled(void* block, size_t size) { return std::memset(block, 1, size < 64 ? size : 64); }

/* Keeps 20,000 blocks and replaces one at random. */
void replace(const Procedures& heap, int count, uint32_t (*sizeOf)()) {
  // The slots start as null, so the release function has to accept null.
  std::vector<void*> blocks(20000);
  while (count-- > 0) {
    void*& block = blocks[random(20000)];
    heap.release(block);
    uint32_t size = sizeOf();
    block = filled(heap.allocate(size), size);
  }
  for (void* block : blocks) heap.release(block);
}

void small(const Procedures& heap) {
  replace(heap, 10000000, [] { return 8 + random(120); });
}

void mixed(const Procedures& heap) {
  // Fifteen in sixteen blocks have 8 to 1,007 bytes, the others 1,000 to 50,999.
  replace(heap, 3000000, [] { return random(16) ? 8 + random(1000) : 1000 + random(50000); });
}

void stack(const Procedures& heap) { /* a parser's use: build up, tear down */
  std::vector<void*> blocks;
  for (int round = 0; round < 100; ++round) {
    for (int n = 0; n < 100000; ++n) blocks.push_back(filled(heap.allocate(16 + random(64)), 16));
    for (void* block : blocks) heap.release(block);
    blocks.clear();
  }
}

void growing(const Procedures& heap) {
  for (int round = 0; round < 30; ++round) {
    void* blocks[8] = {};
    // Sizes grow by a quarter and 8 bytes: 16, 28, 43, 61. The eight blocks take turns, so the
    // others can stand in the way of one that would grow in place.
    for (size_t size = 16; size < 1000000; size += size / 4 + 8) {
      for (void*& block : blocks) block = filled(heap.reallocate(block, size), size);
    }
    for (void* block : blocks) heap.release(block);
  }
}

double seconds(void (*work)(const Procedures&), const Procedures& heap) {
  seed = 1;
  auto start = std::chrono::steady_clock::now();
  work(heap);
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

}  // namespace

int main() {
  TOVKInitRec record = {};
  record.size = sizeof record;
  record.flags = kTOVKInitNoPlugIns;
  if (TOVKInit(&record)) return 2;
  const Procedures system = {std::malloc, std::realloc, std::free}, ours = {BXmalloc, BXrealloc, BXfree};
  const struct {
    const char* name;
    void (*work)(const Procedures&);
  } cases[] = {{"small", small}, {"stack", stack}, {"mixed", mixed}, {"growing", growing}};
  std::printf("%-10s %10s %10s\n", "seconds", "malloc", "BXmalloc");
  for (auto& test : cases) {
    double theirs = seconds(test.work, system);
    std::printf("%-10s %10.3f %10.3f\n", test.name, theirs, seconds(test.work, ours));
  }
  TOVKTerm();
}
