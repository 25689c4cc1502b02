/* Classifies CJK fonts by style, and picks the installed font that best resembles a given style. Both
 * tasks use a table of known fonts: those that documents often name, and those common on free operating
 * systems. */
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "tovk/pd/fonts.h"

namespace tovk {

inline constexpr uint8_t panoseProportional = 1, panoseMonospaced = 9;
/* The four main styles of CJK fonts, at medium weight. */
inline constexpr PDFontPanose serifPanose = {1, 5, 2, 2, 5};
inline constexpr PDFontPanose sansSerifPanose = {8, 1, 2, 11, 5};
inline constexpr PDFontPanose roundedPanose = {8, 9, 2, 15, 5};
inline constexpr PDFontPanose brushPanose = {10, 7, 3, 0, 5};

struct PDFontStyleRecord {
  std::string_view name;
  std::u16string_view localName; /* the name in the font's own language, without spaces; may be empty */
  PDFontPanose style;            /* `style.proportion` is panoseMonospaced or 0 */
  bool isCIDKeyed = false;       /* only set for installed fonts */
};

/* The known fonts of a character collection; empty for any but the four standard ones. */
std::span<const PDFontStyleRecord> CJKCollectionFontList(BXAtom collection);

/* Returns the style of a known font. `name` may end in a CMap name or in a weight digit from 2 to 9, or be
 * the localized name in the collection's code page. */
std::optional<PDFontPanose> PDFontGetCJKStyle(std::string_view name, BXAtom collection);

/* Returns the record closest to `wanted`; null if `installed` is empty. Sorts `installed`. */
const PDFontStyleRecord* closestCJKStyle(std::span<PDFontStyleRecord> installed, PDFontPanose wanted);

}  // namespace tovk
