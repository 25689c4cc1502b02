/* Which pages a job prints, and in which order. */
#pragma once

#include <span>

#include "support/memory.h"
#include "tovk/pd/print_params.h"

namespace tovk {

/* Clamps each range to the document's pages; a single range that begins with -1 becomes the whole document. A
 * range that selects only odd or only even pages is narrowed to end on such pages. Moves the non-empty ranges
 * to the front and returns their count. */
int32_t PrintPageRangesNormalize(PrintPageRange* ranges, int32_t count, int32_t lastPage);

/* The page numbers that a list of normalized ranges covers. */
using PrintPageList = Vector<int32_t>;
PrintPageList pagesOfRanges(std::span<const PrintPageRange> ranges);

/* Iterates over a non-empty page list, once for each collated copy. */
class PrintPageSequence {
 public:
  PrintPageSequence(PrintPageList pages, bool reverse, uint32_t copies);

  int32_t page() const { return pages_[cursor_]; }
  /* The 0-based index of the current page within the copy. */
  int32_t position() const { return static_cast<int32_t>(cursor_); }
  int32_t count() const { return static_cast<int32_t>(pages_.size()); }

  bool endsCopy() const { return cursor_ + 1 == pages_.size(); }
  bool IsLast() const { return endsCopy() && copy_ + 1 == copies_; }
  /* Moves to the next page. Returns false after the last one, and stays there. */
  bool Next();

 private:
  PrintPageList pages_;
  const uint32_t copies_;
  size_t cursor_ = 0;
  uint32_t copy_ = 0;
};

}  // namespace tovk
