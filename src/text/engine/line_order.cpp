#include "text/engine/line_order.h"

#include <algorithm>

#include "text/engine/bidi.h"
#include "text/engine/gaps.h"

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

/* Whether the two are a letter and its outline, which browsers write as a letter of a font of its own. */
bool areLetterAndOutline(const RunChain& chain, const PDTextRunChar& a, const PDTextRunChar& b) {
  const PDTextRun &run = chain.runOf(a), &other = chain.runOf(b);
  return run.fontInfo != other.fontInfo && isShadow(chain, a, b) && !a.has(kWithoutText) &&
         std::abs(a.advance - b.advance) <= a.advance / 8 &&
         std::abs(run.baseline - other.baseline) <= run.height() / 8;
}

/* Leaves out the outlines of letters, so that the words stay in one font. */
void removeOutlines(const RunChain& chain, const Characters& line, Vector<Cluster>& codes) {
  size_t kept = 0;
  for (const Cluster& code : codes) {
    if (kept == 0 || !areLetterAndOutline(chain, line[codes[kept - 1].first], line[code.first]))
      codes[kept++] = code;
    else if (line[code.first].run < line[codes[kept - 1].first].run)
      codes[kept - 1] = code;
  }
  codes.resize(kept);
}

/* Whether one of the code's neighbors on the sorted line covers it, though it is a space. Some producers draw
 * the last space of a right-to-left line under the line's last letter. */
bool isCoveredSpace(const Characters& line, std::span<const Cluster> codes, size_t at) {
  const PDTextRunChar& space = line[codes[at].first];
  const auto covers = [&](const Cluster& code) {
    const PDTextRunChar& letter = line[code.first];
    const float tolerance = space.advance / 8;
    return !letter.is(kCharSpace) && letter.position <= space.position + tolerance &&
           letter.end() >= space.end() - tolerance;
  };
  return space.is(kCharSpace) &&
         ((at > 0 && covers(codes[at - 1])) || (at + 1 < codes.size() && covers(codes[at + 1])));
}

/* Joins each code without a width to the letter that it was shown on. The vowel signs and tone marks of Thai,
 * for example, stand where the next letter begins. */
void attachWeightless(const RunChain& chain, const Characters& line, Vector<Cluster>& codes) {
  const auto standsOn = [&](const PDTextRunChar& mark, const PDTextRunChar& letter) {
    const float tolerance = chain.runOf(mark).height() / 8;
    return mark.advance == 0 && mark.position > letter.position && mark.position < letter.end() + tolerance;
  };
  size_t kept = 0;
  for (const Cluster& code : codes) {
    if (kept > 0 && standsOn(line[code.first], line[codes[kept - 1].first]))
      codes[kept - 1].end = code.end;
    else
      codes[kept++] = code;
  }
  codes.resize(kept);
}

/* Sorts the line by position along the baseline. A line without right-to-left text in which two texts overlap
 * (such as an entry over its dot leader) keeps its content order. */
void sortByPlace(const RunChain& chain, Characters& line, bool hasRightToLeft) {
  const PDTextRun& frame = chain.runOf(line[0]);
  const auto isParallel = [&](const PDTextRunChar& c) { return chain.runOf(c).hasDirectionOf(frame); };
  if (!std::ranges::all_of(line, isParallel)) return;

  Vector<Cluster> codes = codesOf(line);
  if (!hasRightToLeft) attachWeightless(chain, line, codes);
  /* In right-to-left text, a letter without a width is read after the one that it stands on, so it goes to
   * the left of it. Some fonts draw the alef of a lam-alef so. */
  const auto placeOf = [&](const Cluster& code) {
    const PDTextRunChar& letter = line[code.first];
    const bool standsOnOther = hasRightToLeft && letter.advance == 0 && !letter.is(kCharCombining);
    return letter.position - (standsOnOther ? chain.runOf(letter).height() / 100 : 0);
  };
  std::ranges::stable_sort(codes, {}, placeOf);
  removeOutlines(chain, line, codes);
  if (hasRightToLeft) {
    Vector<Cluster> visible;
    for (size_t n = 0; n < codes.size(); ++n)
      if (!isCoveredSpace(line, codes, n)) visible.push_back(codes[n]);
    codes = std::move(visible);
  } else {
    for (size_t n = 1; n < codes.size(); ++n)
      if (collide(chain, line[codes[n - 1].first], line[codes[n].first])) return;
  }
  line = inOrder(line, codes);
}

/* Returns whether the middle of a combining mark lies above the character `base`. */
bool liesOver(const PDTextRunChar& mark, const PDTextRunChar& base) {
  const float middle = mark.position + mark.advance / 2;
  return middle >= base.position - base.advance / 8 && middle < base.end();
}

/* The order in which the page shows a line's letters and marks. */
struct ShownOrder {
  explicit ShownOrder(Characters shown) {
    std::erase_if(shown, [](const PDTextRunChar& character) { return character.isContinuation(); });
    std::ranges::stable_sort(shown, {}, &PDTextRunChar::offset);
    const auto isSpace = [&](size_t at) { return at >= shown.size() || shown[at].is(kCharSpace); };
    for (size_t at = 0; at < shown.size(); ++at) {
      if (!shown[at].is(kCharCombining)) {
        letters.push_back(shown[at].offset);
      } else {
        marksComeFirst |= isSpace(at - 1); /* the first character has none before it */
        marksComeLast |= isSpace(at + 1);
      }
    }
  }

  Vector<uint32_t> letters;    /* their offsets */
  bool marksComeFirst = false; /* a word begins with a mark, so each is shown before its letter */
  bool marksComeLast = false;  /* a word ends with a mark, so each is shown after its letter */
};

/* Returns whether a mark was shown together with the Hebrew or Arabic letter on its right. It then belongs to
 * that letter, though many fonts put its origin beside it. */
bool wasShownWith(const PDTextRunChar& mark, const PDTextRunChar& right, const ShownOrder& order) {
  if (!right.is(kCharHebrew | kCharArabic)) return false;
  const auto next = std::ranges::upper_bound(order.letters, mark.offset);
  return (!order.marksComeLast && next != order.letters.end() && *next == right.offset) ||
         (!order.marksComeFirst && next != order.letters.begin() && next[-1] == right.offset);
}

/* Moves each combining mark to just after its base character. */
void attachMarks(Characters& line) {
  const Vector<Cluster> codes = codesOf(line);
  const ShownOrder order(line);
  Vector<Cluster> ordered, waiting;
  for (size_t n = 0, base = 0; n < codes.size(); ++n) {
    const auto isMark = [&](size_t code) { return line[codes[code].first].is(kCharCombining); };
    base = std::max(base, n);
    while (base < codes.size() && isMark(base)) ++base;
    if (base > n && base < codes.size() && !line[codes[base].first].is(kCharSpace) &&
        (ordered.empty() || liesOver(line[codes[n].first], line[codes[base].first]) ||
         wasShownWith(line[codes[n].first], line[codes[base].first], order))) {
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

/* Returns how many brackets of the line have no partner, or a space on their inner side. With `mirrored`,
 * those of right-to-left text count as their mirror images. */
size_t countUnmatchedBrackets(const Characters& line, bool mirrored) {
  constexpr std::u32string_view openers = U"([{\u00AB", closers = U")]}\u00BB";
  const auto isSpace = [&](size_t at) { return at < line.size() && line[at].is(kCharSpace); };
  size_t open = 0, unmatched = 0;
  for (size_t at = 0; at < line.size(); ++at) {
    const PDTextRunChar& character = line[at];
    const bool isTurned = mirrored && character.has(kRightToLeft);
    if ((isTurned ? closers : openers).find(character.code) != openers.npos) {
      ++open;
      unmatched += isSpace(at + 1);
    } else if ((isTurned ? openers : closers).find(character.code) != openers.npos) {
      unmatched += isSpace(at - 1); /* the first character has none before it */
      if (open > 0)
        --open;
      else
        ++unmatched;
    }
  }
  return open + unmatched;
}

/* Mirrors the brackets and the like of right-to-left text: on the page, an opening one looks like a closing
 * one. But some fonts name each bracket by its meaning in the text instead of its looks. The line has such a
 * font when more of its brackets match as they are. */
void mirrorBrackets(Characters& line) {
  if (countUnmatchedBrackets(line, false) < countUnmatchedBrackets(line, true)) return;
  for (PDTextRunChar& character : line) {
    char16_t mirrored;
    if (character.has(kRightToLeft) && !character.has(kExpanded) && character.code <= 0xFFFF &&
        BXUnicodeMirrorChar(static_cast<char16_t>(character.code), &mirrored))
      character.code = mirrored;
  }
}

/* Sets anew the flags that depend on the character that follows. */
void markChanges(const RunChain& chain, Characters& line) {
  for (size_t at = 0; at < line.size(); ++at) {
    PDTextRunChar& character = line[at];
    character.flags &= character.has(kDelimiter) ? ~kTurns : ~(kSpaceBreak | kTurns);
    if (at + 1 == line.size()) break;
    const PDTextRunChar& next = line[at + 1];
    if (character.run != next.run) character.flags |= flagsBetween(chain, character.run, next.run);
    if (character.has(kRightToLeft) != next.has(kRightToLeft)) character.flags |= kWordEnds;
  }
}

/* Guesses the direction of a line's paragraph: right to left if the first and the last letter and at least
 * half of the words are, else that of most of its letters. `items` are those of the line's `clusters`. */
bool isMostlyLeftToRight(const Characters& line, const Vector<Cluster>& clusters,
                         std::span<const BidiItem> items) {
  const auto isRightToLeft = [](const BidiItem& item) {
    return item.kind == BidiKind::rightToLeft || item.kind == BidiKind::arabicLetter;
  };
  const auto isLetter = [&](const BidiItem& item) {
    return item.kind == BidiKind::leftToRight || isRightToLeft(item);
  };
  const auto first = std::ranges::find_if(items, isLetter);
  const auto last = std::find_if(items.rbegin(), items.rend(), isLetter);
  if (first != items.end() && isRightToLeft(*first) && isRightToLeft(*last)) {
    int surplus = 0; /* of right-to-left words */
    bool inWord = false;
    for (const BidiItem& item : items) {
      if (isLetter(item) && !inWord) surplus += isRightToLeft(item) ? 1 : -1;
      inWord = isLetter(item) || (inWord && !line[clusters[item.index].first].is(kCharSpace));
    }
    if (surplus >= 0) return false;
  }
  return std::ranges::count(items, BidiKind::leftToRight, &BidiItem::kind) >=
         std::ranges::count_if(items, isRightToLeft);
}

void toLogicalOrder(Characters& line, std::optional<bool> paragraphIsLeftToRight) {
  const Vector<Cluster> clusters = clustersOf(line);
  Vector<BidiItem> items;
  for (size_t n = 0; n < clusters.size(); ++n)
    items.push_back({bidiKindOf(line[clusters[n].first].code, line[clusters[n].first].classes), 0, n});
  resolveBidiOrder(items, paragraphIsLeftToRight.value_or(isMostlyLeftToRight(line, clusters, items)));

  Vector<Cluster> ordered;
  for (const BidiItem& item : items) {
    const Cluster& cluster = ordered.emplace_back(clusters[item.index]);
    if (item.level % 2 == 0) continue;
    for (size_t at = cluster.first; at < cluster.end; ++at) line[at].flags |= kRightToLeft;
  }
  line = inOrder(line, ordered);
  mirrorBrackets(line);
  for (size_t at = 0; at + 1 < line.size(); ++at) line[at].flags |= kGapTested;
}

}  // namespace

size_t reorderLine(RunChain& chain, size_t start, size_t end, const LineOrderOptions& options) {
  const auto first = chain.chars.begin() + start, last = chain.chars.begin() + end;
  Characters line(first, last);
  constexpr uint32_t anyLineEnd = kLineEnds | kHardLineEnd;
  const uint32_t lineEnd =
      line.back().flags & (line.back().has(kDelimiter) ? anyLineEnd : kSpaceBreak | anyLineEnd);
  line.back().flags &= ~lineEnd;

  sortByPlace(chain, line, options.hasRightToLeft);
  if (options.hasRightToLeft) {
    attachMarks(line);
    if (options.gapsEndWords) spellOutGaps(chain, line);
    toLogicalOrder(line, options.paragraphIsLeftToRight);
  }
  markChanges(chain, line);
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
