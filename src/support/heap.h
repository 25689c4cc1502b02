/* The heap of one thread.
 *
 * Small blocks come from pages of 16 KB that each hold blocks of one size, so that taking a block and giving
 * it back are a few instructions, and a page that has become empty can go back or serve another size. Larger
 * blocks come from the client one by one. The word before every payload names its page, or none for a large
 * block. */
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>

namespace tovk {

#ifdef TOVK_SANITIZED

/* A sanitizer cannot see overruns inside this heap's pages, so here each request goes to the client's
 * allocator. */
class Heap {
 public:
  void* allocate(size_t size);
  void* reallocate(void* pointer, size_t size);
  void release(void* pointer);
};

#else

class Heap {
 public:
  Heap() = default;
  ~Heap(); /* gives everything back, also what is still in use */
  Heap(const Heap&) = delete;
  Heap& operator=(const Heap&) = delete;

  /* Null when there is no memory; a block that cannot be resized stays as it was. */
  void* allocate(size_t size);
  void* reallocate(void* pointer, size_t size);
  void release(void* pointer);

 private:
  struct Page;
  struct Block;
  struct Large;
  struct Sizes;

  static constexpr size_t pageSize = 16256;
  static constexpr size_t largestStride = 2048; /* the largest small block; seven fit into a page */
  static constexpr int classCount = 39;
  static const Sizes sizes;

  void* allocateSlowly(int sizeClass);
  bool openPage(int sizeClass);
  void reconsider(Page* page);
  void* allocateLarge(size_t size);
  void* reallocateLarge(Large* block, size_t size);

  Page* open_[classCount] = {}; /* for each size the pages that may have room; blocks come from the first */
  Page* full_ = nullptr;
  Page* spare_ = nullptr; /* one empty page for the next size that needs one */
  Large* large_ = nullptr;
};

#endif

}  // namespace tovk
