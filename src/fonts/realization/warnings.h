/* Collects the glyph problems of one realized font until they are reported. The built-in font layer finds no
 * such problems: it draws a damaged glyph as nothing. */
#pragma once

#include "fonts/records/font.h"

namespace tovk {

struct FontWarningItem {
  enum Kind : uint32_t { other = 0, ofText = 1, ofInstance = 2, ofGenerator = 3 };
  enum Flag : uint32_t { recoverable = 0x1, fontWide = 0x2, implementationLimit = 0x4 };

  Kind kind = other;
  uint32_t flags = 0;
  uint32_t glyphID = 0;
};

/* The record that warning handlers get with kBXWarningFont. */
struct FontWarningInfo {
  struct Position {
    uint32_t code;
    float x, y;
  };
  uint32_t flags;
  PDFont font;
  uint32_t glyphID;
  uint32_t count;
  const Position* positions;
};

class FontWarning {
 public:
  explicit FontWarning(PDFont font) : font_(font) {}

  void AddItem(const FontWarningItem& item) { items_.push_back(item); }
  /* Reports the items in the document's error list, unless all are recoverable. */
  void ReportToDocument() const;
  /* Calls the warning handlers for each item. */
  void Report() const;
  void Clear() { items_.clear(); }
  bool empty() const { return items_.empty(); }

 private:
  PDFont font_;
  Vector<FontWarningItem> items_;
};

}  // namespace tovk
