#include "fonts/records/cid_widths.h"

#include <algorithm>

#include "fonts/records/problems.h"
#include "fonts/shared_tables.h"
#include "objects/type_tests.h"
#include "support/limits.h"

namespace tovk {
namespace {

constexpr double largestWidth = 32768;
constexpr int64_t lastCID = UINT16_MAX;

/* Parses a W or W2 array. The work is bounded by the length of the array: ranges are never expanded into
 * single CIDs, and `taken_` merges the ranges already seen. */
class WidthArrayReader {
 public:
  explicit WidthArrayReader(bool vertical) : vertical_(vertical) {}

  CIDWidthTable read(KelObj array) {
    readEntries(array);
    return sorted();
  }

  /* Of a malformed array, returns the entries before the fault. */
  CIDWidthTable readUpToFault(KelObj array) {
    if (unlessDamaged([&] { readEntries(array); })) table_.damaged = true;
    return sorted();
  }

 private:
  CIDWidthTable sorted() {
    std::sort(table_.ranges.begin(), table_.ranges.end(),
              [](const CIDWidthRange& a, const CIDWidthRange& b) { return a.first < b.first; });
    if (!table_.ranges.empty()) table_.starts.reserve(table_.ranges.back().last / 16u + 1);
    for (uint32_t next = 0; next < table_.ranges.size(); ++next)
      table_.starts.resize(table_.ranges[next].last / 16u + 1, next);
    return std::move(table_);
  }

  void readEntries(KelObj array) {
    const int32_t numbers = vertical_ ? 3 : 1;
    for (int32_t at = 0, length = KelArrayLength(array); at < length;) {
      int64_t cid = KelInteger64Value(KelArrayGet(array, at++));
      require(at < length, err::badFontWidths);
      const KelObj second = KelArrayGet(array, at++);
      if (!isArray(second)) {
        add(cid, KelInteger64Value(second), metricsAt(array, at));
        at += numbers;
        continue;
      }
      const int32_t count = KelArrayLength(second);
      require(count % numbers == 0, err::badFontWidths);
      for (int32_t i = 0; i < count && cid <= lastCID; i += numbers, ++cid) {
        if (isNull(KelArrayGet(second, i)))
          require(++numbersRead_ <= limits::cidWidths, err::badFontWidths); /* the CID keeps the default */
        else
          add(cid, cid, metricsAt(second, i));
      }
    }
  }

  float PDFontReadCIDWidthNumber(KelObj array, int32_t index) {
    require(++numbersRead_ <= limits::cidWidths, err::badFontWidths);
    const std::optional<double> number = asNumber(KelArrayGet(array, index));
    require(number.has_value(), err::badFontWidths);
    table_.damaged |= std::abs(*number) > largestWidth;
    return static_cast<float>(std::clamp(*number, -largestWidth, largestWidth));
  }

  CIDWidthRange metricsAt(KelObj array, int32_t index) {
    if (!vertical_) return {.width = PDFontReadCIDWidthNumber(array, index)};
    return {.width = PDFontReadCIDWidthNumber(array, index),
            .vx = PDFontReadCIDWidthNumber(array, index + 1),
            .vy = PDFontReadCIDWidthNumber(array, index + 2)};
  }

  /* Gives `metrics` to those CIDs from `first` to `last` that have no metrics yet. */
  void add(int64_t first, int64_t last, CIDWidthRange metrics) {
    first = std::max<int64_t>(first, 0);
    last = std::min(last, lastCID);
    if (first > last) return;
    int64_t next = first;
    const auto fillUpTo = [&](int64_t end) {
      if (next > end) return;
      metrics.first = static_cast<uint16_t>(next);
      metrics.last = static_cast<uint16_t>(end);
      table_.ranges.push_back(metrics);
    };
    int64_t mergedFirst = first, mergedLast = last;
    for (auto run = taken_.lower_bound(first - 1); run != taken_.end() && run->second <= last + 1;) {
      fillUpTo(run->second - 1);
      next = std::max(next, run->first + 1);
      mergedFirst = std::min(mergedFirst, run->second);
      mergedLast = std::max(mergedLast, run->first);
      run = taken_.erase(run);
    }
    fillUpTo(last);
    taken_.emplace(mergedLast, mergedFirst);
  }

  const bool vertical_;
  CIDWidthTable table_;
  Map<int64_t, int64_t> taken_; /* ranges of CIDs that already have metrics: last CID -> first CID */
  size_t numbersRead_ = 0;
};

float widthOr(KelObj number, float otherwise) {
  return static_cast<float>(std::clamp(asNumber(number).value_or(otherwise), -largestWidth, largestWidth));
}

}  // namespace

const CIDWidthRange* CIDWidthTable::find(uint16_t cid) const {
  if (cid / 16u >= starts.size()) return nullptr;
  const CIDWidthRange* range = &ranges[starts[cid / 16u]];
  const CIDWidthRange* const end = ranges.data() + ranges.size();
  while (range != end && range->last < cid) ++range;
  return range != end && range->first <= cid ? range : nullptr;
}

bool PDFontReadCIDWidthsInto(KelObj cidFont, BXAtom key, CIDWidthTable& table) {
  const KelObj array = entryOf(cidFont, key);
  if (isNull(array)) return false;
  require(isArray(array), err::badFontWidths);
  table = WidthArrayReader(key != atoms::W).read(array);
  return true;
}

std::shared_ptr<const CIDWidthTable> PDFontReadCIDWidths(KelObj cidFont, BXAtom key) {
  const KelObj array = entryOf(cidFont, key);
  if (isNull(array)) return nullptr;
  require(isArray(array), err::badFontWidths);
  return std::static_pointer_cast<const CIDWidthTable>(readSharedTable(array, key, [&] {
    return std::allocate_shared<CIDWidthTable>(Allocator<CIDWidthTable>(),
                                               WidthArrayReader(key != atoms::W).readUpToFault(array));
  }));
}

std::optional<DefaultVerticalMetrics> PDFontReadDW2(KelObj cidFont) {
  const KelObj array = entryOf(cidFont, atoms::DW2);
  constexpr DefaultVerticalMetrics usual;
  if (isNull(array)) return usual;
  if (lengthOf(array) != 2) return std::nullopt;
  return DefaultVerticalMetrics{widthOr(KelArrayGet(array, 0), usual.dw2PositionY),
                                widthOr(KelArrayGet(array, 1), usual.dw2Displacement)};
}

PDFontCIDWidths PDFontMakeCIDWidths(PDFont cidFont) {
  PDFontCIDWidths widths;
  const BXErrorCode error = unlessDamaged([&] {
    widths.defaultWidth = widthOr(entryOf(cidFont->fontDict, atoms::DW), widths.defaultWidth);
    widths.wTable = PDFontReadCIDWidths(cidFont->fontDict, atoms::W);
    const std::optional<DefaultVerticalMetrics> dw2 = PDFontReadDW2(cidFont->fontDict);
    require(dw2.has_value(), err::badFontWidths);
    widths.vertical = *dw2;
    widths.w2Table = PDFontReadCIDWidths(cidFont->fontDict, atoms::W2);
  });
  if (error || (widths.wTable && widths.wTable->damaged) || (widths.w2Table && widths.w2Table->damaged))
    PDFontReportError(cidFont, err::badFontWidths);
  return widths;
}

float PDFontCIDWidth(const PDFontCIDWidths& widths, uint16_t cid) {
  const CIDWidthRange* range = widths.wTable ? widths.wTable->find(cid) : nullptr;
  return range ? range->width : widths.defaultWidth;
}

CIDWidthRange PDFontCIDVerticalMetrics(const PDFontCIDWidths& widths, uint16_t cid) {
  if (const CIDWidthRange* range = widths.w2Table ? widths.w2Table->find(cid) : nullptr) return *range;
  return {cid, cid, widths.vertical.dw2Displacement, PDFontCIDWidth(widths, cid) / 2,
          widths.vertical.dw2PositionY};
}

}  // namespace tovk
