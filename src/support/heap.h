/* The heap of one thread.
 *
 * Small blocks come from pages of about 16 KB. Each page holds blocks of one size, so allocating and
 * freeing take a few instructions. Empty pages are kept for any size, up to half a megabyte. Large blocks
 * come from the client's allocator one by one. The word before every payload points to the block's page; it
 * is null for a large block.
 *
 * Buffers come and go with every stream, and the C library would give their memory back to the system each
 * time, which costs more than filling it. So the heap keeps up to a megabyte of released blocks of their
 * size. */
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "support/not_copied.h"

namespace tovk {

#ifdef TOVK_SANITIZED

/* A sanitizer cannot see overruns inside this heap's pages, so here each request goes to the client's
 * allocator. */
class Heap {
 public:
  void* allocate(size_t size);
  void* reallocate(void* pointer, size_t size);
  void release(void* pointer);
  bool dropIdle() { return false; }
};

#else

class Heap : NotCopied {
 public:
  Heap() = default;
  ~Heap(); /* frees all blocks, including those still in use */

  /* These two return null when there is no memory. A block that cannot be resized stays as it was. */
  void* allocate(size_t size);
  void* reallocate(void* pointer, size_t size);

  void release(void* pointer);
  /* Frees the released blocks and pages that were kept, and returns whether there were any. */
  bool dropIdle();

 private:
  struct Page;
  struct Block;
  struct Large;
  struct Sizes;

  static constexpr size_t pageSize = 16256;
  static constexpr size_t largestStride = 2304; /* the largest small block; seven fit into a page */
  static constexpr int classCount = 40;
  static constexpr size_t mostSpare = 32; /* pages */
  static constexpr size_t smallestIdle = 1 << 15, largestIdle = 1 << 18, mostIdle = 1 << 20;
  static const Sizes sizes;

  void* allocateSlowly(int sizeClass);
  bool openPage(int sizeClass);
  Page* takeSpare();
  void reconsider(Page* page);
  void* allocateLarge(size_t size);
  void releaseLarge(Large* block);
  void* reallocateLarge(Large* block, size_t size);

  Page* open_[classCount] = {}; /* per size class, a list of the pages that may have room */
  Page* full_ = nullptr;
  Page* spare_ = nullptr; /* empty pages for the next size that needs one */
  size_t spareCount_ = 0;
  Large* large_ = nullptr;
  Large* idle_ = nullptr; /* released blocks, the newest first */
  size_t idleBytes_ = 0;
};

#endif

}  // namespace tovk
