/* One font on its way into a PostScript job: written whole, or glyph by glyph as the job needs them. A font
 * of single bytes is defined under its name; one with CIDs, which are the numbers of its glyphs, also under
 * "name-Identity-H". What is written needs no procedures in the printer. */
#pragma once

#include <array>

#include "platform/fonts/font.h"

namespace tovk::gv {

struct PSFontOptions {
  TAVRef<TAVSimpleStream> stream;
  bool binary = false;       /* the job may hold any bytes */
  bool cidKeyed = false;     /* under its own name, a font with CIDs always is */
  bool keepTrueType = false; /* TrueType outlines stay as they are; else they become PostScript's */
  std::vector<float> designVector = {};
  /* In place of the font's own. Unless it is `cidKeyed`, any font then becomes one of single bytes. That has
   * no encoding but what `codes` give it, and at LanguageLevel 1 room for 256 glyphs. */
  std::string fontName = {};
};

struct PSGlyphs {
  bool all = false;
  std::span<const uint32_t> glyphs = {};   /* none: only the font around them */
  std::span<const std::string> names = {}; /* one for each glyph; else those of GetGlyphName */
  const std::array<uint32_t, 256>* codes =
      nullptr; /* the glyphs that codes shall show; or the font's own encoding tells */
};

class PSFontGenerator : public TAVObject {
 public:
  /* Writes what was not written yet. Returns about how many bytes it takes in the printer. A stream that
   * fails is latched as the thread's pending error. */
  virtual size_t DownloadIncr(const PSGlyphs& wanted) = 0;
  /* The name that a glyph has, or will get, in a font of single bytes: its own, where that is usable and
   * tells it from all others. */
  virtual const std::string& GetGlyphName(uint32_t glyph) = 0;
  /* The printer has forgotten the glyphs: they will be written again. */
  virtual void ClearIncrGlyphList() = 0;
};
using PSFontGeneratorRef = TAVRef<PSFontGenerator>;

}  // namespace tovk::gv
