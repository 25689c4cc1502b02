/* A list of words that may change while it is walked: whatever a callback inserts or removes, BXListEnum
 * meets every item that was there and stayed exactly once. For everything else a Vector does. */
#pragma once

#include <cstdint>

#include "support/memory.h"

namespace tovk {

using BXListEnumProc = BXBool (*)(uintptr_t item, void* clientData);
using BXListCompareProc = int32_t (*)(uintptr_t a, uintptr_t b, void* clientData);

struct BXList : BXAlloc {
  Vector<uintptr_t> items;
  Vector<size_t> walks; /* for every walk in progress the index of the item to visit next */
  bool disposed = false;
};

BXList* BXListNew(int32_t capacity);
void BXListDispose(BXList* list);
uintptr_t BXListGetNth(const BXList* list, int32_t n);          /* 0 beyond the list */
int32_t BXListIndexOf(const BXList* list, uintptr_t item);      /* -1 when it is not there */
void BXListInsert(BXList* list, int32_t index, uintptr_t item); /* the index is brought into the list */
void BXListInsertSorted(BXList* list, uintptr_t item, BXListCompareProc compare, void* clientData);
void BXListRemove(BXList* list, int32_t n);
void BXListSort(BXList* list, BXListCompareProc compare, void* clientData);

/* Calls the procedure for one item after the other until it returns false; that item is the result, else 0.
 */
uintptr_t BXListEnum(BXList* list, BXListEnumProc procedure, void* clientData);

}  // namespace tovk
