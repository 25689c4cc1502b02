/* Glyphs drawn from a CFF font, and through the font layer, against FreeType; and CMaps read in a second.
 * Takes fonts as arguments, or uses one that is usually installed. */
#include <ft2build.h>
#include FT_FREETYPE_H

#include <fstream>
#include <iterator>

#include "fonts/cff/reader.h"
#include "fonts/cmaps/named.h"
#include "fonts/cmaps/parser.h"
#include "measure.h"
#include "platform/fonts/font.h"
#include "support/streams/kinds.h"

using namespace tovk;

namespace {

// Times how fast the outlines of a font come from the CFF reader and then through the font layer,
// each against FreeType, and how fast named CMaps are parsed. The CFF reader reports to a Counter,
// which overrides just the call at the end of a glyph. measureOutlines runs once for each font,
// and main goes on to the CMaps whatever became of the fonts.
struct Counter : GlyphCallbacks {
  size_t glyphs = 0;
  void End() override { ++glyphs; }
};

void measureOutlines(const char* path) {
  std::ifstream file(path, std::ios::binary);
  const std::vector<char> data(std::istreambuf_iterator<char>(file), {});
  // A file that is missing or cannot be read gives no bytes, and the font is passed over without a
  // message.
  if (data.empty()) return;
  const auto font = CffReadStartFont({reinterpret_cast<const uint8_t*>(data.data()), data.size()});
  Counter counter;
  const double ours = secondsFor([&] { CffReadIterateGlyphs(*font, counter, true); });

  FT_Library library;
  FT_Face face;
  if (FT_Init_FreeType(&library) || FT_New_Face(library, path, 0, &face)) return;
  const double theirs = secondsFor([&] {
    for (FT_Long glyph = 0; glyph < face->num_glyphs; ++glyph)
      FT_Load_Glyph(face, static_cast<FT_UInt>(glyph), FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING);
  });
  // The glyph count of the CFF reader serves for both speeds, so the percentage rests on the times
  // alone.
  compare("outlines", static_cast<double>(font->glyphs.size()), "glyphs", ours, "FreeType", theirs);

  const gv::FontRef layer = gv::Font::fromFile(path, 0);
  const double throughLayer = secondsFor([&] {
    for (uint32_t glyph = 0; glyph < layer->GetNumGlyphs(); ++glyph) {
      // A new path for each glyph, so the time includes filling it from empty.
      gv::Path outline;
      layer->outline(glyph, outline);
    }
  });
  compare("outlines through the layer", static_cast<double>(font->glyphs.size()), "glyphs", throughLayer,
          "FreeType", theirs);
  FT_Done_FreeType(library);
}

}  // namespace

int main(int count, char** arguments) {
  StartedLibrary library;
  for (int i = 1; i < count; ++i) measureOutlines(arguments[i]);
  if (count == 1) measureOutlines("/usr/share/fonts/opentype/urw-base35/NimbusRoman-Regular.otf");
  for (const char* name : {"90ms-RKSJ-H", "UniGB-UTF16-H", "UniJIS-UTF16-V"}) {
    const Vector<uint8_t> text = CMapFileRead(name);
    if (text.empty()) continue;
    // The bytes are in memory by now, so only the parsing is timed.
    const double seconds = secondsFor([&] { CMapParse(*BXMemReadStmNew(text.data(), text.size())); });
    std::printf("%-28s %9.1f times/s\n", name, 1 / seconds);
  }
}
