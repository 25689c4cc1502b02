#include "text/walk/run_making.h"

#include <algorithm>

#include "support/geometry/fixed.h"
#include "support/limits.h"

namespace tovk {
namespace {

using graphics::Point;

constexpr float narrowLetter = 0.55f, wideLetter = 0.58f; /* typical letter widths, in em */

/* Appends `code`, or the characters that it expands to (as a ligature does), to the finder's chain. Each
 * is a copy of `entry`, but only the first keeps the byte count. */
void appendExpanded(PDWordFinderRec& finder, char32_t code, PDTextRunChar entry) {
  Vector<char32_t> codes;
  finder.characters.appendExpansion(codes, code);
  for (const char32_t part : codes) {
    entry.code = part;
    entry.classes = finder.characters.classOf(part);
    finder.chain.chars.push_back(entry);
    entry.byteCount = 0;
  }
}

/* Appends a further character of the code that the chain's last character came from. */
void PDTextRunInsertChar(RunChain& chain, const PDWordFontInfo::Character& character) {
  PDTextRunChar continuation = chain.chars.back();
  continuation.code = character.code;
  continuation.classes = character.classes;
  continuation.byteCount = 0;
  chain.chars.push_back(continuation);
}

uint32_t nextRunOf(const RunChain& chain) { return static_cast<uint32_t>(chain.runs.size()); }

}  // namespace

PDTextRun measureRun(const ShownString& string) {
  constexpr double farthest = 1e9;
  const graphics::Matrix &glyph = string.glyphToUser, &toPage = string.userToPage;
  const Point right = toPage.mapVector({glyph.a, glyph.b}), up = toPage.mapVector({glyph.c, glyph.d});
  const Point origin = toPage.map(string.glyphs.front().origin);
  PDTextRun run = {.fontInfo = &string.font,
                   .count = static_cast<uint32_t>(string.glyphs.size()),
                   .verticalWriting = string.verticalWriting,
                   .mirrored = string.invisible && cross(right, up) < 0};
  run.hasBox = dot(right, right) + dot(up, up) + dot(origin, origin) < farthest * farthest;
  if (!run.hasBox) return run;

  float width = 0; /* negative in vertical writing */
  for (const PlacedCode& code : string.glyphs) width += code.shown.width;
  const bool backwards = string.verticalWriting ? width <= 0 : width < 0;
  const Point forward = string.verticalWriting ? up : right;
  run.setDirection(backwards ? forward * -1 : forward);
  const float scale = std::abs(run.along(forward));

  const float side = run.across(string.verticalWriting ? right : up);
  run.baseline = run.across(origin);
  run.bottom = run.baseline + std::min(side * string.font.ascent, side * string.font.descent);
  run.top = run.baseline + std::max(side * string.font.ascent, side * string.font.descent);
  run.start = run.along(origin);
  run.end =
      run.along(toPage.map(string.glyphs.back().origin)) + std::abs(string.glyphs.back().shown.width) * scale;

  /* Character spacing beyond half an em is taken as a jump to the next column. So `spacing`, which goes
   * into the estimated width of a space, is limited to half an em. */
  run.charSpacing = (backwards ? -string.charSpacing : string.charSpacing) * scale;
  const float em = string.font.em * scale, spacing = std::clamp(run.charSpacing, 0.0f, em / 2);
  const float meanWidth = std::abs(width) * scale / static_cast<float>(run.count);
  run.averageAdvance = meanWidth + spacing;
  /* Kerning produces runs of a single M or i, whose width is a poor estimate of a space, so for runs of
   * one or two glyphs the estimate is clamped to ordinary letter widths. In longer runs, capitals and wide
   * letters must not hide the narrow spaces of a tight line. Those are hardly wider than the 0.139 em that
   * TeX leaves behind a slanted capital, as in "maxTime". Ideographs and Hangul are wider still. */
  constexpr float nearlyFullWidth = 0.9f, wideInTightLine = 0.56f;
  const bool isShort = run.count <= 2;
  const float least = isShort ? narrowLetter * em : 0;
  const float most = isShort                            ? wideLetter * em
                     : meanWidth < nearlyFullWidth * em ? wideInTightLine * em
                                                        : meanWidth;
  run.spaceWidth = std::clamp(meanWidth, least, most) + spacing;
  return run;
}

void PDWordAssemblyAppendRun(RunChain& chain, const PDTextRun& run, const ShownString& string) {
  const graphics::Matrix &glyph = string.glyphToUser, &toPage = string.userToPage;
  const Point forward = string.verticalWriting ? Point{glyph.c, glyph.d} : Point{glyph.a, glyph.b};
  const float scale = std::abs(run.along(toPage.mapVector(forward)));
  /* A point p of user space lies at dot(weights, p) + shift along the run. */
  const Point weights = {dot(run.direction(), {toPage.a, toPage.b}),
                         dot(run.direction(), {toPage.c, toPage.d})};
  const double shift = dot(run.direction(), {toPage.e, toPage.f});

  const uint32_t runIndex = nextRunOf(chain);
  uint32_t offset = string.firstOffset;
  chain.runs.push_back(run);
  for (const PlacedCode& code : string.glyphs) {
    const PDWordFontInfo::Meaning& meaning = string.font.meaningOf(code.shown);
    chain.chars.push_back({meaning.first.code, meaning.first.classes, meaning.flags, offset, runIndex,
                           static_cast<float>(dot(weights, code.origin) + shift),
                           std::abs(code.shown.width) * scale, static_cast<uint16_t>(code.shown.code),
                           code.shown.length});
    offset += code.shown.length;
    if (meaning.count == 1) continue;
    if (chain.chars.size() > limits::pageCharacters) return;
    for (const PDWordFontInfo::Character& other : string.font.othersOf(meaning))
      PDTextRunInsertChar(chain, other);
  }
}

BXFixed sizeOnPage(const ShownString& string) {
  return BXFloatToFixed(length(string.userToPage.mapVector({string.glyphToUser.c, string.glyphToUser.d})));
}

void applyAccessControl(PDTextRun& run, const PDWordAccessControl& control) {
  run.mcid = control.mcid;
  run.reversedChars = control.flags & PDWordAccessControl::reversedChars;
  run.isReplacement = control.flags & PDWordAccessControl::replacement;
  run.isArtifact = control.flags & PDWordAccessControl::artifact;
  run.startsBlock =
      control.flags & PDWordAccessControl::startsBlock || control.hint == PDWordAccessControl::breakBefore;
}

bool PDTextRunFromUnicode(PDWordFinderRec& finder, std::u16string_view text, uint32_t offset) {
  RunChain& chain = finder.chain;
  const size_t first = chain.chars.size();
  while (!text.empty()) {
    const size_t before = text.size();
    const char32_t code = takeCodePoint(text);
    const auto byteCount = static_cast<uint16_t>(2 * (before - text.size()));
    appendExpanded(finder, code, {.offset = offset, .run = nextRunOf(chain), .byteCount = byteCount});
    offset += byteCount;
  }
  if (chain.chars.size() == first) return false;
  chain.runs.emplace_back();
  return true;
}

bool PDWordReplaceWithActualText(PDWordFinderRec& finder, const PDTextRun& run, std::u16string_view text,
                                 uint32_t firstOffset, uint32_t offsetCount) {
  RunChain& chain = finder.chain;
  const size_t first = chain.chars.size();
  const PDTextRunChar entry = {.flags = kExpanded,
                               .offset = firstOffset,
                               .run = nextRunOf(chain),
                               .position = run.start,
                               .advance = run.end - run.start};
  while (!text.empty()) appendExpanded(finder, takeCodePoint(text), entry);
  if (chain.chars.size() == first) return false;
  chain.chars[first].byteCount = shortOffset(std::max(offsetCount, 1u));
  chain.runs.push_back(run);
  chain.runs.back().isReplacement = true;
  chain.runs.back().reversedChars = false;
  return true;
}

}  // namespace tovk
