#include "support/containers/list.h"

#include <algorithm>

namespace tovk {

BXList* BXListNew(int32_t capacity) {
  auto list = std::make_unique<BXList>();
  list->items.reserve(static_cast<size_t>(std::max(capacity, 0)));
  return list.release();
}

void BXListDispose(BXList* list) {
  if (!list) return;
  if (list->walks.empty()) {
    delete list;
  } else {
    list->items.clear();
    list->disposed = true; /* the outermost BXListEnum deletes the list */
  }
}

uintptr_t BXListGetNth(const BXList* list, int32_t n) {
  return n >= 0 && static_cast<size_t>(n) < list->items.size() ? list->items[static_cast<size_t>(n)] : 0;
}

int32_t BXListIndexOf(const BXList* list, uintptr_t item) {
  if (!list) return -1;
  auto place = std::find(list->items.begin(), list->items.end(), item);
  return place == list->items.end() ? -1 : static_cast<int32_t>(place - list->items.begin());
}

void BXListInsert(BXList* list, int32_t index, uintptr_t item) {
  auto& items = list->items;
  auto place = std::clamp<ptrdiff_t>(index, 0, static_cast<ptrdiff_t>(items.size()));
  items.insert(items.begin() + place, item);
  for (size_t& next : list->walks) {
    if (static_cast<size_t>(place) < next) ++next;
  }
}

void BXListInsertSorted(BXList* list, uintptr_t item, BXListCompareProc compare, void* clientData) {
  auto place = std::upper_bound(list->items.begin(), list->items.end(), item,
                                [&](uintptr_t a, uintptr_t b) { return compare(a, b, clientData) < 0; });
  BXListInsert(list, static_cast<int32_t>(place - list->items.begin()), item);
}

void BXListRemove(BXList* list, int32_t n) {
  if (n < 0 || static_cast<size_t>(n) >= list->items.size()) return;
  list->items.erase(list->items.begin() + n);
  for (size_t& next : list->walks) {
    if (static_cast<size_t>(n) < next) --next;
  }
}

/* A heap sort, which stays within bounds even when `compare` is inconsistent. */
void BXListSort(BXList* list, BXListCompareProc compare, void* clientData) {
  auto less = [&](uintptr_t a, uintptr_t b) { return compare(a, b, clientData) < 0; };
  std::make_heap(list->items.begin(), list->items.end(), less);
  std::sort_heap(list->items.begin(), list->items.end(), less);
}

uintptr_t BXListEnum(BXList* list, BXListEnumProc procedure, void* clientData) {
  list->walks.push_back(0);
  auto endWalk = [](BXList* walked) {
    walked->walks.pop_back();
    if (walked->disposed) BXListDispose(walked);
  };
  std::unique_ptr<BXList, decltype(endWalk)> walk(list, endWalk);
  while (list->walks.back() < list->items.size()) {
    uintptr_t item = list->items[list->walks.back()++];
    if (!procedure(item, clientData)) return item;
  }
  return 0;
}

}  // namespace tovk
