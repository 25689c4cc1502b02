/* Converts between the terminated lists of the C interface and the spans and vectors used internally. */
#pragma once

#include <algorithm>
#include <span>

#include "support/memory.h"

namespace tovk {

/* The items before the terminator; none for a null list. */
template <class Item>
std::span<const Item> itemsOf(const Item* list, Item terminator = {}) {
  size_t count = 0;
  while (list && list[count] != terminator) ++count;
  return {list, count};
}

/* Returns a copy of `items` followed by `terminator`. The client frees it with BXfree. */
template <class Item>
Item* newList(const Vector<Item>& items, Item terminator = {}) {
  auto* list = static_cast<Item*>(BXcallocOrRaise(items.size() + 1, sizeof(Item)));
  *std::ranges::copy(items, list).out = terminator;
  return list;
}

template <class Item>
Item* newListUnlessEmpty(const Vector<Item>& items) {
  return items.empty() ? nullptr : newList(items);
}

}  // namespace tovk
