#include "fonts/cmaps/builder.h"

#include <algorithm>
#include <queue>

#include "fonts/error_codes.h"
#include "support/limits.h"

namespace tovk {
namespace {

/* A range of multi-byte codes may have gaps, and is then split into contiguous ranges. One line of a CMap
 * could produce millions of such ranges, so their number is limited. */
constexpr size_t mostSplits = 1 << 14;

/* A code of `length` bytes is held in the upper bytes of a 32-bit word. below() is the mask of the unused
 * lower bits, and step() the difference between two consecutive codes. */
constexpr uint32_t below(uint8_t length) {
  return static_cast<uint32_t>((uint64_t{1} << (32 - 8 * length)) - 1);
}
constexpr uint64_t step(uint8_t length) { return uint64_t{below(length)} + 1; }

uint8_t byteAt(uint32_t code, int index) { return static_cast<uint8_t>(code >> (24 - 8 * index)); }

/* Appends to `parts` the piece of `range` from `low` to `high`, narrowed to whole codes. Appends nothing
 * if no whole code is left. */
void addPart(Vector<CMapRange>& parts, CMapRange range, uint64_t low, uint64_t high) {
  const uint64_t width = step(range.length);
  low = (low + width - 1) / width * width;
  high = (high + 1) / width * width;
  if (low >= high) return;
  const auto skipped = static_cast<uint32_t>((low - range.low) / width);
  if (range.kind == CMapKind::longText)
    range.size = static_cast<uint8_t>(range.size + skipped);
  else if (range.kind != CMapKind::undefined)
    range.value += skipped;
  range.low = static_cast<uint32_t>(low);
  range.high = static_cast<uint32_t>(high - 1);
  parts.push_back(range);
}

/* Returns the ranges sorted and without overlaps; where ranges overlap, the one defined last wins. Sweeps
 * upward over the codes, keeping in `entered` the ranges that have begun. */
Vector<CMapRange> withoutOverlaps(const Vector<CMapRange>& ranges) {
  auto ordered = [](const CMapRange& a, const CMapRange& b) { return a.high < b.low; };
  if (std::adjacent_find(ranges.begin(), ranges.end(), [&](auto& a, auto& b) { return !ordered(a, b); }) ==
      ranges.end())
    return ranges;

  Vector<uint32_t> byLow(ranges.size());
  for (uint32_t i = 0; i < byLow.size(); ++i) byLow[i] = i;
  std::stable_sort(byLow.begin(), byLow.end(),
                   [&](uint32_t a, uint32_t b) { return ranges[a].low < ranges[b].low; });

  Vector<CMapRange> result;
  /* Indexes in `ranges`; the range defined last is on top. */
  std::priority_queue<uint32_t, Vector<uint32_t>> entered;
  size_t next = 0;
  for (uint64_t at = 0; next < byLow.size() || !entered.empty();) {
    while (!entered.empty() && ranges[entered.top()].high < at) entered.pop();
    if (entered.empty()) {
      if (next == byLow.size()) break;
      at = std::max<uint64_t>(at, ranges[byLow[next]].low);
    }
    while (next < byLow.size() && ranges[byLow[next]].low <= at) entered.push(byLow[next++]);
    const uint32_t top = entered.top();
    if (ranges[top].high < at) continue;
    /* The range `top` applies until it ends, or until a range that was defined later begins. */
    uint64_t end = uint64_t{ranges[top].high} + 1;
    while (next < byLow.size() && ranges[byLow[next]].low < end) {
      if (byLow[next] > top) {
        end = ranges[byLow[next]].low;
        break;
      }
      entered.push(byLow[next++]);
    }
    addPart(result, ranges[top], at, end - 1);
    at = end;
  }
  return result;
}

void append(Vector<CMapRange>& ranges, const CMapRange& range) {
  require(ranges.size() < limits::cmapRanges, err::badCMap);
  ranges.push_back(range);
}

}  // namespace

void CMapBuilderAddRange(CMapBuilder& builder, uint32_t low, uint32_t high, uint8_t length, uint32_t value,
                         uint8_t size, CMapKind kind) {
  require(length >= 1 && length <= 4 && size <= 4, err::badCMap);
  low <<= 32 - 8 * length;
  high <<= 32 - 8 * length;
  for (int i = 0; i < length; ++i) require(byteAt(low, i) <= byteAt(high, i), err::badCMap);

  /* `run` is the index of the byte at which the contiguous part of a code starts: all later bytes span 00
   * to FF. The loop over `upper` appends one range for each combination of the bytes before `run`. */
  int run = length - 1;
  while (run > 0 && byteAt(low, run) == 0 && byteAt(high, run) == 0xFF) --run;
  const uint32_t runMask = run == 0 ? 0xFFFFFFFF : below(static_cast<uint8_t>(run));
  const uint32_t runLow = low & runMask, runHigh = (high & runMask) | below(length);
  const uint32_t perRun = static_cast<uint32_t>((uint64_t{runHigh} - runLow + 1) / step(length));
  auto& ranges = kind == CMapKind::undefined ? builder.made.undefined : builder.made.mappings;
  for (uint32_t upper = low & ~runMask;;) {
    append(ranges, {upper | runLow, upper | runHigh, value, length, size, builder.font, kind});
    if (kind != CMapKind::undefined) value += perRun;
    int byte = run - 1;
    for (; byte >= 0; --byte) { /* Advance `upper` to the next combination, like an odometer. */
      const uint32_t one = uint32_t{1} << (24 - 8 * byte);
      if (byteAt(upper, byte) < byteAt(high, byte)) {
        upper += one;
        break;
      }
      upper = (upper & ~(one * 0xFF)) | (low & (one * 0xFF));
    }
    if (byte < 0) return;
    require(++builder.splits <= mostSplits, err::badCMap);
  }
}

void CMapBuilderAddStringRange(CMapBuilder& builder, uint32_t low, uint32_t high, uint8_t length,
                               std::string_view text) {
  require(length >= 1 && length <= 4 && !text.empty() && text.size() <= 0xFF, err::badCMap);
  require(low <= high && low >> 8 == high >> 8, err::badCMap);
  const int shift = 32 - 8 * length;
  append(builder.made.mappings,
         {low << shift, high << shift | below(length), static_cast<uint32_t>(builder.made.longTexts.size()),
          length, 0, builder.font, CMapKind::longText});
  builder.made.longTexts.emplace_back(text);
}

void CMapBuilderAddCodeSpace(CMapBuilder& builder, uint32_t low, uint32_t high, uint8_t length) {
  require(length >= 1 && length <= 4 && builder.made.codeSpace.size() < limits::codeSpaceRanges,
          err::badCMap);
  const int shift = 32 - 8 * length;
  append(builder.made.codeSpace,
         {low << shift, high << shift | below(length), 0, length, 0, 0, CMapKind::undefined});
}

void CMapImportIntoBuilder(const PDCMap& cmap, CMapBuilder& builder) {
  const auto texts = static_cast<uint32_t>(builder.made.longTexts.size());
  builder.made.longTexts.insert(builder.made.longTexts.end(), cmap.longTexts.begin(), cmap.longTexts.end());
  for (CMapRange range : cmap.mappings) {
    range.font = builder.font;
    if (range.kind == CMapKind::longText) range.value += texts;
    append(builder.made.mappings, range);
  }
  for (CMapRange range : cmap.undefined) {
    range.font = builder.font;
    append(builder.made.undefined, range);
  }
  require(builder.made.codeSpace.size() + cmap.codeSpace.size() <= limits::codeSpaceRanges, err::badCMap);
  builder.made.codeSpace.insert(builder.made.codeSpace.end(), cmap.codeSpace.begin(), cmap.codeSpace.end());
}

std::shared_ptr<PDCMap> CMapBuilderFinish(CMapBuilder& builder) {
  builder.made.mappings = withoutOverlaps(builder.made.mappings);
  builder.made.undefined = withoutOverlaps(builder.made.undefined);
  if (!builder.made.codeSpace.empty()) {
    auto [low, high] = std::minmax_element(builder.made.codeSpace.begin(), builder.made.codeSpace.end(),
                                           [](auto& a, auto& b) { return a.length < b.length; });
    builder.made.shortest = low->length;
    builder.made.longest = high->length;
  }
  return std::allocate_shared<PDCMap>(Allocator<PDCMap>(), std::move(builder.made));
}

}  // namespace tovk
