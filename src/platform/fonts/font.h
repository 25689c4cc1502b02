/* The font layer: fonts, encodings and font instances. It is built on FreeType; the objects are made
 * through the interfaces in interfaces.h.
 *
 * A font is one FreeType face, or a "composite" of several component fonts (not a Type 0 font). Fonts are
 * reference-counted; a renamed copy is a separate Font that shares the face. Creating a font from an
 * unreadable program returns null. Glyphs are numbered as in the font program; in a CID-keyed font the
 * numbers are the CIDs, and in a composite the upper 16 bits are the index of the component. Lengths are
 * in ems; y grows downward in all boxes, as it does in outlines. A font belongs to the thread that made
 * it. */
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

/* A font's style, with the flags and units of a PDF font descriptor. */
struct FontDesc {
  uint32_t flags = 0;
  double stemWidth = 0, capHeight = 0, xHeight = 0, italicAngle = 0;
};
enum FontFlags : uint32_t {
  fixedPitch = 0x1,
  serif = 0x2,
  symbolic = 0x4,
  script = 0x8,
  nonsymbolic = 0x20,
  italic = 0x40
};

/* Overrides for a new font. */
struct FontValues {
  std::string fontName; /* if empty, the name in the font program is used */
  std::optional<int> writingScript;
  std::optional<FontDesc> fontDesc;
  bool wasEmbedded = false;
  bool emboldened = false; /* the strokes are thickened, to imitate a bold face */
  /* Only for a composite: opaque data about its components, which GetKRTCFMA returns. */
  std::vector<uint8_t> cfma = {};
};

struct AvailableCmap {
  uint16_t platform, encoding, format;
  uint32_t language;
};

struct CharacterCollection {
  std::string registry, ordering;
  int supplement = 0;
};

enum Technology {
  technologyType1 = 0,
  technologyTrueType = 1,
  technologyCID = 2,
  technologyOCF = 3,
  technologyComposite = 4
};
/* The three typeOpenType values can be embedded as OpenType; typeComposite cannot be embedded at all. */
enum FontType {
  typeType1 = 0,
  typeTrueType = 1,
  typeCID = 2,
  typeComposite = 4,
  typeOpenType = 5,
  typeOpenTypeCID = 6,
  typeOpenTypeTrueType = 7
};
enum Permission : uint32_t { mayStandIn = 2, mayBeEmbedded = 4, isFree = 8, onlyWhole = 16 /* no subsets */ };
enum Style { styleItalic = 1, styleBold = 2 };
enum WritingScript {
  scriptOther = 0,
  scriptJapanese = 1,
  scriptTraditionalChinese = 2,
  scriptKorean = 3,
  scriptSimplifiedChinese = 25
};

struct FontCodePage {
  int32_t codePage; /* a Windows code page number; -999 for symbols, -10000 for Mac Roman */
  uint32_t flags;   /* namesCodePage if the font's names use this code page */
  WritingScript script;
};
inline constexpr uint32_t namesCodePage = 2;

class Face;
class Layout;
class Encoding;
class Font;
using FontRef = TAVRef<Font>;

class Font : public graphics::GlyphSource {
 public:
  static FontRef fromData(TAVRef<TAVDataStore> program, const FontValues& values);
  static FontRef fromBytes(std::vector<uint8_t> program, const FontValues& values);
  static FontRef fromFile(const std::string& path, int index);
  /* Returns a copy of `font` with the overrides in `values`; an empty field of `values` changes nothing. */
  static FontRef copy(const FontRef& font, const FontValues& values);

  explicit Font(FontValues values) : values_(std::move(values)) {}

  /* ---- Names ---- */
  virtual std::string GetFontName() const { return values_.fontName; } /* the PostScript name */
  virtual std::string GetFamilyName() const { return GetFontName(); }
  virtual std::string GetStyleName() const { return {}; }
  virtual std::string GetFullName() const { return GetFontName(); }
  /* The full name in the language of the font's script, if the font has such a name; else GetFullName. */
  virtual std::u16string nativeFullName() const;
  /* The family as a font menu shows it, in the language of a script; scriptOther asks for English. Empty when
   * the font has no name in that language. */
  virtual std::u16string GetPlatformMenuName(WritingScript script) const;
  /* Returns the PostScript name in the font program, even if this Font is a renamed copy. */
  virtual std::string faceName() const { return GetFontName(); }
  /* Returns an ID for FontSet::FindFontByID that stays valid across runs; empty for a font without a file. */
  virtual std::string GetFontID() const { return {}; }

  /* ---- Kind ---- */
  virtual Technology GetFontTechnology() const = 0;
  virtual FontType GetFontType() const = 0;
  virtual bool IsCFF() const { return false; }
  virtual bool HasOutlines() const { return true; }
  bool WasEmbedded() const { return values_.wasEmbedded; }
  virtual uint32_t GetPermissions() const = 0;
  virtual WritingScript GetWritingScript() const {
    return static_cast<WritingScript>(values_.writingScript.value_or(scriptOther));
  }
  virtual std::vector<FontCodePage> codePages() const { return {}; }
  bool hasScript(WritingScript script) const; /* whether the font is made for `script` or also covers it */
  virtual std::optional<CharacterCollection> GetROS() const { return std::nullopt; }
  virtual int GetWeightClass() const { return 400; }
  virtual int GetStyle() const { return 0; } /* Style bits */
  virtual FontDesc GetFontDesc() const { return values_.fontDesc.value_or(FontDesc()); }
  virtual Rect GetFontBBox() const = 0;
  virtual int GetUnitsPerEm() const { return 1000; }
  /* Whether this is a TrueType font whose cmap knows codes of its own and no characters, as that of
   * Wingdings. Its glyph names say nothing either: many such fonts call the glyph of the code 0x41 "A". */
  bool hasSymbolCodesOnly() const;
  /* Whether the font has the glyphs of Latin text, under their usual names. */
  bool UsesStandardEncoding() const;
  /* Whether this is a CJK font with proportional Latin letters. */
  bool HasPropRoman() const;

  /* ---- Glyphs ---- */
  virtual uint32_t GetNumGlyphs() const = 0;
  virtual bool hasGlyph(uint32_t glyph) const { return glyph < GetNumGlyphs(); }
  uint32_t GetNotdefGlyphID() const { return 0; }
  virtual std::vector<AvailableCmap> cmaps() const { return {}; }
  /* Returns the glyph name of a code in the font's built-in encoding; empty if there is none. */
  virtual std::string GetNthDefaultT1EncGlyphName(uint8_t) const { return {}; }
  virtual std::string glyphName(uint32_t) const { return {}; }

  /* Returns the glyph for a name, or 0. A TrueType font first converts the name to a character and looks
   * that up in its cmap; with `ownNamesFirst`, it first tries its own glyph names. */
  virtual uint32_t glyphOfName(std::string_view name, bool ownNamesFirst = false) const = 0;
  virtual uint32_t glyphOfCharacter(char32_t character) const = 0;
  virtual uint32_t glyphOfCode(uint16_t platform, uint16_t encoding, uint32_t code) const = 0;
  virtual uint32_t glyphOfCID(uint32_t cid) const = 0;

  /* Returns the lowest Unicode character that maps to the glyph, but an ideograph rather than a CJK radical;
   * 0 if there is none. */
  virtual char32_t characterOfGlyph(uint32_t glyph) const = 0;

  virtual double width(uint32_t glyph) const = 0;
  virtual Rect box(uint32_t glyph) const = 0;
  /* Returns the glyph's origin for vertical writing, relative to its horizontal origin; in ems, y
   * downward. */
  virtual Point verticalOrigin(uint32_t glyph) const { return {width(glyph) / 2, -0.88}; }

  /* Glyph substitutions: vertical forms, small capitals, ligatures. */
  virtual const Layout& layout() const;
  bool HasFeature(std::string_view tag) const;
  /* Returns the glyph's vertical variant (for punctuation and the like), or the glyph itself. */
  virtual uint32_t verticalForm(uint32_t glyph) const;

  /* ---- Multiple masters ---- */
  virtual uint32_t GetNumDesignAxes() const { return 0; }
  virtual std::vector<float> GetDefaultDesignVector() const { return {}; }
  /* Returns an instance of a multiple-master font for a design vector; null for a font without design
   * axes. */
  virtual FontRef withDesign(std::span<const float>) const { return {}; }

  /* ---- Composites ---- */
  struct Component;
  virtual std::span<const Component> components() const { return {}; }
  std::span<const uint8_t> GetKRTCFMA() const { return values_.cfma; }
  /* Returns the default encoding, used when the caller supplies none. */
  virtual TAVRef<Encoding> ownEncoding() const;

  /* program() returns the bytes of the font program, and programIndex() this font's index if those are a
   * font collection. The bytes are empty if this Font modifies the glyphs (emboldened, for example); the
   * font can then only be written from its outlines. */
  virtual std::span<const uint8_t> program() const { return {}; }
  virtual int programIndex() const { return 0; }

  virtual std::shared_ptr<Face> face() const { return nullptr; }

 protected:
  virtual FontRef copied(FontValues values) const = 0;

  const FontValues values_;

 private:
  /* Cached results of UsesStandardEncoding and hasSymbolCodesOnly. */
  mutable std::optional<bool> standard_, symbolCodesOnly_;
};

/* Whether the font has a 'cmap' subtable with these IDs and, if given, this format. */
bool GVFontHasCmap(const Font& font, uint16_t platform, uint16_t encoding,
                   std::optional<uint16_t> format = {});
/* Whether the font has a 'cmap' subtable that maps Unicode characters, of any platform. */
bool GVFontHasUnicodeCmap(const Font& font);

}  // namespace tovk::gv
