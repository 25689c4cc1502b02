#include "editing/optimize/cid_width_merging.h"

#include "fonts/records/cid_widths.h"
#include "objects/type_tests.h"
#include "support/atoms.h"

namespace tovk {
namespace {

using Table = MergedCIDWidths::Table;

bool sameDefaults(KelObj first, KelObj second) {
  const auto width = [](KelObj font) { return asNumber(entryOf(font, atoms::DW)).value_or(1000); };
  const std::optional<DefaultVerticalMetrics> a = PDFontReadDW2(first), b = PDFontReadDW2(second);
  return width(first) == width(second) && a && b && a->positionY == b->positionY &&
         a->displacement == b->displacement;
}

/* False when the table has other values for one of the font's CIDs. */
bool addWidths(Table& table, KelObj font, BXAtom key) {
  for (const CIDWidthRange& range : PDFontReadCIDWidths(font, key).ranges) {
    const std::array values = {range.width, range.vx, range.vy};
    for (uint32_t cid = range.first; cid <= range.last; ++cid)
      if (table.emplace(static_cast<uint16_t>(cid), values).first->second != values) return false;
  }
  return true;
}

void append(KelObj array, KelObj value) { KelArrayInsert(array, KelArrayLength(array), value); }

void appendNumber(KelObj array, float value) {
  const KelDoc doc = KelObjGetDoc(array);
  const bool whole = std::floor(100 * value) == 100 * std::floor(value);
  append(array, whole ? KelNewInteger(doc, false, static_cast<int32_t>(std::floor(value)))
                      : KelNewFloat(doc, false, value));
}

/* W lists the widths of CIDs that follow each other; W2 has ranges of equal values. */
KelObj PDMFBuildCIDWidthArray(KelDoc doc, const Table& table, bool vertical) {
  const KelObj array = KelNewArray(doc, false, 0);
  for (auto start = table.begin(); start != table.end();) {
    auto end = std::next(start);
    while (end != table.end() && end->first == std::prev(end)->first + 1 &&
           (!vertical || end->second == start->second))
      ++end;
    appendNumber(array, start->first);
    if (vertical) {
      appendNumber(array, std::prev(end)->first);
      for (float value : start->second) appendNumber(array, value);
    } else {
      const KelObj widths = KelNewArray(doc, false, 0);
      for (auto cid = start; cid != end; ++cid) appendNumber(widths, cid->second[0]);
      append(array, widths);
    }
    start = end;
  }
  return array;
}

}  // namespace

std::optional<MergedCIDWidths> mergeCIDWidths(KelObj first, KelObj second) {
  MergedCIDWidths merged;
  const auto add = [&](KelObj font) {
    return addWidths(merged.horizontal, font, atoms::W) && addWidths(merged.vertical, font, atoms::W2);
  };
  const auto count = [&] { return merged.horizontal.size() + merged.vertical.size(); };
  bool agree = false;
  unlessDamaged([&] {
    if (!sameDefaults(first, second) || !add(first)) return;
    const size_t before = count();
    agree = add(second);
    merged.adds = count() > before;
  });
  if (!agree) return std::nullopt;
  return merged;
}

void writeCIDWidths(KelObj cidFont, const MergedCIDWidths& widths) {
  if (!widths.adds) return;
  const KelDoc doc = KelObjGetDoc(cidFont);
  if (!widths.horizontal.empty())
    KelDictPut(cidFont, atoms::W, PDMFBuildCIDWidthArray(doc, widths.horizontal, false));
  if (!widths.vertical.empty())
    KelDictPut(cidFont, atoms::W2, PDMFBuildCIDWidthArray(doc, widths.vertical, true));
}

}  // namespace tovk
