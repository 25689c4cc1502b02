/* A list of uintptr_t items that may change during enumeration: whatever a callback inserts or removes,
 * BXListEnum visits each item that was there and stays there exactly once. Nothing in the
 * library needs that today: use a Vector. */
#pragma once

#include <cstdint>

#include "support/memory.h"

namespace tovk {

using BXListEnumProc = BXBool (*)(uintptr_t item, void* clientData);
using BXListCompareProc = int32_t (*)(uintptr_t a, uintptr_t b, void* clientData);

struct BXList : BXAlloc {
  Vector<uintptr_t> items;
  Vector<size_t> walks; /* for each running BXListEnum, the index of its next item */
  bool disposed = false;
};

BXList* BXListNew(int32_t capacity);
void BXListDispose(BXList* list);
uintptr_t BXListGetNth(const BXList* list, int32_t n);          /* 0 beyond the list */
int32_t BXListIndexOf(const BXList* list, uintptr_t item);      /* -1 when it is not there */
void BXListInsert(BXList* list, int32_t index, uintptr_t item); /* `index` is clamped to the list's bounds */
void BXListInsertSorted(BXList* list, uintptr_t item, BXListCompareProc compare, void* clientData);
void BXListRemove(BXList* list, int32_t n);
void BXListSort(BXList* list, BXListCompareProc compare, void* clientData);

/* Calls `procedure` for each item until it returns false. Returns the item at which it stopped, or 0. */
uintptr_t BXListEnum(BXList* list, BXListEnumProc procedure, void* clientData);

}  // namespace tovk
