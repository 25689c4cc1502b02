/* Collects the ranges of a CMap, in any order; later definitions override earlier ones. An invalid range
 * raises badCMap. */
#pragma once

#include "fonts/cmaps/cmap.h"

namespace tovk {

class CMapBuilder {
 public:
  /* Codes of `length` bytes. Each byte of a code runs from that of `low` to that of `high`, the last one
   * fastest. */
  void AddRange(uint32_t low, uint32_t high, uint8_t length, uint32_t value, uint8_t size, CMapKind kind);
  /* The codes may differ in their last byte only. */
  void AddStringRange(uint32_t low, uint32_t high, uint8_t length, std::string_view text);
  void AddCodeSpace(uint32_t low, uint32_t high, uint8_t length);
  void SetFont(uint8_t font) { font_ = font; } /* for what follows */
  /* The usecmap operator. */
  void Import(const PDCMap& cmap);

  std::shared_ptr<PDCMap> Finish();

 private:
  void Append(Vector<CMapRange>& ranges, const CMapRange& range);

  PDCMap made_;
  uint8_t font_ = 0;
  size_t splits_ = 0;
};

}  // namespace tovk
