/* Makes runs, and appends them with their characters to the finder's chain. */
#pragma once

#include "graphics/text/text_buffers.h"
#include "text/finder/finder.h"

/* What the tags of a page say about a piece of text. Plug-ins pass it to a word extractor. */
struct PDWordAccessControl {
  enum Flag : uint32_t {
    reversedChars = 0x1,
    replacement = 0x2,
    startsBlock = 0x8,
    artifact = 0x10,
    fromExtractor = 0x20,
    hidden = 0x40, /* its glyphs make no words, but count as character offsets */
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

/* A string that is laid out. It has at least one glyph. */
struct ShownString {
  PDWordFontInfo& font;
  bool verticalWriting;
  std::span<const PlacedCode> glyphs;
  const graphics::Matrix& glyphToUser; /* from units of the font size; its translation plays no part */
  const graphics::Matrix& userToPage;
  float charSpacing; /* in units of the font size */
  uint32_t firstOffset;
};

/* The run of a string, without characters. It has no box when its matrix makes no sense. */
PDTextRun measureRun(const ShownString& string);
void appendCharacters(RunChain& chain, const PDTextRun& run, const ShownString& string);
/* The font size on the page. */
BXFixed sizeOnPage(const ShownString& string);

void applyAccessControl(PDTextRun& run, const PDWordAccessControl& control);

/* Text that no font shows, two character offsets for each unit. Returns false, and adds no run, when it has
 * no characters. */
bool PDTextRunFromUnicode(PDWordFinderRec& finder, std::u16string_view text, uint32_t firstOffset);
/* The same as one code that fills `run` and covers `offsetCount` offsets: an ActualText. */
bool PDWordReplaceWithActualText(PDWordFinderRec& finder, const PDTextRun& run, std::u16string_view text,
                                 uint32_t firstOffset, uint32_t offsetCount);

}  // namespace tovk
