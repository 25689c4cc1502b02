#include "filters/codecs/jbig2/optimizer.h"

#include <algorithm>

#include "filters/codecs/jbig2/decoder.h"
#include "filters/codecs/jbig2/encoder.h"

namespace tovk {

namespace {

using Segment = JBIG2Segment;
using UsedSymbols = HashSet<const JBIG2Bitmap*>;

/* Returns the number of symbols that a dictionary defines itself. Empty when the dictionary cannot be
 * rewritten, because it does not export all its input symbols and all its own. */
std::optional<size_t> ownSymbols(const Segment& segment) {
  size_t taken = 0;
  for (const Segment* source : segment.sources) taken += source->symbols.symbols.size();
  JBIG2ByteReader in(segment.data);
  const size_t added = JBIG2SymbolDictHeader(in).added;
  if (taken + added != segment.symbols.symbols.size()) return std::nullopt;
  return added;
}

Vector<JBIG2Symbol> withoutUnused(const Segment& segment, const UsedSymbols& used) {
  JBIG2Bitmap pixel;
  JBIG2BitmapSetOnePixel(pixel);
  const JBIG2Symbol unused = makeSymbol(std::move(pixel));
  Vector<JBIG2Symbol> symbols = segment.symbols.symbols;
  for (JBIG2Symbol& symbol : symbols)
    if (!used.contains(symbol.get())) symbol = unused;
  return symbols;
}

/* Returns the segment numbers of the dictionaries that the images refer to, directly or through others. */
HashSet<uint32_t> neededDictionaries(const JBIG2Segments& segments, const JBIG2UsedSymbols& flags) {
  HashSet<uint32_t> needed;
  for (const auto& dictionary : flags) needed.insert(dictionary.first);
  for (auto segment = segments.list.rbegin(); segment != segments.list.rend(); ++segment)
    if (needed.contains(segment->number))
      needed.insert(segment->references.begin(), segment->references.end());
  return needed;
}

bool hasUniqueNumbers(const JBIG2Segments& segments) {
  HashSet<uint32_t> numbers;
  return std::ranges::all_of(segments.list,
                             [&](const Segment& segment) { return numbers.insert(segment.number).second; });
}

/* Writes the dictionaries that `flags` names, with only the symbols flagged there. Empty when the segments
 * cannot be rewritten. */
std::optional<Vector<uint8_t>> JBIG2OptWriteGlobals(const JBIG2Segments& segments,
                                                    const JBIG2UsedSymbols& flags) {
  /* Collect the used symbols by address: a dictionary that re-exports another's symbols shares their
   * bitmaps. */
  UsedSymbols used;
  for (const Segment& segment : segments.list) {
    const auto marked = flags.find(segment.number);
    if (marked == flags.end()) continue;
    for (size_t i = 0; i < segment.symbols.symbols.size(); ++i)
      if (marked->second[i]) used.insert(segment.symbols.symbols[i].get());
  }

  const HashSet<uint32_t> needed = neededDictionaries(segments, flags);
  Vector<uint8_t> result;
  for (const Segment& segment : segments.list) {
    if (segment.type == Segment::profiles || segment.type == Segment::extension) continue;
    if (segment.type != Segment::symbolDictionary) return std::nullopt;
    if (!needed.contains(segment.number)) continue;
    std::optional<size_t> own = ownSymbols(segment);
    if (!own) return std::nullopt;
    JBIG2WriteSegment(result, segment.number, segment.type, segment.references, segment.page,
                      JBIG2SymbolDictEncode(withoutUnused(segment, used), *own));
  }
  return result;
}

}  // namespace

std::optional<Vector<uint8_t>> JBIG2OptOptimizeGroup(std::span<const uint8_t> globals,
                                                     std::span<const Vector<uint8_t>> images) {
  JBIG2Segments segments = JBIG2DecoderParse(globals);
  if (!hasUniqueNumbers(segments) || !JBIG2OptDecodeGlobals(segments)) return std::nullopt;
  JBIG2UsedSymbols flags;
  for (const Vector<uint8_t>& image : images)
    if (!JBIG2MarkUsedSymbols(segments, image, flags)) return std::nullopt;
  return JBIG2OptWriteGlobals(segments, flags);
}

}  // namespace tovk
