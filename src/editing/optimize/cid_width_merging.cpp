/*
 * Checks whether two CID fonts agree on their glyph metrics, and gives one of them the metrics of
 * both. WidthsCompatible joins the W and W2 ranges of the two fonts and records which font lacks
 * some of the CIDs. MergeWidths takes that result and writes the joined ranges into the first
 * font, so it has to run second.
 */
#include "editing/optimize/cid_width_merging.h"

#include <algorithm>
#include <cmath>

#include "objects/entries.h"
#include "support/atoms.h"

namespace tovk {
namespace {

using Ranges = Vector<CIDWidthRange>;

// CIDs listed in neither font take the default metrics, so these must match as well. A missing DW
// counts as 1000, and a DW2 that gives no value makes the fonts differ.
bool sameDefaults(KelObj first, KelObj second) {
  const auto width = [](KelObj font) { return asNumber(entryOf(font, atoms::DW)).value_or(1000); };
  const std::optional<DefaultVerticalMetrics> a = PDFontReadDW2(first), b = PDFontReadDW2(second);
  return width(first) == width(second) && a && b && a->dw2PositionY == b->dw2PositionY &&
         a->dw2Displacement == b->dw2Displacement;
}

bool sameMetrics(const CIDWidthRange& a, const CIDWidthRange& b) {
  return a.width == b.width && a.vx == b.vx && a.vy == b.vy;
}

size_t countCIDs(const Ranges& ranges) {
  size_t count = 0;
  for (const CIDWidthRange& range : ranges) count += range.last - range.first + size_t{1};
  return count;
}

/* Fills `united` with the ranges of both fonts, merging adjacent ranges of equal metrics. Returns false
 * when the fonts give one CID different metrics. */
bool unite(KelObj firstFont, KelObj secondFont, BXAtom key, MergedCIDWidths& merged, Ranges& united) {
  CIDWidthTable firstTable, secondTable;
  PDFontReadCIDWidthsInto(firstFont, key, firstTable);
  PDFontReadCIDWidthsInto(secondFont, key, secondTable);
  const Ranges &first = firstTable.ranges, &second = secondTable.ranges;
  Ranges all(first.size() + second.size());
  std::ranges::merge(first, second, all.begin(), {}, &CIDWidthRange::first, &CIDWidthRange::first);
  // The ranges come in order of their first CID, so comparing with the last united range is
  // enough. After 1-5 of width 500, a range 3-8 of width 500 extends it to 1-8, while 3-8 of width
  // 600 is a conflict.
  for (const CIDWidthRange& range : all) {
    if (!united.empty() && range.first <= united.back().last + 1 && sameMetrics(range, united.back()))
      united.back().last = std::max(united.back().last, range.last);
    else if (!united.empty() && range.first <= united.back().last)
      return false;
    else
      united.push_back(range);
  }
  // The union holds the CIDs of both fonts, so a larger count means that this font lacks some. The
  // flags add up over the calls for W and W2.
  merged.firstLacksSome |= countCIDs(united) > countCIDs(first);
  merged.secondLacksSome |= countCIDs(united) > countCIDs(second);
  return true;
}

/* Appends `value`, as an integer if its fraction is below 0.01. */
void appendNumber(KelObj array, float value) {
  const KelDoc doc = KelObjGetDoc(array);
  // The fraction is measured up from the floor, so -2.995 becomes -3, while 500.25 stays a real
  // number.
  const bool whole = std::floor(100 * value) == 100 * std::floor(value);
  append(array, whole ? KelNewInteger(doc, false, static_cast<int32_t>(std::floor(value)))
                      : KelNewFloat(doc, false, value));
}

/* Builds a W array or, if `vertical`, a W2 array. W uses "c [w1 w2 ...]" for short ranges and "first last
 * w" for long ones. W2 uses only the range form. */
KelObj PDMFBuildCIDWidthArray(KelDoc doc, const Ranges& ranges, bool vertical) {
  constexpr int32_t longestListedRange = 32;
  const KelObj array = KelNewArray(doc, false, 0);
  KelObj list = kelNullObj;
  int32_t nextInList = -1;
  for (const CIDWidthRange& range : ranges) {
    // The difference is one less than the number of CIDs: 10-41 is still listed, 10-42 is written
    // as a range.
    if (vertical || range.last - range.first >= longestListedRange) {
      for (uint16_t cid : {range.first, range.last}) appendNumber(array, cid);
      appendNumber(array, range.width);
      if (vertical)
        for (float position : {range.vx, range.vy}) appendNumber(array, position);
      continue;
    }
    // A range that directly follows the listed one continues its list, even with another width:
    // 10-12 of 500 and 13 of 600 give 10 [500 500 500 600].
    if (range.first != nextInList) {
      appendNumber(array, range.first);
      list = KelNewArray(doc, false, 0);
      append(array, list);
    }
    for (nextInList = range.first; nextInList <= range.last; ++nextInList) appendNumber(list, range.width);
  }
  return array;
}

}  // namespace

std::optional<MergedCIDWidths> WidthsCompatible(KelObj first, KelObj second) {
  MergedCIDWidths merged;
  bool agree = false;
  // If reading raises an error for damaged data, `agree` stays false and the fonts count as
  // incompatible.
  unlessDamaged([&] {
    agree = sameDefaults(first, second) && unite(first, second, atoms::W, merged, merged.horizontal) &&
            unite(first, second, atoms::W2, merged, merged.vertical);
  });
  if (!agree) return std::nullopt;
  return merged;
}

void MergeWidths(KelObj first, const MergedCIDWidths& widths) {
  if (!widths.firstLacksSome) return;
  const KelDoc doc = KelObjGetDoc(first);
  // An empty union leaves the font's entry as it is.
  if (!widths.horizontal.empty())
    KelDictPut(first, atoms::W, PDMFBuildCIDWidthArray(doc, widths.horizontal, false));
  if (!widths.vertical.empty())
    KelDictPut(first, atoms::W2, PDMFBuildCIDWidthArray(doc, widths.vertical, true));
}

}  // namespace tovk
