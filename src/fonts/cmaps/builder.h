/* Collects the ranges of a CMap, in any order; later definitions override earlier ones. An invalid range
 * raises badCMap. */
#pragma once

#include "fonts/cmaps/cmap.h"

namespace tovk {

class CMapBuilder {
 public:
  /* Maps codes of `length` bytes to consecutive values that start at `value`. Each byte of a code runs
   * from the corresponding byte of `low` to that of `high`; the last byte varies fastest. `size` is the
   * length of a text value, in bytes. */
  void AddRange(uint32_t low, uint32_t high, uint8_t length, uint32_t value, uint8_t size, CMapKind kind);
  /* Maps the code `low` to `text`, and each further code to `text` with its last byte one higher. `low`
   * and `high` may differ in their last byte only. */
  void AddStringRange(uint32_t low, uint32_t high, uint8_t length, std::string_view text);
  void AddCodeSpace(uint32_t low, uint32_t high, uint8_t length);
  /* The font number (usefont) of the ranges added after this call. */
  void SetFont(uint8_t font) { font_ = font; }
  /* Adds all ranges of `cmap`, as the usecmap operator does. */
  void Import(const PDCMap& cmap);

  std::shared_ptr<PDCMap> Finish();

 private:
  void Append(Vector<CMapRange>& ranges, const CMapRange& range);

  PDCMap made_;
  uint8_t font_ = 0;
  size_t splits_ = 0;
};

}  // namespace tovk
