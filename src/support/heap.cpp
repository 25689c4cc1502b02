#include "support/heap.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "support/memory.h"

#ifdef TOVK_SANITIZED

#include <sanitizer/asan_interface.h>

namespace tovk {
namespace {

/* Precedes each payload. It is poisoned, so that the sanitizer still reports an access before the payload. */
struct alignas(16) Header {
  size_t size;
};

Header* unpoisonedHeaderOf(void* payload) {
  Header* header = static_cast<Header*>(payload) - 1;
  ASAN_UNPOISON_MEMORY_REGION(header, sizeof *header);
  return header;
}

}  // namespace

void* Heap::allocate(size_t size) {
  if (size > PTRDIFF_MAX - sizeof(Header)) return nullptr;
  auto* header = static_cast<Header*>(BXClientMalloc(sizeof(Header) + std::max<size_t>(size, 1)));
  if (!header) return nullptr;
  header->size = size;
  ASAN_POISON_MEMORY_REGION(header, sizeof *header);
  return header + 1;
}

void* Heap::reallocate(void* pointer, size_t size) {
  void* moved = allocate(size);
  if (!moved || !pointer) return moved;
  Header* old = unpoisonedHeaderOf(pointer);
  std::memcpy(moved, pointer, std::min(old->size, size));
  BXClientFree(old);
  return moved;
}

void Heap::release(void* pointer) { BXClientFree(unpoisonedHeaderOf(pointer)); }

}  // namespace tovk

#else

namespace tovk {

/* A small block. While it is in use, the payload overlays `next`, the link of the free list. */
struct Heap::Block {
  Page* page;
  Block* next;

  void* payload() { return &next; }
  static Block* of(void* payload) {
    return reinterpret_cast<Block*>(static_cast<char*>(payload) - offsetof(Block, next));
  }
};

struct alignas(16) Heap::Page {
  Block* free;           /* the list of released blocks */
  uint32_t used;         /* blocks in use */
  uint32_t fresh;        /* offset in the page of the first never-used block */
  uint32_t reconsiderAt; /* Heap::release calls Heap::reconsider when `used` falls to this */
  uint16_t stride;
  uint8_t sizeClass;
  Page* next;
  Page* previous;

  static constexpr uint32_t firstBlock() { return sizeof(Page) + 8; } /* the 8 aligns payloads to 16 bytes */

  void* take() {
    Block* block = free;
    free = block->next;
    __builtin_prefetch(free, 1); /* the next free block may have left the CPU cache */
    ++used;
    return block->payload();
  }
};

struct alignas(16) Heap::Large {
  Large* next;
  Large* previous;
  size_t size;
  Page* noPage;

  void* payload() { return this + 1; }
  static Large* of(void* payload) { return static_cast<Large*>(payload) - 1; }
};

/* The block sizes (strides) of the size classes: steps of 16 bytes up to 256, then eight classes for each
 * doubling. */
struct Heap::Sizes {
  uint16_t stride[classCount] = {};
  uint8_t classOf[largestStride / 16 + 1] = {}; /* the size class, indexed by the needed stride / 16 */

  constexpr Sizes() {
    size_t units = 0, step = 16, size = 32;
    for (int n = 0; n < classCount; ++n, size += step) {
      stride[n] = static_cast<uint16_t>(size);
      for (; units * 16 <= size; ++units) classOf[units] = static_cast<uint8_t>(n);
      if (size >= 256 && (size & (size - 1)) == 0) step = size / 8;
    }
  }
};

constexpr Heap::Sizes Heap::sizes;

namespace {

template <class Item>
void link(Item*& head, Item* item) {
  item->previous = nullptr;
  item->next = head;
  if (head) head->previous = item;
  head = item;
}

template <class Item>
void takeOut(Item*& head, Item* item) {
  if (item->next) item->next->previous = item->previous;
  (item->previous ? item->previous->next : head) = item->next;
}

template <class Item>
void releaseAll(Item* item) {
  while (item) {
    Item* next = item->next;
    BXClientFree(item);
    item = next;
  }
}

}  // namespace

Heap::~Heap() {
  for (Page* pages : open_) releaseAll(pages);
  releaseAll(full_);
  releaseAll(large_);
  releaseAll(idle_);
  releaseAll(spare_);
}

void* Heap::allocate(size_t size) {
  if (size > largestStride - sizeof(Page*)) return allocateLarge(size);
  int sizeClass = sizes.classOf[(size + sizeof(Page*) + 15) / 16];
  Page* page = open_[sizeClass];
  return page && page->free ? page->take() : allocateSlowly(sizeClass);
}

/* The first page's free list is empty: take a never-used block from it, or go on to the next page. */
void* Heap::allocateSlowly(int sizeClass) {
  Page*& first = open_[sizeClass];
  while (first || openPage(sizeClass)) {
    Page* page = first;
    if (page->free) return page->take();
    if (page->fresh + page->stride <= pageSize) {
      auto* block = reinterpret_cast<Block*>(reinterpret_cast<char*>(page) + page->fresh);
      page->fresh += page->stride;
      ++page->used;
      block->page = page;
      return block->payload();
    }
    /* The page is full. It returns to the open list only when an eighth of its blocks are free again. */
    takeOut(first, page);
    link(full_, page);
    page->reconsiderAt = page->used - std::max(page->used / 8, 1u);
  }
  return nullptr;
}

/* Adds a page to the size class. A failed BXClientMalloc has purged the caches, which may have freed a
 * spare page or blocks of this class, so both are checked again. */
bool Heap::openPage(int sizeClass) {
  Page* page = takeSpare();
  if (!page) page = static_cast<Page*>(BXClientMalloc(pageSize));
  if (!page) page = takeSpare();
  if (!page) return open_[sizeClass] != nullptr;
  *page = {};
  page->fresh = Page::firstBlock();
  page->stride = sizes.stride[sizeClass];
  page->sizeClass = static_cast<uint8_t>(sizeClass);
  link(open_[sizeClass], page);
  return true;
}

Heap::Page* Heap::takeSpare() {
  if (!spare_) return nullptr;
  --spareCount_;
  return std::exchange(spare_, spare_->next);
}

void Heap::release(void* pointer) {
  Block* block = Block::of(pointer);
  Page* page = block->page;
  if (!page) {
    releaseLarge(Large::of(pointer));
    return;
  }
  block->next = page->free;
  page->free = block;
  if (--page->used == page->reconsiderAt) reconsider(page);
}

/* Moves a full page that has room again to the open list, or gives up an open page that has become empty,
 * unless it is the only one of its size class. */
void Heap::reconsider(Page* page) {
  Page*& first = open_[page->sizeClass];
  if (page->reconsiderAt > 0) {
    page->reconsiderAt = 0;
    takeOut(full_, page);
    return link(first, page);
  }
  page->free = nullptr;
  page->fresh = Page::firstBlock();
  if (!page->next && !page->previous) return;
  takeOut(first, page);
  if (spareCount_ == mostSpare) return BXClientFree(page);
  page->next = std::exchange(spare_, page);
  ++spareCount_;
}

void* Heap::reallocate(void* pointer, size_t size) {
  if (!pointer) return allocate(size);
  size_t room;
  if (Page* page = Block::of(pointer)->page) {
    room = page->stride - sizeof(Page*);
    if (size <= room && size >= room / 2) return pointer;
  } else {
    if (size > largestStride) return reallocateLarge(Large::of(pointer), size);
    room = Large::of(pointer)->size;
  }
  void* moved = allocate(size);
  if (!moved) return nullptr;
  std::memcpy(moved, pointer, std::min(room, size));
  release(pointer);
  return moved;
}

void* Heap::allocateLarge(size_t size) {
  if (size > PTRDIFF_MAX - sizeof(Large)) return nullptr;
  for (Large* idle = size >= smallestIdle ? idle_ : nullptr; idle; idle = idle->next) {
    if (idle->size < size || idle->size - size > size / 8) continue;
    takeOut(idle_, idle);
    idleBytes_ -= idle->size;
    link(large_, idle);
    return idle->payload();
  }
  auto* block = static_cast<Large*>(BXClientMalloc(size + sizeof(Large)));
  if (!block) return nullptr;
  block->size = size;
  block->noPage = nullptr;
  link(large_, block);
  return block->payload();
}

void Heap::releaseLarge(Large* block) {
  takeOut(large_, block);
  if (block->size < smallestIdle || block->size > largestIdle) return BXClientFree(block);
  link(idle_, block);
  idleBytes_ += block->size;
  if (idleBytes_ <= mostIdle) return;
  Large* oldest = idle_;
  while (oldest->next) oldest = oldest->next;
  takeOut(idle_, oldest);
  idleBytes_ -= oldest->size;
  BXClientFree(oldest);
}

/* One empty page stays, for the openPage that may be waiting for it. */
bool Heap::dropIdle() {
  const bool hasIdle = idle_ || spareCount_ > 1;
  releaseAll(std::exchange(idle_, nullptr));
  idleBytes_ = 0;
  if (spare_) releaseAll(std::exchange(spare_->next, nullptr));
  spareCount_ = std::min<size_t>(spareCount_, 1);
  return hasIdle;
}

void* Heap::reallocateLarge(Large* block, size_t size) {
  if (size > PTRDIFF_MAX - sizeof(Large)) return nullptr;
  takeOut(large_, block);
  auto* moved =
      static_cast<Large*>(BXClientRealloc(block, block->size + sizeof(Large), size + sizeof(Large)));
  if (moved) {
    block = moved;
    block->size = size;
  }
  link(large_, block);
  return moved ? moved->payload() : nullptr;
}

}  // namespace tovk

#endif
