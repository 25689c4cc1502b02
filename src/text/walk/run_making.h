/* Makes runs (engine/runs.h) from strings, and appends them with their characters to a word finder's
 * RunChain, where they wait to be split into words. Offsets here are character offsets: they count the
 * bytes of the strings that the page has shown before. */
#pragma once

#include "graphics/text/text_args.h"
#include "text/finder/finder.h"

/* What marked content and the structure tree say about a piece of text. Plug-ins also pass this record to
 * a word extractor (access/extractor.h). */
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
  /* Maps text space, at a font size of 1, to user space. The translation is ignored. */
  const graphics::Matrix& glyphToUser;
  const graphics::Matrix& userToPage;
  float charSpacing; /* in units of the font size */
  uint32_t firstOffset;
  bool invisible = false; /* as the text over the picture of a scanned page */
};

/* Returns the run for a string, without appending the characters. The run's `hasBox` is false when the
 * string's matrices are huge or not finite. */
PDTextRun measureRun(const ShownString& string);
/* Appends `run`, which measureRun made for `string`, and the characters of `string` to the chain. */
void PDWordAssemblyAppendRun(RunChain& chain, const PDTextRun& run, const ShownString& string);
/* Returns the string's font size in page space. */
BXFixed sizeOnPage(const ShownString& string);

/* Copies the MCID and the flags of `control` into `run`. */
void applyAccessControl(PDTextRun& run, const PDWordAccessControl& control);

/* Appends a run for text without a font; each UTF-16 unit takes two character offsets. Returns false, and
 * adds no run, when the text has no characters. */
bool PDTextRunFromUnicode(PDWordFinderRec& finder, std::u16string_view text, uint32_t firstOffset);
/* Like PDTextRunFromUnicode, for an ActualText. The whole text counts as one character code, which has the
 * position and width of `run` and takes `offsetCount` character offsets. */
bool PDWordReplaceWithActualText(PDWordFinderRec& finder, const PDTextRun& run, std::u16string_view text,
                                 uint32_t firstOffset, uint32_t offsetCount);

}  // namespace tovk
