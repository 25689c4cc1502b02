/* A set of byte ranges of a file: what is wanted, asked for, or held already.
 *
 * No byte is in it twice: adding a range adds only the bytes that are missing, as ranges of their own. They
 * are counted and handed out in the order in which they were added; neighbours are not merged. */
#pragma once

#include <cstdint>
#include <list>

#include "support/memory.h"
#include "tovk/bx.h"

namespace tovk {

struct ByteRange {
  int64_t offset;
  int64_t length;
  int64_t end() const { return offset + length; }
};

struct ByteRanges : BXAlloc {
  using Order = std::list<ByteRange, Allocator<ByteRange>>;

  Order order;
  Map<int64_t, Order::iterator> byOffset;
  Vector<BXFileRange> array; /* what BXRangeListGetArray handed out last */
};
using BXRangeList = ByteRanges*;

BXRangeList BXRangeListNew();
void BXRangeListDispose(BXRangeList list);

/* False, and nothing happens, for a range that is empty or lies outside any file. */
bool BXRangeListAdd(BXRangeList list, int64_t offset, int64_t length);
void BXRangeListRemove(BXRangeList list, int64_t offset, int64_t length);
void BXRangeListClear(BXRangeList list);

int32_t BXRangeListCount(const ByteRanges* list);
/* The ranges as a file system takes them (it knows only the first 2 GB). Valid until the next call. */
BXFileRange* BXRangeListGetArray(BXRangeList list);

/* Adds to `result` what `wanted` has and `held` lacks. */
void BXRangeListDifference(const ByteRanges* held, const ByteRanges* wanted, BXRangeList result);

}  // namespace tovk
