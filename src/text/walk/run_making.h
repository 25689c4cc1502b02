/* Makes runs (engine/runs.h) from strings, and appends them with their characters to a word finder's
 * RunChain, where they wait to be split into words. */
#pragma once

#include "graphics/text/text_buffers.h"
#include "text/finder/finder.h"

/* The tagging information for a piece of text. Plug-ins pass it to a word extractor. */
struct PDWordAccessControl {
  enum Flag : uint32_t {
    reversedChars = 0x1,
    replacement = 0x2,
    startsBlock = 0x8,
    artifact = 0x10,
    fromExtractor = 0x20,
    hidden = 0x40, /* the text makes no words, but still advances the character offset */
    suspect = 0x80
  };
  enum Hint : uint32_t { noHint = 0, breakBefore = 1, breakAfter = 4 };

  uint32_t size = sizeof(PDWordAccessControl);
  int32_t mcid = -1;
  uint32_t flags = 0;
  uint32_t hint = noHint;
  uint32_t reserved = 0;
  BXAtom structureType = BXAtomNull;
};

namespace tovk {

/* A string whose glyphs have been positioned. It has at least one glyph. */
struct ShownString {
  PDWordFontInfo& font;
  bool verticalWriting;
  std::span<const PlacedCode> glyphs;
  const graphics::Matrix& glyphToUser; /* from text space at font size 1; translation is ignored */
  const graphics::Matrix& userToPage;
  float charSpacing; /* in units of the font size */
  uint32_t firstOffset;
};

/* Returns the run for a string, without its characters. `hasBox` is false when the matrix is huge or not
 * finite. */
PDTextRun measureRun(const ShownString& string);
void appendCharacters(RunChain& chain, const PDTextRun& run, const ShownString& string);
/* The font size on the page. */
BXFixed sizeOnPage(const ShownString& string);

void applyAccessControl(PDTextRun& run, const PDWordAccessControl& control);

/* Appends a run for text without a font; each UTF-16 unit takes two character offsets. Returns false, and
 * adds no run, when the text has no characters. */
bool PDTextRunFromUnicode(PDWordFinderRec& finder, std::u16string_view text, uint32_t firstOffset);
/* Like PDTextRunFromUnicode, for an ActualText: the whole text counts as one character code that fills
 * `run` and covers `offsetCount` offsets. */
bool PDWordReplaceWithActualText(PDWordFinderRec& finder, const PDTextRun& run, std::u16string_view text,
                                 uint32_t firstOffset, uint32_t offsetCount);

}  // namespace tovk
