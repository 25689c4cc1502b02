/* Memory of the calling thread, and the caches that give some back when it runs short.
 *
 * All of it comes from the thread's heap, which takes its own memory from the client's procedures. Objects
 * and buffers are usually owned by standard containers with `Allocator` (Vector, String and their like below)
 * or by `Owned`; classes that are made with `new` derive from BXAlloc. */
#pragma once

#include <cstddef>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "support/checked.h"
#include "tovk/bx.h"

struct BXMemProcs;

namespace tovk {

/* BXcalloc returns null when there is no memory; the OrRaise functions raise. */
void* BXcalloc(size_t count, size_t size);
void* BXmallocOrRaise(size_t size);
void* BXreallocOrRaise(void* pointer, size_t size);
void* BXcallocOrRaise(size_t count, size_t size);

/* The base of classes whose `new` allocates from the thread's heap. */
struct BXAlloc {
  static void* operator new(size_t size) { return BXmallocOrRaise(size); }
  static void* operator new(size_t, void* place) { return place; }
  static void operator delete(void* pointer) { BXfree(pointer); }
};

/* What the library's standard containers allocate with. */
template <class T>
struct Allocator {
  using value_type = T;
  Allocator() = default;
  template <class U>
  Allocator(const Allocator<U>&) {}

  T* allocate(size_t count) {
    static_assert(alignof(T) <= 16);
    return static_cast<T*>(BXmallocOrRaise(checkedMul(count, sizeof(T))));
  }
  void deallocate(T* pointer, size_t) { BXfree(pointer); }

  template <class U>
  bool operator==(const Allocator<U>&) const {
    return true;
  }
};

template <class T>
using Vector = std::vector<T, Allocator<T>>;
using String = std::basic_string<char, std::char_traits<char>, Allocator<char>>;
using String16 = std::basic_string<char16_t, std::char_traits<char16_t>, Allocator<char16_t>>;
template <class K, class V, class Less = std::less<K>>
using Map = std::map<K, V, Less, Allocator<std::pair<const K, V>>>;
template <class K, class Less = std::less<K>>
using Set = std::set<K, Less, Allocator<K>>;
template <class K, class V, class Hash = std::hash<K>, class Equal = std::equal_to<K>>
using HashMap = std::unordered_map<K, V, Hash, Equal, Allocator<std::pair<const K, V>>>;
template <class K, class Hash = std::hash<K>, class Equal = std::equal_to<K>>
using HashSet = std::unordered_set<K, Hash, Equal, Allocator<K>>;

/* Owns a block that came from BXmalloc and its like. */
struct Free {
  void operator()(void* pointer) const { BXfree(pointer); }
};
template <class T>
using Owned = std::unique_ptr<T, Free>;

/* Zeroes a secret in a way that the compiler cannot optimize away. */
void wipe(void* data, size_t size);

/* ---- Caches that can give memory back ---- */

/* A cache's purge procedure: frees about `amount` bytes. Returns false when it has nothing left to free. */
using BXMemoryPurgeProc = BXBool (*)(size_t amount, void* clientData);

void BXMemoryPurgeProcAdd(BXMemoryPurgeProc procedure, void* clientData, int32_t priority);
void BXMemoryPurgeProcRemove(BXMemoryPurgeProc procedure, void* clientData);

/* Calls the purge procedures, the highest priority first, until one frees something. Returns whether one
 * did. */
bool BXMemoryPurgeRound(size_t amount);

/* Gives what the thread has freed back to the system, which the C library does not do by itself. Takes about
 * a millisecond. Does nothing where the client brought its own memory procedures. */
void returnFreedMemory();

size_t BXGetAvailableMemory(); /* in bytes, as the client's procedure or the system reports */

/* ---- Below the heap ---- */

/* Sets the client's memory procedures for the whole process; only the first call counts. */
BXErrorCode BXSetMemProcs(const BXMemProcs& procedures);

/* These bypass the thread's heap and call the client's memory procedures, for memory that may outlive the
 * thread. When an allocation fails, they purge the caches and try again. */
void* BXClientMalloc(size_t size);
void* BXClientRealloc(void* pointer, size_t oldSize, size_t size);
void* BXClientCallocOrRaise(size_t count, size_t size);
void BXClientFree(void* pointer);

/* Create and destroy the thread's heap. Destroying it frees every block that is still allocated. */
void BXHeapCreate();
void BXHeapDestroy();

}  // namespace tovk
