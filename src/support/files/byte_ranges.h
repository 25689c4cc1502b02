/* A set of byte ranges of a file: for example those that were requested, or those that have arrived.
 *
 * No byte is in the set twice: adding a range adds only the missing bytes, as ranges of their own. Ranges
 * are returned in the order in which they were added; neighbors are not merged. */
#pragma once

#include <cstdint>

#include "support/memory.h"
#include "tovk/bx.h"

namespace tovk {

struct ByteRange {
  int64_t offset;
  int64_t end;
  uint64_t addition; /* the serial number of the BXRangeListAdd call that added it */
};

struct ByteRanges : BXAlloc {
  Map<int64_t, ByteRange> byOffset;
  uint64_t additions = 0;
  Vector<BXFileRange> array; /* the last result of BXRangeListGetArray */
};
using BXRangeList = ByteRanges*;

BXRangeList BXRangeListNew();
void BXRangeListDispose(BXRangeList list);

/* Returns false, and adds nothing, for a range that is empty, negative or overflows. */
bool BXRangeListAdd(BXRangeList list, int64_t offset, int64_t length);
void BXRangeListAddArray(BXRangeList list, const BXFileRange* ranges, int32_t count);
void BXRangeListRemove(BXRangeList list, int64_t offset, int64_t length);
void BXRangeListClear(BXRangeList list);

int32_t BXRangeListCount(const ByteRanges* list);
/* Returns the ranges in the 32-bit form that file systems take; raises for one beyond 2 GB. Valid until
 * the next call. */
const BXFileRange* BXRangeListGetArray(BXRangeList list);

/* Adds to `result` what `wanted` has and `held` lacks. */
void BXRangeListDifference(const ByteRanges* held, const ByteRanges* wanted, BXRangeList result);

/* The parts of a range that are not in the set, in ascending order. */
Vector<ByteRange> missingParts(const ByteRanges& set, int64_t offset, int64_t length);

}  // namespace tovk
