/* What the engines make words from: the characters of a page in one vector, and for each shown string a run
 * with what its characters share.
 *
 * Places are kept in the frame of the run: "along" its writing direction and "across" it, to the left. For
 * ordinary text these are x and y. So one rule serves text at every angle. */
#pragma once

#include <cmath>

#include "platform/graphics/geometry.h"
#include "support/memory.h"
#include "support/text/characters.h"

namespace tovk {

class PDWordFontInfo;

enum RunCharFlag : uint32_t {
  kWordEnds = 0x1,     /* after this character */
  kGapFollows = 0x2,   /* letter spacing in tagged text, which ends no word */
  kJoins = 0x4,        /* a hyphen that joins the halves of a word */
  kDropped = 0x8,      /* it is part of no word */
  kTurns = 0x10,       /* the next character has another orientation */
  kRightToLeft = 0x20, /* it is read against the direction of its run */
  kWithoutText = 0x40, /* its font does not tell which character it is */
  kLineEnds = 0x80,
  kApart = 0x100, /* the next word does not merely go on in another font */
  kHardLineEnd = 0x200,
  kDelimiter = 0x400, /* a space between words */
  kWhiteSpace = 0x800,
  kBreakBefore = 0x1000,
  kGapTested = 0x2000, /* the next character was moved here: its place says nothing about a gap */
  kExpanded = 0x4000,  /* one of several characters of a code */
  kAfterForcedBreak = 0x8000,
  kCutInString = 0x10000, /* by the legacy engine */

  kBreak = kWordEnds | kApart,
  kSpaceBreak = kBreak | kWhiteSpace
};

/* One code point. A code that stands for several has an entry for each, all in one place; the later ones are
 * its "continuations". */
struct PDTextRunChar {
  bool is(uint32_t someClasses) const { return classes & someClasses; }
  bool has(uint32_t someFlags) const { return flags & someFlags; }
  bool isContinuation() const { return byteCount == 0; }
  bool isBlank() const { return is(kCharSpace) || has(kDropped); }
  float end() const { return position + advance; }

  char32_t code;
  uint32_t classes; /* CharClass */
  uint32_t flags;   /* RunCharFlag */
  uint32_t offset;
  uint32_t run;
  float position, advance; /* along */
  uint16_t sourceCode;     /* the low 16 bits of the shown code */
  uint16_t byteCount;      /* the character offsets that it covers */
};

enum class Orientation : uint8_t { rightward, leftward, upward, downward, rotated };

struct PDTextRun {
  /* Sets the direction, from a vector of any length, and the orientation. */
  void setDirection(graphics::Point vector);
  graphics::Point direction() const { return {dx, dy}; }
  graphics::Point pointAt(double along, double across) const {
    return {dx * along - dy * across, dy * along + dx * across};
  }
  float along(graphics::Point point) const { return static_cast<float>(dot(direction(), point)); }
  float across(graphics::Point point) const { return static_cast<float>(cross(direction(), point)); }
  bool hasDirectionOf(const PDTextRun& other) const { return dx == other.dx && dy == other.dy; }
  float height() const { return top - bottom; }
  bool isRotated() const { return orientation == Orientation::rotated; }
  bool isVertical() const {
    return orientation == Orientation::upward || orientation == Orientation::downward;
  }
  bool isReversed() const {
    return orientation == Orientation::leftward || orientation == Orientation::downward;
  }

  PDWordFontInfo* fontInfo = nullptr; /* null for text that no font shows */
  float dx = 1, dy = 0;
  float baseline = 0, bottom = 0, top = 0; /* across */
  float start = 0, end = 0;                /* along */
  float averageAdvance = 0;
  float spaceWidth = 0;  /* four times the least gap between words */
  float charSpacing = 0; /* on the page */
  uint32_t count = 0;    /* of its codes */
  uint32_t styleIndex = 0;
  uint32_t ocTag = 0;
  int32_t mcid = -1;
  Orientation orientation = Orientation::rightward;
  bool hasBox = false;
  bool verticalWriting = false;
  bool isReplacement = false; /* an ActualText */
  bool isArtifact = false;    /* on a tagged page: text that no structure element owns */
  bool startsBlock = false;
  bool reversedChars = false; /* its codes stand in the reverse of reading order */
};

struct RunChain {
  const PDTextRun& runOf(const PDTextRunChar& character) const { return runs[character.run]; }
  /* With `wiping` the characters are overwritten. */
  void clear(bool wiping);

  Vector<PDTextRun> runs;
  Vector<PDTextRunChar> chars;
};

/* ---- Measuring runs against each other ---- */

bool onDifferentLines(const PDTextRun& a, const PDTextRun& b);
/* Where a character of `run` starts, along `frame`. */
inline float positionIn(const PDTextRun& frame, const PDTextRun& run, float position) {
  return frame.hasDirectionOf(run) ? position : frame.along(run.pointAt(position, run.baseline));
}
/* Whether a reader sees a gap between two characters, or a step back. */
bool hasGap(const RunChain& chain, const PDTextRunChar& character, const PDTextRunChar& next);
/* Whether negative character spacing has pulled `next` back over the space before it. */
inline bool PDTextRunOverlapsNext(const PDTextRunChar& previous, const PDTextRunChar& space,
                                  const PDTextRunChar& next) {
  return next.position < previous.end() + space.advance / 8;
}

bool isIdeographOrKana(char32_t code);

/* Takes the runs of one page or text, and adds their words to a list. */
class WordEngine : public BXAlloc {
 public:
  virtual ~WordEngine() = default;
  /* The last run of the chain is new; its characters, at least one, stand from `first` on. */
  virtual void addRun(size_t first) = 0;
  /* No more runs follow for now: all that is left becomes words. */
  virtual void finish() = 0;
};

}  // namespace tovk
