/* The font technology layer: fonts, encodings, and what comes of both. It stands on FreeType; the objects are made
 * through the interfaces in interfaces.h.
 *
 * A font is one face. It stays the same object as long as anyone holds it, and a copy under another name is another
 * font over the same face. A program that cannot be read makes no font. Glyphs are numbered as in the font program; in a
 * bare CFF font with CIDs they are the CIDs. Lengths are in ems; boxes of fonts have y growing downward, as outlines do.
 * A font belongs to the thread that made it. */
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "platform/graphics/text.h"
#include "platform/tav/streams.h"

namespace tovk::gv {

using graphics::Matrix;
using graphics::Path;
using graphics::Point;
using graphics::Rect;

/* What is wished of a new font. */
struct FontValues {
  std::string fontName; /* empty: the program's own */
  std::optional<int> writingScript;
  bool wasEmbedded = false;
};

/* As in the font descriptors of PDF. */
struct FontDesc {
  uint32_t flags = 0;
  double stemWidth = 0, capHeight = 0, xHeight = 0, italicAngle = 0;
};

struct AvailableCmap {
  uint16_t platform, encoding, format;
  uint32_t language;
};

struct CharacterCollection {
  std::string registry, ordering;
  int supplement = 0;
};

enum Technology { technologyType1 = 0, technologyTrueType = 1, technologyCID = 2 };
enum Permission : uint32_t { mayStandIn = 2, mayBeEmbedded = 4, isFree = 8 };
enum WritingScript { scriptOther = 0, scriptJapanese = 1, scriptTraditionalChinese = 2, scriptKorean = 3, scriptSimplifiedChinese = 25 };

class Face;
class Font;
using FontRef = TAVRef<Font>;

class Font : public graphics::GlyphSource {
 public:
  static FontRef fromData(TAVRef<TAVDataStore> program, const FontValues& values);
  static FontRef fromBytes(std::vector<uint8_t> program, const FontValues& values);
  static FontRef fromFile(const std::string& path, int index);
  static FontRef copy(const FontRef& font, const FontValues& values);

  explicit Font(std::shared_ptr<Face> face, FontValues values);

  /* ---- Names ---- */
  std::string GetFontName() const; /* for PostScript */
  std::string GetFamilyName() const;
  std::string GetStyleName() const;
  std::string GetFullName() const;
  /* Finds the font again in a later run; empty for a font without a file. */
  std::string GetFontID() const;

  /* ---- Kind ---- */
  Technology GetFontTechnology() const;
  bool IsCFF() const;
  bool HasOutlines() const;
  bool WasEmbedded() const { return values_.wasEmbedded; }
  uint32_t GetPermissions() const;
  WritingScript GetWritingScript() const;
  std::optional<CharacterCollection> GetROS() const;
  int GetWeightClass() const;
  int GetStyle() const; /* 1 italic, 2 bold, 3 both */
  FontDesc GetFontDesc() const;
  Rect GetFontBBox() const;

  /* ---- Glyphs ---- */
  uint32_t GetNumGlyphs() const;
  uint32_t GetNotdefGlyphID() const { return 0; }
  std::vector<AvailableCmap> cmaps() const;
  /* The name that the font's own encoding has for a code; empty for none. */
  std::string GetNthDefaultT1EncGlyphName(uint8_t code) const;
  std::string glyphName(uint32_t glyph) const;

  uint32_t glyphOfName(std::string_view name) const;
  uint32_t glyphOfCharacter(char32_t character) const;
  uint32_t glyphOfCode(uint16_t platform, uint16_t encoding, uint32_t code) const;
  uint32_t glyphOfCID(uint32_t cid) const;

  /* The way back: the lowest character that a glyph shows, or 0. */
  char32_t characterOfGlyph(uint32_t glyph) const;

  double width(uint32_t glyph) const;
  Rect box(uint32_t glyph) const;
  bool outline(uint32_t glyph, Path& out) override;

  /* The whole program, and which of its fonts this is. */
  std::span<const uint8_t> program() const;
  int programIndex() const;

 private:
  std::shared_ptr<Face> face_;
  FontValues values_;
};

}  // namespace tovk::gv
