#include "text/engine/line_order.h"

#include <algorithm>

#include "text/engine/bidi.h"

namespace tovk {
namespace {

using Characters = Vector<PDTextRunChar>;

/* An index range of characters that stay together when the line is reordered. */
struct Cluster {
  size_t first, end;
};

/* Returns one cluster for each PDF character code. */
Vector<Cluster> codesOf(std::span<const PDTextRunChar> characters) {
  Vector<Cluster> codes;
  for (size_t at = 0; at < characters.size(); ++at) {
    if (at == 0 || !characters[at].isContinuation()) codes.push_back({at, at});
    ++codes.back().end;
  }
  return codes;
}

Characters inOrder(std::span<const PDTextRunChar> characters, std::span<const Cluster> clusters) {
  Characters ordered;
  ordered.reserve(characters.size());
  for (const Cluster& cluster : clusters)
    ordered.insert(ordered.end(), characters.begin() + cluster.first, characters.begin() + cluster.end);
  return ordered;
}

/* Whether the two are characters of different runs that overlap by over a third of the narrower. Of a
 * character and its shadow, one will be dropped. */
bool collide(const RunChain& chain, const PDTextRunChar& a, const PDTextRunChar& b) {
  const float overlap = std::min(a.end(), b.end()) - b.position, narrower = std::min(a.advance, b.advance);
  return a.run != b.run && narrower > 0 && overlap > narrower / 3 && !isShadow(chain, a, b) &&
         !(a.is(kCharSpace) && b.is(kCharSpace));
}

/* Sorts the line by position along the baseline. With `keepOverlaid`, a line in which two texts overlap
 * (such as an entry over its dot leader) keeps its content order. */
void sortByPlace(const RunChain& chain, Characters& line, bool keepOverlaid) {
  const PDTextRun& frame = chain.runOf(line[0]);
  const auto isParallel = [&](const PDTextRunChar& c) { return chain.runOf(c).hasDirectionOf(frame); };
  if (!std::ranges::all_of(line, isParallel)) return;

  Vector<Cluster> codes = codesOf(line);
  std::stable_sort(codes.begin(), codes.end(), [&](const Cluster& a, const Cluster& b) {
    return line[a.first].position < line[b.first].position;
  });
  for (size_t n = 1; keepOverlaid && n < codes.size(); ++n)
    if (collide(chain, line[codes[n - 1].first], line[codes[n].first])) return;
  line = inOrder(line, codes);
}

/* Returns whether the middle of a combining mark lies above the character `base`. */
bool liesOver(const PDTextRunChar& mark, const PDTextRunChar& base) {
  const float middle = mark.position + mark.advance / 2;
  return middle >= base.position - base.advance / 8 && middle < base.end();
}

/* Moves each combining mark to just after its base character. */
void attachMarks(Characters& line) {
  const Vector<Cluster> codes = codesOf(line);
  Vector<Cluster> ordered, waiting;
  for (size_t n = 0, base = 0; n < codes.size(); ++n) {
    const auto isMark = [&](size_t code) { return line[codes[code].first].is(kCharCombining); };
    base = std::max(base, n);
    while (base < codes.size() && isMark(base)) ++base;
    if (base > n && base < codes.size() && !line[codes[base].first].is(kCharSpace) &&
        (ordered.empty() || liesOver(line[codes[n].first], line[codes[base].first]))) {
      waiting.push_back(codes[n]);
      continue;
    }
    ordered.push_back(codes[n]);
    if (base != n) continue;
    ordered.insert(ordered.end(), waiting.begin(), waiting.end());
    waiting.clear();
  }
  line = inOrder(line, ordered);
}

/* Inserts a space for each gap. Must run before the bidirectional reordering, while the line is still in
 * visual order. */
void spellOutGaps(const RunChain& chain, Characters& line) {
  Characters spaced;
  const PDTextRunChar* previous = nullptr;
  for (const PDTextRunChar& character : line) {
    if (!character.isContinuation() && !character.is(kCharCombining)) {
      if (previous && hasGap(chain, *previous, character)) {
        PDTextRunChar& space = spaced.emplace_back(*previous);
        space.code = ' ';
        space.classes = BXUnicodeCharClass(' ');
        space.flags = kDelimiter | kSpaceBreak;
      }
      previous = &character;
    }
    spaced.push_back(character);
  }
  line = std::move(spaced);
}

/* Returns one cluster for each character code, including the combining marks that follow it. */
Vector<Cluster> clustersOf(const Characters& line) {
  Vector<Cluster> clusters;
  for (const Cluster& code : codesOf(line)) {
    if (line[code.first].is(kCharCombining) && !clusters.empty() &&
        !line[clusters.back().first].has(kWithoutText | kDelimiter))
      clusters.back().end = code.end;
    else
      clusters.push_back(code);
  }
  return clusters;
}

/* Marks the characters as right-to-left, and mirrors brackets and the like. */
void turnAround(std::span<PDTextRunChar> cluster) {
  for (PDTextRunChar& character : cluster) {
    character.flags |= kRightToLeft;
    char16_t mirrored;
    if (character.code <= 0xFFFF && BXUnicodeMirrorChar(static_cast<char16_t>(character.code), &mirrored))
      character.code = mirrored;
  }
}

bool isMostlyLeftToRight(std::span<const BidiItem> items) {
  const auto count = [&](BidiKind kind) { return std::ranges::count(items, kind, &BidiItem::kind); };
  return count(BidiKind::leftToRight) >= count(BidiKind::rightToLeft) + count(BidiKind::arabicLetter);
}

void toLogicalOrder(Characters& line, std::optional<bool> paragraphIsLeftToRight) {
  const Vector<Cluster> clusters = clustersOf(line);
  Vector<BidiItem> items;
  for (size_t n = 0; n < clusters.size(); ++n)
    items.push_back({bidiKindOf(line[clusters[n].first].code, line[clusters[n].first].classes), 0, n});
  resolveBidiOrder(items, paragraphIsLeftToRight.value_or(isMostlyLeftToRight(items)));

  Vector<Cluster> ordered;
  for (const BidiItem& item : items) {
    const Cluster& cluster = ordered.emplace_back(clusters[item.index]);
    if (item.level % 2) turnAround(std::span(line).subspan(cluster.first, cluster.end - cluster.first));
  }
  line = inOrder(line, ordered);
  for (size_t at = 0; at + 1 < line.size(); ++at) {
    line[at].flags |= kGapTested;
    if (line[at].has(kRightToLeft) != line[at + 1].has(kRightToLeft)) line[at].flags |= kWordEnds;
  }
}

}  // namespace

size_t reorderLine(RunChain& chain, size_t start, size_t end, const LineOrderOptions& options) {
  const auto first = chain.chars.begin() + start, last = chain.chars.begin() + end;
  Characters line(first, last);
  const uint32_t lineEnd =
      line.back().flags & (line.back().has(kDelimiter) ? kLineEnds : kSpaceBreak | kLineEnds);
  line.back().flags &= ~lineEnd;

  sortByPlace(chain, line, !options.hasRightToLeft);
  if (options.hasRightToLeft) {
    attachMarks(line);
    if (options.gapsEndWords) spellOutGaps(chain, line);
    toLogicalOrder(line, options.paragraphIsLeftToRight);
  }
  line.back().flags |= lineEnd;
  if (lineEnd & kLineEnds) line.back().flags |= kBreak;
  chain.chars.insert(chain.chars.erase(first, last), line.begin(), line.end());
  return start + line.size();
}

void reverseCodes(std::span<PDTextRunChar> characters) {
  Vector<Cluster> codes = codesOf(characters);
  std::ranges::reverse(codes);
  std::ranges::copy(inOrder(characters, codes), characters.begin());
  for (PDTextRunChar& character : characters) character.flags |= kGapTested;
}

}  // namespace tovk
