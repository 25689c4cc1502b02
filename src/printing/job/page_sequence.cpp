/*
 * Turns page ranges into the order in which pages are printed. Ranges go through
 * PrintPageRangesNormalize first, pagesOfRanges then expands them to page numbers, and
 * PrintPageSequence walks that list once per copy. Page numbers count from 0, but odd and even
 * refer to numbers that count from 1.
 */
#include "printing/job/page_sequence.h"

#include <algorithm>

namespace tovk {
namespace {

bool isLeftOut(int64_t page, int32_t code) {
  const bool oddFromOne = page % 2 == 0;
  return code == (oddFromOne ? PrintRangeEven : PrintRangeOdd);
}

}  // namespace

int32_t PrintPageRangesNormalize(PrintPageRange* ranges, int32_t count, int32_t lastPage) {
  int32_t kept = 0;
  for (int32_t i = 0; i < count; ++i) {
    const int32_t code = ranges[i].code ? ranges[i].code : PrintRangeAll;
    const bool wholeDocument = count == 1 && ranges[i].first == -1;
    int64_t first = std::max(ranges[i].first, 0);
    int64_t last = ranges[i].last;
    if (wholeDocument || last < 0 || last > lastPage) last = lastPage;
    if (isLeftOut(first, code)) ++first;
    if (isLeftOut(last, code)) --last;
    // Narrowing can empty a range: page 2 alone with PrintRangeEven gives first 3 and last 1, and
    // is dropped. `kept` never exceeds `i`, so no unread range is overwritten.
    if (first <= last) ranges[kept++] = {static_cast<int32_t>(first), static_cast<int32_t>(last), code};
  }
  return kept;
}

PrintPageList pagesOfRanges(std::span<const PrintPageRange> ranges) {
  PrintPageList pages;
  for (const PrintPageRange& range : ranges)
    for (int64_t page = range.first; page <= range.last; page += range.code == PrintRangeAll ? 1 : 2)
      pages.push_back(static_cast<int32_t>(page));
  return pages;
}

// `copies` must be at least 1, because IsLast waits for `copy_ + 1` to equal it.
PrintPageSequence::PrintPageSequence(PrintPageList pages, bool reverse, uint32_t copies)
    : pages_(std::move(pages)), copies_(copies) {
  if (reverse) std::reverse(pages_.begin(), pages_.end());
}

bool PrintPageSequence::Next() {
  // With 3 pages and 2 copies, Next returns true five times and then false, leaving the cursor on
  // the last page.
  if (IsLast()) return false;
  if (++cursor_ == pages_.size()) {
    cursor_ = 0;
    ++copy_;
  }
  return true;
}

}  // namespace tovk
