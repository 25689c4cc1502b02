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
  bool cidKeyed = false;     /* wanted for a font that would do without; fonts with CIDs always are */
  bool keepTrueType = false; /* TrueType outlines stay as they are; else they become PostScript's */
  std::vector<float> designVector = {};
  /* Makes it a font of single bytes under this name, whatever its kind; `codes` then tell its glyphs. */
  std::string simpleFontName = {};
};

struct PSGlyphs {
  bool all = false;
  std::span<const uint32_t> glyphs = {};   /* none: only the font around them */
  std::span<const std::string> names = {}; /* one for each glyph; or they keep those that they have */
  const std::array<uint32_t, 256>* codes =
      nullptr; /* the glyphs that codes shall show; or the font's own encoding tells */
};

class PSFontGenerator : public TAVObject {
 public:
  /* Writes what was not written yet. Answers about how many bytes it takes in the printer. A stream that
   * fails is latched as the thread's pending error. */
  virtual size_t DownloadIncr(const PSGlyphs& wanted) = 0;
  /* The printer has forgotten the glyphs: they will be written again. */
  virtual void ClearIncrGlyphList() = 0;
};
using PSFontGeneratorRef = TAVRef<PSFontGenerator>;

}  // namespace tovk::gv
