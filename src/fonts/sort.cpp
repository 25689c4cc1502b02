/*
 * Sorts pointers to the records, then copies the records in that order; the binary search relies
 * on an array sorted by the same comparison.
 */
#include "fonts/sort.h"

#include <algorithm>
#include <cstring>

#include "support/memory.h"

namespace tovk {

void QSortIfUnsorted(void* base, size_t count, size_t size, RecordCompare compare) {
  auto* records = static_cast<char*>(base);
  Vector<const char*> order(count);
  for (size_t i = 0; i < count; ++i) order[i] = records + i * size;
  // Equal records give false both ways, as the standard algorithms require.
  auto before = [&](const char* a, const char* b) { return compare(b, a) > 0; };
  if (std::is_sorted(order.begin(), order.end(), before)) return;
  std::stable_sort(order.begin(), order.end(), before);

  // The pointers still refer to the old array, so copying in place would overwrite records not yet
  // read.
  Vector<char> sorted(checkedMul(count, size));
  for (size_t i = 0; i < count; ++i) std::memcpy(sorted.data() + i * size, order[i], size);
  std::memcpy(records, sorted.data(), sorted.size());
}

const void* BSearchRecords(const void* key, const void* base, size_t count, size_t size,
                           RecordCompare compare) {
  const auto* records = static_cast<const char*>(base);
  while (count > 0) {
    // For 4 records this is 1, leaving 2 after the middle or 1 before it.
    const size_t before = (count - 1) / 2;
    const char* middle = records + before * size;
    const int16_t order = compare(key, middle);
    if (order == 0) return middle;
    if (order > 0) {
      records = middle + size;
      count -= before + 1;
    } else {
      count = before;
    }
  }
  return nullptr;
}

}  // namespace tovk
