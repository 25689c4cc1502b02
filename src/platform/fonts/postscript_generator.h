/* Writes one font into a PostScript job, either whole or glyph by glyph as needed. A simple font is
 * defined under its name. A CIDFont uses its glyph IDs as CIDs, and also gets a Type 0 font called
 * "<name>-Identity-H". The output depends on no procset. */
#pragma once

#include <array>

#include "platform/fonts/font.h"

namespace tovk::gv {

struct PSFontOptions {
  TAVRef<TAVSimpleStream> stream;
  bool binary = false;       /* the job may contain binary data */
  bool cidKeyed = false;     /* write a CIDFont; implied for a CID-keyed font without `fontName` */
  bool keepTrueType = false; /* keep TrueType outlines instead of converting them to Type 1 */
  std::vector<float> designVector = {};
  /* Overrides the font's name. If this is set and `cidKeyed` is not, even a CID-keyed font is written as a
   * simple font. A renamed simple font takes its Encoding only from PSGlyphs::codes, and at LanguageLevel
   * 1 has room for 256 glyphs. */
  std::string fontName = {};
};

struct PSGlyphs {
  bool all = false;
  std::span<const uint32_t> glyphs = {}; /* if empty, only the font dictionary is written */
  /* A name for each of `glyphs`; GetGlyphName supplies missing ones. */
  std::span<const std::string> names = {};
  /* The glyph of each code; if null, the font's own encoding is used. */
  const std::array<uint32_t, 256>* codes = nullptr;
};

class PSFontGenerator : public TAVObject {
 public:
  /* Writes the font dictionary and the wanted glyphs, skipping whatever was written before. Returns the
   * approximate printer memory that the written data takes, in bytes. A write error becomes the thread's
   * latched error (TAVLatchError). */
  virtual size_t DownloadIncr(const PSGlyphs& wanted) = 0;
  /* Returns the name that a glyph is written under in a simple font: its own name if that is valid and
   * unique, else a generated one. */
  virtual const std::string& GetGlyphName(uint32_t glyph) = 0;
  /* Call when the printer has discarded the glyphs, so that DownloadIncr writes them again. */
  virtual void ClearIncrGlyphList() = 0;
};
using PSFontGeneratorRef = TAVRef<PSFontGenerator>;

}  // namespace tovk::gv
