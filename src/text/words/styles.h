/* The combinations of font, size and color that a finder has seen. Words refer to them by index. */
#pragma once

#include "support/memory.h"
#include "tovk/pdword.h"

namespace tovk {

struct PDWordStyleEntry {
  BXFixed fontSize = 0; /* in page space */
  PDColorValueRec color = {};
  uint32_t fontIndex = 0; /* index in the document's font table */
};

class StyleTable {
 public:
  /* Returns the index of an equal entry, which is added if need be. */
  uint32_t PDWordRegisterStyle(const PDWordStyleEntry& style);
  /* Returns null for an index out of range. */
  const PDWordStyleEntry* find(uint32_t index) const {
    return index < entries_.size() ? &entries_[index] : nullptr;
  }

 private:
  struct Less {
    bool operator()(const PDWordStyleEntry& a, const PDWordStyleEntry& b) const;
  };

  Vector<PDWordStyleEntry> entries_;
  Map<PDWordStyleEntry, uint32_t, Less> indexes_;
  uint32_t lastMatch_ = 0;
};

}  // namespace tovk
