/* Sorting and searching arrays of records whose size is known only at run time. Equal records keep their
 * order. Nothing in the library calls these: for records of a known type, use <algorithm>. */
#pragma once

#include <cstddef>
#include <cstdint>

namespace tovk {

/* Returns a positive value if the first record sorts after the second. */
using RecordCompare = int16_t (*)(const void* first, const void* second);

void QSortIfUnsorted(void* base, size_t count, size_t size, RecordCompare compare);
inline void QSort4IfUnsorted(void* base, size_t count, RecordCompare compare) {
  QSortIfUnsorted(base, count, 4, compare);
}

/* The record for which `compare(key, record)` returns 0, or null. */
const void* BSearchRecords(const void* key, const void* base, size_t count, size_t size,
                           RecordCompare compare);

}  // namespace tovk
