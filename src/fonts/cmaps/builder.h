/* Collects the ranges of a CMap, in any order; later definitions override earlier ones. An invalid range
 * raises badCMap. */
#pragma once

#include "fonts/cmaps/cmap.h"

namespace tovk {

struct CMapBuilder {
  PDCMap made;       /* until CMapBuilderFinish, its ranges are in the order of definition, and may overlap */
  uint8_t font = 0;  /* the font number of the ranges to come */
  size_t splits = 0; /* how often CMapBuilderAddRange has split a range that has gaps */
};

/* Maps codes of `length` bytes to consecutive values that start at `value`. Each byte of a code runs from the
 * corresponding byte of `low` to that of `high`; the last byte varies fastest. `size` is the length of a text
 * value, in bytes. */
void CMapBuilderAddRange(CMapBuilder& builder, uint32_t low, uint32_t high, uint8_t length, uint32_t value,
                         uint8_t size, CMapKind kind);
/* Maps the code `low` to `text`, and each further code to `text` with its last byte one higher. `low` and
 * `high` may differ in their last byte only. */
void CMapBuilderAddStringRange(CMapBuilder& builder, uint32_t low, uint32_t high, uint8_t length,
                               std::string_view text);
/* Adds a codespace range, which says how long the codes between `low` and `high` are. */
void CMapBuilderAddCodeSpace(CMapBuilder& builder, uint32_t low, uint32_t high, uint8_t length);
/* Sets the font number of the ranges added after this call, as the usefont operator does. */
inline void CMapBuilderSetFont(CMapBuilder& builder, uint8_t font) { builder.font = font; }
/* Adds all ranges of `cmap`, as the usecmap operator does. */
void CMapImportIntoBuilder(const PDCMap& cmap, CMapBuilder& builder);

/* Returns the finished CMap. The builder cannot be used afterwards. */
std::shared_ptr<PDCMap> CMapBuilderFinish(CMapBuilder& builder);

}  // namespace tovk
