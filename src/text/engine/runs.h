/* The input of the word engines, which split text into words: all characters of a page in one vector, and
 * for each shown string a run that holds the properties common to its characters.
 *
 * Positions are in page space, rotated to fit each run: one axis points "along" the run's writing
 * direction, and the other "across" it, positive to the left. For ordinary text these are x and y. Thus
 * the same rules work for text at any angle. */
#pragma once

#include <cmath>

#include "platform/graphics/geometry.h"
#include "support/memory.h"
#include "support/text/characters.h"

namespace tovk {

class PDWordFontInfo;

enum RunCharFlag : uint32_t {
  kWordEnds = 0x1,     /* a word ends after this character */
  kGapFollows = 0x2,   /* a gap follows but ends no word (letter spacing in tagged text) */
  kJoins = 0x4,        /* a hyphen that joins the halves of a word */
  kDropped = 0x8,      /* the character belongs to no word */
  kTurns = 0x10,       /* the next character has another orientation */
  kRightToLeft = 0x20, /* the character is read against the direction of its run */
  kWithoutText = 0x40, /* the font gives no Unicode value for the code */
  kLineEnds = 0x80,
  kApart = 0x100,       /* with kWordEnds: a real word break, not just a change of font */
  kHardLineEnd = 0x200, /* the line does not merely wrap: a paragraph or an explicit line ends */
  kDelimiter = 0x400,   /* a space between words */
  kWhiteSpace = 0x800,
  kBreakBefore = 0x1000,
  /* The gap after this character needs no test, since the next character was put there by reordering. */
  kGapTested = 0x2000,
  kExpanded = 0x4000, /* one of several characters from one code, or from an ActualText */
  kAfterForcedBreak = 0x8000,
  kCutInString = 0x10000, /* the engine of legacy_engine.h ended a word inside a string */

  kBreak = kWordEnds | kApart,
  kSpaceBreak = kBreak | kWhiteSpace
};

/* One Unicode code point. A PDF character code that maps to several code points has an entry for each, all
 * at the same position. The entries after the first are called "continuations". */
struct PDTextRunChar {
  bool is(uint32_t someClasses) const { return classes & someClasses; }
  bool has(uint32_t someFlags) const { return flags & someFlags; }
  bool isContinuation() const { return byteCount == 0; }
  bool isBlank() const { return is(kCharSpace) || has(kDropped); }
  float end() const { return position + advance; }
  /* Some programs number the glyphs of a font anew, so that code 32 is a letter. They have word spacing after
   * it for the gap between two words. */
  bool takesWordSpacing() const { return sourceCode == ' '; }

  char32_t code;
  uint32_t classes;        /* CharClass bits */
  uint32_t flags;          /* RunCharFlag bits */
  uint32_t offset;         /* the bytes that the page has shown before this character's code */
  uint32_t run;            /* index in RunChain::runs */
  float position, advance; /* along the run's direction */
  uint16_t sourceCode;     /* the low 16 bits of the shown code */
  uint16_t byteCount;      /* the shown code's length in bytes; 0 for a continuation */
};

enum class Orientation : uint8_t { rightward, leftward, upward, downward, rotated };

struct PDTextRun {
  /* Sets `dx`, `dy` and `orientation` from the writing direction, a page-space vector of any length. */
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
  bool hasOwner() const { return mcid >= 0; }
  /* Forms count their sequences anew, so the numbers alone do not tell. */
  bool isInSequenceOf(const PDTextRun& other) const { return mcid == other.mcid && element == other.element; }
  bool isReversed() const {
    return orientation == Orientation::leftward || orientation == Orientation::downward;
  }

  PDWordFontInfo* fontInfo = nullptr; /* null for text without a font */
  float dx = 1, dy = 0;
  float baseline = 0, bottom = 0, top = 0; /* across the writing direction */
  float start = 0, end = 0;                /* along the writing direction */
  float averageAdvance = 0;
  float spaceWidth = 0;             /* estimated width of a space; a gap a quarter as wide separates words */
  float charSpacing = 0;            /* in page space */
  uint32_t count = 0;               /* number of character codes */
  uint32_t styleIndex = UINT32_MAX; /* in the finder's StyleTable; UINT32_MAX for text without a style */
  uint32_t ocTag = 0;               /* identifies the layers that enclose the run; 0 outside all layers */
  int32_t mcid = -1;                /* of the content's structure element; -1 without one */
  uint64_t element = 0;             /* identifies that element; 0 without one */
  uint64_t block = 0;               /* identifies that element's paragraph or the like; 0 without one */
  Orientation orientation = Orientation::rightward;
  bool hasBox = false; /* false for text without a position, such as a client's string */
  bool verticalWriting = false;
  bool mirrored = false;      /* invisible text whose glyphs are mirror images: see PDWordBuildAddRun */
  bool isReplacement = false; /* the text comes from an ActualText entry */
  bool isArtifact = false; /* on a tagged page: text without a structure element, or whose order is suspect */
  bool startsBlock = false;
  bool hasSpaces = false;     /* so that its letter spacing ends no words */
  bool reversedChars = false; /* the run's codes are in the reverse of reading order */
};

struct RunChain {
  const PDTextRun& runOf(const PDTextRunChar& character) const { return runs[character.run]; }
  /* Empties the chain. With `wiping` the characters' memory is overwritten first. */
  void clear(bool wiping);

  Vector<PDTextRun> runs;
  Vector<PDTextRunChar> chars;
};

/* ---- Measuring runs against each other ---- */

/* Returns the font size of the run on the page. */
float sizeOf(const PDTextRun& run);
/* Returns whether the runs lie on different lines, or differ in direction by 20 degrees or more. */
bool onDifferentLines(const PDTextRun& a, const PDTextRun& b);
/* Converts a position along the writing direction of `run` into one along that of `frame`. */
inline float positionIn(const PDTextRun& frame, const PDTextRun& run, float position) {
  return frame.hasDirectionOf(run) ? position : frame.along(run.pointAt(position, run.baseline));
}
/* Whether a change from one run to the other is no change of font. */
bool haveSameFont(const PDTextRun& a, const PDTextRun& b);
/* Returns the RunCharFlag bits for the change from the run with index `a` to the one with index `b`, when
 * text of one follows text of the other on a line. */
uint32_t flagsBetween(const RunChain& chain, size_t a, size_t b);
/* Whether `next`, of another run, repeats `character` nearly in its place, as for a shadow or fake bold. */
bool isShadow(const RunChain& chain, const PDTextRunChar& character, const PDTextRunChar& next);
/* Whether negative character spacing has pulled `next` back, so that it covers `space`. */
inline bool PDTextRunOverlapsNext(const PDTextRunChar& previous, const PDTextRunChar& space,
                                  const PDTextRunChar& next) {
  return next.position < previous.end() + space.advance / 8;
}

bool isIdeographOrKana(char32_t code);

/* Takes the runs of one page or text, and adds their words to a list. */
class WordEngine : public BXAlloc {
 public:
  virtual ~WordEngine() = default;
  /* Processes the run just appended to the chain. Its characters (at least one) start at index `first`. */
  virtual void PDWordBuildAddRun(size_t first) = 0;
  /* Turns all pending characters into words. More runs may be added afterwards. */
  virtual void finish() = 0;
};

}  // namespace tovk
