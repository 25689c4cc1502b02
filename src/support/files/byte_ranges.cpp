/*
 * Keeps a set of half-open byte ranges in a map keyed by offset, and never lets two of them
 * overlap. Adding goes through missingParts, which cuts away what the set already has; removing
 * trims, splits or erases entries. Since nothing overlaps, the ranges are sorted by end as well as
 * by offset, and the searches rely on that. The serial number of each addition restores the order
 * of adding when ranges are returned.
 */
#include "support/files/byte_ranges.h"

#include <algorithm>
#include <tuple>

#include "support/files/error_codes.h"

namespace tovk {
namespace {

bool isRange(int64_t offset, int64_t length) {
  int64_t end;
  return length > 0 && offset >= 0 && !__builtin_add_overflow(offset, length, &end);
}

/* Returns the ranges in the order in which they were added; the pieces of one BXRangeListAdd call are
 * sorted by offset. */
Vector<ByteRange> inOrder(const ByteRanges& set) {
  Vector<ByteRange> ranges;
  ranges.reserve(set.byOffset.size());
  for (const auto& [offset, range] : set.byOffset) ranges.push_back(range);
  std::sort(ranges.begin(), ranges.end(), [](const ByteRange& a, const ByteRange& b) {
    return std::tie(a.addition, a.offset) < std::tie(b.addition, b.offset);
  });
  return ranges;
}

}  // namespace

BXRangeList BXRangeListNew() { return new ByteRanges; }
void BXRangeListDispose(BXRangeList list) { delete list; }

Vector<ByteRange> missingParts(const ByteRanges& set, int64_t offset, int64_t length) {
  Vector<ByteRange> parts;
  if (!isRange(offset, length)) return parts;
  int64_t end = offset + length;
  // Only the range before `next` can reach past `offset`. With 10-20 and 30-40 in the set, asking
  // for 15-45 moves `offset` to 20, then yields 20-30 and 40-45.
  auto next = set.byOffset.upper_bound(offset);
  if (next != set.byOffset.begin()) offset = std::max(offset, std::prev(next)->second.end);
  while (offset < end) {
    int64_t until = next == set.byOffset.end() ? end : std::min(end, next->second.offset);
    if (offset < until) parts.push_back({offset, until, 0});
    if (until == end) break;
    offset = next->second.end;
    ++next;
  }
  return parts;
}

bool BXRangeListAdd(BXRangeList list, int64_t offset, int64_t length) {
  if (!isRange(offset, length)) return false;
  uint64_t addition = list->additions++;
  for (ByteRange part : missingParts(*list, offset, length)) {
    part.addition = addition;
    list->byOffset.emplace(part.offset, part);
  }
  return true;
}

void BXRangeListAddArray(BXRangeList list, const BXFileRange* ranges, int32_t count) {
  for (int32_t i = 0; i < count; ++i) BXRangeListAdd(list, ranges[i].offset, ranges[i].length);
}

void BXRangeListRemove(BXRangeList list, int64_t offset, int64_t length) {
  if (!isRange(offset, length)) return;
  int64_t end = offset + length;
  auto& ranges = list->byOffset;
  auto place = ranges.upper_bound(offset);
  // Steps back to a range that begins at or before `offset` but reaches beyond it.
  if (place != ranges.begin() && std::prev(place)->second.end > offset) --place;
  while (place != ranges.end() && place->second.offset < end) {
    ByteRange old = place->second;
    // The tail keeps the serial number, and so its place in the order. Removing 10-20 from 0-30
    // adds 20-30 here and then shortens the old entry to 0-10.
    if (old.end > end) ranges.emplace(end, ByteRange{end, old.end, old.addition});
    if (old.offset < offset) {
      place->second.end = offset;
      ++place;
    } else {
      place = ranges.erase(place);
    }
  }
}

void BXRangeListClear(BXRangeList list) { list->byOffset.clear(); }

int32_t BXRangeListCount(const ByteRanges* list) { return checkedCast<int32_t>(list->byOffset.size()); }

const BXFileRange* BXRangeListGetArray(BXRangeList list) {
  list->array.clear();
  for (const ByteRange& range : inOrder(*list)) {
    // Checking the end is enough: the offset is smaller and not negative, so it fits too.
    int32_t end = checkedCast<int32_t>(range.end, err::fileTooBig);
    int32_t offset = static_cast<int32_t>(range.offset);
    list->array.push_back({offset, end - offset});
  }
  return list->array.data();
}

void BXRangeListDifference(const ByteRanges* held, const ByteRanges* wanted, BXRangeList result) {
  for (const ByteRange& range : inOrder(*wanted)) {
    for (const ByteRange& part : missingParts(*held, range.offset, range.end - range.offset)) {
      BXRangeListAdd(result, part.offset, part.end - part.offset);
    }
  }
}

}  // namespace tovk
