/*
 * Implements the Font interface on one FreeType face, which is held in face_. The makers turn
 * bytes, a data store or a file into a Face and return a null font if that fails. The queries then
 * read FreeType's tables, where entries of values_ such as the name, the script and the descriptor
 * come before what the program says. Glyphs are named by the face's glyph numbers, which are CIDs
 * in a CID-keyed font, so an index from a cmap lookup goes through numberOf before it is returned.
 * The face has one glyph slot and one selected charmap, so a method must load or select what it
 * needs itself and use the slot before the next load.
 */
#include "platform/fonts/face_font.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <numbers>

#include "platform/fonts/encoding.h"
#include "platform/fonts/face.h"
#include "platform/fonts/layout.h"
#include "platform/fonts/mac_roman.h"
#include "platform/fonts/sfnt_ids.h"
#include "support/text/glyph_names.h"

#include FT_CID_H
#include FT_FONT_FORMATS_H
#include FT_MULTIPLE_MASTERS_H
#include FT_OUTLINE_H
#include FT_SFNT_NAMES_H
#include FT_TRUETYPE_IDS_H
#include FT_TRUETYPE_TABLES_H
#include FT_TYPE1_TABLES_H

namespace tovk::gv {
namespace {

// FreeType returns a null pointer for a name that the font lacks, and a std::string must not be
// made from one.
std::string orEmpty(const char* text) { return text ? text : ""; }

const TT_OS2* os2Of(FT_Face face) {
  const auto* table = static_cast<const TT_OS2*>(FT_Get_Sfnt_Table(face, FT_SFNT_OS2));
  // FreeType keeps an OS/2 record even for an sfnt font without that table, and marks it with
  // version 0xFFFF.
  return table && table->version != 0xFFFF ? table : nullptr;
}

/* Converts a box in font units with y growing upward to ems with y growing downward. */
Rect inEms(const FT_BBox& box, Face& face) {
  // Turning the y axis over swaps top and bottom, so yMax gives the upper edge. With 1000 units to
  // the em, yMin -200 and yMax 800 become 0.2 and -0.8.
  const double em = face.unitsPerEm();
  return {static_cast<double>(box.xMin) / em, -static_cast<double>(box.yMax) / em,
          static_cast<double>(box.xMax) / em, -static_cast<double>(box.yMin) / em};
}

bool isTrueType(Face& face) { return std::string_view(FT_Get_Font_Format(face.get())) == "TrueType"; }

// Several regions share a script, so a font named only for Hong Kong or Macao still counts as
// traditional Chinese. Languages not listed give scriptOther, which callers take as no answer.
WritingScript scriptOfLanguage(FT_UShort language) {
  switch (language) {
    case TT_MS_LANGID_JAPANESE_JAPAN: return scriptJapanese;
    case TT_MS_LANGID_KOREAN_KOREA: return scriptKorean;
    case TT_MS_LANGID_CHINESE_PRC:
    case TT_MS_LANGID_CHINESE_SINGAPORE: return scriptSimplifiedChinese;
    case TT_MS_LANGID_CHINESE_TAIWAN:
    case TT_MS_LANGID_CHINESE_HONG_KONG:
    case TT_MS_LANGID_CHINESE_MACAO: return scriptTraditionalChinese;
    default: return scriptOther;
  }
}

/* Returns a Windows-platform string of the name table, in the language of `script` (English for
 * scriptOther); empty if there is none. */
std::u16string sfntName(FT_Face face, FT_UShort nameID, WritingScript script) {
  for (FT_UInt i = 0; i < FT_Get_Sfnt_Name_Count(face); ++i) {
    FT_SfntName name;
    if (FT_Get_Sfnt_Name(face, i, &name) || name.platform_id != TT_PLATFORM_MICROSOFT) continue;
    // For scriptOther only US English matches. Comparing through scriptOfLanguage would instead
    // accept a name in French or any other language that is not listed there.
    const bool inLanguage = script == scriptOther ? name.language_id == TT_MS_LANGID_ENGLISH_UNITED_STATES
                                                  : scriptOfLanguage(name.language_id) == script;
    // Windows encodings 0 and 1 (symbol and Unicode BMP) store UTF-16BE. Higher ones include
    // Shift-JIS and Big5, whose bytes the loop below would misread.
    if (name.name_id != nameID || !inLanguage || name.encoding_id > TT_MS_ID_UNICODE_CS) continue;
    std::u16string text;
    // string_len counts bytes and the string has no terminator. The bytes 65 E5 give U+65E5; an
    // odd last byte is dropped.
    for (FT_UInt at = 0; at + 1 < name.string_len; at += 2)
      text += static_cast<char16_t>(name.string[at] << 8 | name.string[at + 1]);
    return text;
  }
  return {};
}

/* Returns a look-alike character that fonts often use instead, such as Omega for the ohm sign; 0 if there
 * is none. */
char32_t twinOf(char32_t character) {
  // Within a pair, either character can stand for the other, except where the second is ASCII.
  static constexpr char16_t twins[][2] = {{0x2126, 0x3A9}, {0x2206, 0x394},  {0xB5, 0x3BC},  {0xA0, ' '},
                                          {0xAD, '-'},     {0x2215, 0x2044}, {0x2219, 0xB7}, {0x2C9, 0xAF},
                                          {0x163, 0x21B},  {0x162, 0x21A}};
  // U+2126 gives U+03A9 and U+03A9 gives U+2126. U+00AD gives the hyphen, but the hyphen gives 0,
  // because the test against 0x7F keeps a plain space or hyphen from turning into its no-break or
  // soft form.
  for (const auto& [first, second] : twins) {
    if (character == first) return second;
    if (character == second && second > 0x7F) return first;
  }
  return 0;
}

/* Thickens the strokes, and shifts the outline back by half the growth so that the glyph stays centered.
 * 2% of the em is the customary strength of a simulated bold; more would close the gaps in dense
 * ideographs. */
void embolden(FT_Outline& outline, FT_Pos unitsPerEm) {
  // Integer division: 1000 units to the em give a strength of 20 and a shift of -10, and 2048 give
  // 40 and -20. An em of fewer than 50 units gets no growth.
  const FT_Pos strength = unitsPerEm / 50;
  FT_Outline_Embolden(&outline, strength);
  FT_Outline_Translate(&outline, -strength / 2, -strength / 2);
}

/* Callbacks for FT_Outline_Decompose. They convert from font units with y growing upward to ems with y
 * growing downward. */
struct Drawing {
  Path& path;
  double scale;
  // The current point. FreeType passes only the control and end points of a curve, but conic needs
  // the start as well, so each callback must update this.
  Point at;
  // Whether a contour has been started and not yet closed. FreeType reports no end of a contour,
  // so move closes the one before, and the caller must call close after the last.
  bool open = false;

  Point place(const FT_Vector* p) const {
    return {static_cast<double>(p->x) * scale, -static_cast<double>(p->y) * scale};
  }
  void close() {
    if (open) path.closePath();
    open = false;
  }
  // Like the other callbacks, returns 0 to go on; any other value would make FT_Outline_Decompose
  // stop with an error.
  static int move(const FT_Vector* to, void* self) {
    auto& drawing = *static_cast<Drawing*>(self);
    drawing.close();
    drawing.path.moveTo(drawing.at = drawing.place(to));
    drawing.open = true;
    return 0;
  }
  static int line(const FT_Vector* to, void* self) {
    auto& drawing = *static_cast<Drawing*>(self);
    drawing.path.lineTo(drawing.at = drawing.place(to));
    return 0;
  }
  static int conic(const FT_Vector* control, const FT_Vector* to, void* self) {
    auto& drawing = *static_cast<Drawing*>(self);
    const Point c = drawing.place(control), end = drawing.place(to);
    // Raises the quadratic curve to a cubic one: each new control point lies two thirds of the way
    // from an end point to the old one. On one axis, a start of 0, control 3 and end 6 give the
    // control points 2 and 4.
    drawing.path.curveTo(drawing.at + (c - drawing.at) * (2.0 / 3), end + (c - end) * (2.0 / 3), end);
    drawing.at = end;
    return 0;
  }
  static int cubic(const FT_Vector* a, const FT_Vector* b, const FT_Vector* to, void* self) {
    auto& drawing = *static_cast<Drawing*>(self);
    drawing.path.curveTo(drawing.place(a), drawing.place(b), drawing.at = drawing.place(to));
    return 0;
  }
};

}  // namespace

/* ---- Making ---- */

FontRef Font::fromBytes(std::vector<uint8_t> program, const FontValues& values) {
  // The bytes are moved into the face, because FreeType goes on reading from them for as long as
  // the face is open.
  auto face = Face::open(std::move(program));
  return face ? FontRef(TAVMake<FaceFont>(std::move(face), values)) : FontRef();
}

FontRef Font::fromData(TAVRef<TAVDataStore> program, const FontValues& values) {
  std::vector<uint8_t> bytes;
  // Each request starts where the bytes read so far end, and an empty block marks the end of the
  // data. A null store skips the loop, and the empty program then yields a null font.
  for (bool more = static_cast<bool>(program); more;) {
    TAVDataStore::Block block;
    // The size is checked before the block is appended, so the buffer does not grow beyond
    // largestProgram. A read error discards what has been read.
    if (program->GetBlock(static_cast<int64_t>(bytes.size()), block) ||
        bytes.size() + block.size > largestProgram)
      return {};
    bytes.insert(bytes.end(), block.data, block.data + block.size);
    more = block.size > 0;
  }
  return fromBytes(std::move(bytes), values);
}

FontRef Font::fromFile(const std::string& path, int index) {
  // Opens the file now rather than on first use, so an unreadable file gives a null font here
  // instead of raising resourceMissing later.
  auto face = Face::openFile(path, index);
  return face ? FontRef(TAVMake<FaceFont>(std::move(face), FontValues())) : FontRef();
}

/* ---- Names ---- */

std::string FaceFont::faceName() const { return orEmpty(FT_Get_Postscript_Name(face_->get())); }
std::string FaceFont::GetFontName() const { return values_.fontName.empty() ? faceName() : values_.fontName; }
std::string FaceFont::GetFamilyName() const { return orEmpty((*face_)->family_name); }
std::string FaceFont::GetStyleName() const { return orEmpty((*face_)->style_name); }

std::string FaceFont::GetFullName() const {
  PS_FontInfoRec info;
  // PostScript fonts can state their full name. For others it is composed, so a family "Sample"
  // gives "Sample Bold" for the style Bold, but just "Sample" for Regular.
  if (FT_Get_PS_Font_Info(face_->get(), &info) == 0 && info.full_name) return info.full_name;
  const std::string family = GetFamilyName(), style = GetStyleName();
  return style.empty() || style == "Regular" ? family : family + " " + style;
}

// Looks for the name in the language of the font's own script, so a Japanese font gives its
// Japanese name if it has one.
std::u16string FaceFont::nativeFullName() const {
  const std::u16string name = sfntName(face_->get(), TT_NAME_ID_FULL_NAME, GetWritingScript());
  return name.empty() ? Font::nativeFullName() : name;
}

std::u16string FaceFont::GetPlatformMenuName(WritingScript script) const {
  const std::u16string name = sfntName(face_->get(), TT_NAME_ID_FONT_FAMILY, script);
  return name.empty() ? Font::GetPlatformMenuName(script) : name;
}

// Only a font that was opened from a path has an ID. One made from bytes has none, and neither has
// a result of withDesign, whose face is opened from a copy of the program.
std::string FaceFont::GetFontID() const {
  if (face_->path.empty()) return {};
  std::error_code error;
  const auto changed = std::filesystem::last_write_time(face_->path, error).time_since_epoch().count();
  // The index tells apart the fonts of a collection, and the modification time changes the ID when
  // the file is replaced. If the time cannot be read, 0 stands in for it.
  return GetFontName() + '|' + face_->path + '#' + std::to_string(face_->index) + '@' +
         std::to_string(error ? 0 : changed);
}

/* ---- Kind ---- */

Technology FaceFont::GetFontTechnology() const {
  // What is neither TrueType nor CID-keyed counts as Type 1, including name-keyed CFF.
  if (isTrueType(*face_)) return technologyTrueType;
  return face_->isCIDKeyed() ? technologyCID : technologyType1;
}
FontType FaceFont::GetFontType() const {
  const Technology technology = GetFontTechnology();
  // The technology tells how the outlines are stored; this test tells whether they are wrapped in
  // an sfnt file. A TrueType font counts as OpenType only if its layout has substitutions.
  if (!FT_IS_SFNT(face_->get())) return technology == technologyCID ? typeCID : typeType1;
  if (technology == technologyTrueType)
    return layout().substitutions().empty() ? typeTrueType : typeOpenTypeTrueType;
  return technology == technologyCID ? typeOpenTypeCID : typeOpenType;
}
bool FaceFont::IsCFF() const { return std::string_view(FT_Get_Font_Format(face_->get())) == "CFF"; }
bool FaceFont::HasOutlines() const { return FT_IS_SCALABLE(face_->get()); }

uint32_t FaceFont::GetPermissions() const {
  const uint16_t type = FT_Get_FSType_Flags(face_->get());
  // The low four bits are compared as a whole, so the restriction holds only if no other of them
  // is set: 2 forbids embedding, but 6, which also allows preview and print, does not.
  if ((type & 0xF) == FT_FSTYPE_RESTRICTED_LICENSE_EMBEDDING || type & FT_FSTYPE_BITMAP_EMBEDDING_ONLY)
    return 0;
  const uint16_t both = FT_FSTYPE_PREVIEW_AND_PRINT_EMBEDDING | FT_FSTYPE_EDITABLE_EMBEDDING;
  uint32_t permissions = mayStandIn | mayBeEmbedded;
  // Only preview and print without editing withholds isFree. A type of 4 therefore loses it, while
  // 0 (installable), 8 and 12 keep it.
  if ((type & both) != FT_FSTYPE_PREVIEW_AND_PRINT_EMBEDDING) permissions |= isFree;
  if (type & FT_FSTYPE_NO_SUBSETTING) permissions |= onlyWhole;
  return permissions;
}

std::optional<CharacterCollection> FaceFont::GetROS() const {
  const char *registry = nullptr, *ordering = nullptr;
  FT_Int supplement = 0;
  // This call fails for a font that is not CID-keyed, which is the usual reason for having no
  // collection.
  if (FT_Get_CID_Registry_Ordering_Supplement(face_->get(), &registry, &ordering, &supplement) || !registry)
    return std::nullopt;
  return CharacterCollection{registry, orEmpty(ordering), supplement};
}

// Tries the sources in turn: the value given with the font, the character collection, the code
// page bits, then the languages of the names. A collection with another ordering, such as
// Identity, does not decide and leads on to the bits.
WritingScript FaceFont::GetWritingScript() const {
  if (values_.writingScript) return static_cast<WritingScript>(*values_.writingScript);
  if (const auto ros = GetROS()) {
    if (ros->ordering == "Japan1") return scriptJapanese;
    if (ros->ordering == "CNS1") return scriptTraditionalChinese;
    if (ros->ordering == "Korea1") return scriptKorean;
    if (ros->ordering == "GB1") return scriptSimplifiedChinese;
  }
  /* Bits 17 to 20 of ulCodePageRange1 are the CJK code pages. If exactly one is set, it gives the script.
   * If several are set, the script is taken from the language of the font's localized names. */
  const TT_OS2* os2 = os2Of(face_->get());
  // The code page fields exist from version 1 of the OS/2 table. After the shift, bit 17 is bit 0,
  // so Japanese is 1, simplified Chinese 2, Korean 4 and traditional Chinese 8.
  const auto pages = os2 && os2->version >= 1 ? os2->ulCodePageRange1 >> 17 & 0xF : 0;
  if (pages == 0) return scriptOther;
  // Subtracting 1 and masking clears the lowest set bit, so 0 remains if there was just one: 4 & 3
  // is 0, but 6 & 5 is 4.
  if ((pages & (pages - 1)) == 0)
    return pages == 1   ? scriptJapanese
           : pages == 2 ? scriptSimplifiedChinese
           : pages == 4 ? scriptKorean
                        : scriptTraditionalChinese;
  for (FT_UInt i = 0; i < FT_Get_Sfnt_Name_Count(face_->get()); ++i) {
    FT_SfntName name;
    if (FT_Get_Sfnt_Name(face_->get(), i, &name) || name.platform_id != TT_PLATFORM_MICROSOFT) continue;
    if (const WritingScript script = scriptOfLanguage(name.language_id); script != scriptOther) return script;
  }
  return scriptOther;
}

/* Uses the code page bits of the OS/2 table; without them, guesses from the font's script and glyphs. A font
 * that knows no characters has the symbol code page alone, whatever its bits say. */
std::vector<FontCodePage> FaceFont::codePages() const {
  struct Bit {
    int bit;
    int32_t codePage;
    WritingScript script = scriptOther;
  };
  // The result lists code pages in the order of this table, which also decides which page is
  // marked with namesCodePage below.
  static constexpr Bit bits[] = {{0, 1252},
                                 {1, 1250},
                                 {2, 1251},
                                 {3, 1253},
                                 {4, 1254},
                                 {5, 1255},
                                 {6, 1256},
                                 {7, 1257},
                                 {8, 1258},
                                 {16, 874},
                                 {17, 932, scriptJapanese},
                                 {18, 936, scriptSimplifiedChinese},
                                 {19, 949, scriptKorean},
                                 {20, 950, scriptTraditionalChinese},
                                 {21, 1361, scriptKorean},
                                 {29, macRomanCodePage},
                                 {31, symbolCodePage}};
  constexpr uint32_t latinBit = 1, symbolBit = 1u << 31;
  const TT_OS2* os2 = os2Of(face_->get());
  uint32_t pages = os2 && os2->version >= 1 ? static_cast<uint32_t>(os2->ulCodePageRange1) : 0;
  const WritingScript script = GetWritingScript();
  if (hasSymbolCodesOnly()) pages = symbolBit;
  if (pages == 0) {
    // A guess from the script takes its main code page only. Bit 21 is skipped, so a Korean font
    // gets 949 and not 1361 as well.
    for (const Bit& bit : bits)
      if (script != scriptOther && bit.script == script && bit.bit != 21) pages |= 1u << bit.bit;
    if (pages == 0)
      pages = GVFontHasCmap(*this, sfnt::windows, sfnt::windowsSymbol) || !UsesStandardEncoding() ? symbolBit
                                                                                                  : latinBit;
  }
  std::vector<FontCodePage> all;
  bool named = false;
  for (const Bit& bit : bits) {
    if (!(pages >> bit.bit & 1)) continue;
    // Marks at most one code page, the first whose script is that of the font. For a Japanese font
    // with bits 0 and 17, 1252 gets 0 and 932 gets namesCodePage.
    const bool names = !named && bit.script == script;
    named |= names;
    all.push_back({bit.codePage, names ? namesCodePage : 0, bit.script});
  }
  return all;
}

int FaceFont::GetStyle() const {
  const auto flags = (*face_)->style_flags;
  return (flags & FT_STYLE_FLAG_ITALIC ? styleItalic : 0) | (flags & FT_STYLE_FLAG_BOLD ? styleBold : 0);
}
int FaceFont::GetWeightClass() const {
  const TT_OS2* os2 = os2Of(face_->get());
  // A weight class of 0 counts as not set, and the bold flag then chooses between 700 and 400.
  return os2 && os2->usWeightClass ? os2->usWeightClass : GetStyle() & styleBold ? 700 : 400;
}

/* Decides by sFamilyClass or PANOSE in the OS/2 table. Without either, measures the letter I: if it is
 * clearly wider than a stem, not counting its slant, the font has serifs. */
bool FaceFont::hasSerifs(const FontDesc& desc) const {
  constexpr double widestWithoutSerifs = 1.3; /* times the width of a stem */
  if (const TT_OS2* os2 = os2Of(face_->get())) {
    // The high byte of sFamilyClass is the class. The second PANOSE digit describes serifs only if
    // the first is 2 (Latin text); its values 0 and 1 say nothing, so those fonts are measured.
    const int family = os2->sFamilyClass >> 8, style = os2->panose[0] == 2 ? os2->panose[1] : 0;
    if (family != 0) return family <= 7;
    if (style >= 2) return style <= 10;
  }
  const double slant = std::tan(std::clamp(std::fabs(desc.italicAngle), 0.0, 45.0) * std::numbers::pi / 180);
  // With a cap height of 700, an angle of -12 and a stem of 80, an I 240 wide keeps about 91
  // without its slant. That is below 1.3 * 80 = 104, so the font has no serifs.
  return box(glyphOfCharacter('I')).width() * 1000 - desc.capHeight * slant >
         widestWithoutSerifs * desc.stemWidth;
}

// Lengths are in thousandths of an em. The order matters: hasSerifs reads the stem width, cap
// height and italic angle from desc, so these must be set before the flags.
FontDesc FaceFont::GetFontDesc() const {
  if (values_.fontDesc) return *values_.fontDesc;
  FontDesc desc;
  const double em = face_->unitsPerEm();
  // Scaled for the estimate of the stem width: a weight of 400 gives 50 + 6.15 squared, about 88,
  // and 700 gives about 166.
  const double weight = GetWeightClass() / 65.0;
  PS_PrivateRec hints;
  // Despite its name, standard_height is where FreeType keeps StdVW, the width of the vertical
  // stems.
  const bool hasStemHint = FT_Get_PS_Font_Private(face_->get(), &hints) == 0 && hints.standard_height[0] > 0;
  /* Without a hint, the stem width is estimated from the weight class. */
  desc.stemWidth = hasStemHint ? hints.standard_height[0] : 50 + weight * weight;
  // Measures the top of a letter for fonts whose OS/2 table gives no height. Since y grows
  // downward in a box, a top at -0.7 means a height of 700.
  auto height = [&](char32_t letter) { return -box(glyphOfCharacter(letter)).y0 * 1000; };
  const TT_OS2* os2 = os2Of(face_->get());
  // sCapHeight and sxHeight were added in version 2 of the table. A value of 0 there is taken as
  // missing, and the letter is measured.
  const bool hasHeights = os2 && os2->version >= 2;
  desc.capHeight = hasHeights && os2->sCapHeight ? os2->sCapHeight * 1000 / em : height('H');
  desc.xHeight = hasHeights && os2->sxHeight ? os2->sxHeight * 1000 / em : height('x');
  if (const auto* post = static_cast<const TT_Postscript*>(FT_Get_Sfnt_Table(face_->get(), FT_SFNT_POST)))
    desc.italicAngle = static_cast<double>(post->italicAngle) / 65536;
  else if (PS_FontInfoRec info; FT_Get_PS_Font_Info(face_->get(), &info) == 0)
    desc.italicAngle = static_cast<double>(info.italic_angle);
  const bool isText = glyphOfCharacter('A') != 0 && !hasSymbolCodesOnly();
  if (FT_IS_FIXED_WIDTH(face_->get())) desc.flags |= fixedPitch;
  if (isText && hasSerifs(desc)) desc.flags |= serif;
  if (os2 && os2->sFamilyClass >> 8 == 10) desc.flags |= script;
  desc.flags |= isText ? nonsymbolic : symbolic;
  if (desc.italicAngle != 0 || GetStyle() & styleItalic) desc.flags |= italic;
  return desc;
}

Rect FaceFont::GetFontBBox() const { return inEms((*face_)->bbox, *face_); }

int FaceFont::GetUnitsPerEm() const { return face_->unitsPerEm(); }

/* ---- Glyphs ---- */

uint32_t FaceFont::GetNumGlyphs() const { return face_->glyphCount(); }

bool FaceFont::hasGlyph(uint32_t glyph) const { return face_->has(glyph); }

std::vector<AvailableCmap> FaceFont::cmaps() const {
  std::vector<AvailableCmap> all;
  for (FT_Int i = 0; i < (*face_)->num_charmaps; ++i) {
    FT_CharMap map = (*face_)->charmaps[i];
    const FT_Long format = FT_Get_CMap_Format(map);
    // The format is negative for a charmap that FreeType has made from glyph names. Such a map is
    // not in the font program, so it is not listed.
    if (format >= 0)
      all.push_back({map->platform_id, map->encoding_id, static_cast<uint16_t>(format),
                     static_cast<uint32_t>(FT_Get_CMap_Language_ID(map))});
  }
  return all;
}

std::string FaceFont::glyphName(uint32_t glyph) const {
  /* In format 1, the 'post' table says that the font has all 258 glyphs of the standard Macintosh order. Some
   * subsets have kept that of the whole font. */
  constexpr FT_Fixed standardOrder = 0x10000;
  constexpr uint32_t standardGlyphs = 258;
  const auto* post = static_cast<const TT_Postscript*>(FT_Get_Sfnt_Table(face_->get(), FT_SFNT_POST));
  // A subset of 100 glyphs with this format would get the first 100 Macintosh names whatever its
  // glyphs show, so no name is better than a wrong one.
  if (post && post->FormatType == standardOrder && GetNumGlyphs() < standardGlyphs) return {};
  char name[128];
  return FT_HAS_GLYPH_NAMES(face_->get()) && FT_Get_Glyph_Name(face_->get(), glyph, name, sizeof name) == 0
             ? name
             : "";
}

std::string FaceFont::GetNthDefaultT1EncGlyphName(uint8_t code) const {
  // The font's custom encoding comes first. The first of these charmaps that the font has decides
  // alone: a code without a glyph in it gives an empty name, and the others are not tried.
  for (FT_Encoding encoding :
       {FT_ENCODING_ADOBE_CUSTOM, FT_ENCODING_ADOBE_STANDARD, FT_ENCODING_ADOBE_EXPERT}) {
    if (FT_Select_Charmap(face_->get(), encoding)) continue;
    const FT_UInt glyph = FT_Get_Char_Index(face_->get(), code);
    return glyph ? glyphName(glyph) : "";
  }
  return {};
}

// Selects the subtable before looking up, because the selected charmap is shared state of the face
// that other lookups change. The first usable subtable with these IDs decides.
uint32_t FaceFont::glyphOfCode(uint16_t platform, uint16_t encoding, uint32_t code) const {
  for (FT_Int i = 0; i < (*face_)->num_charmaps; ++i) {
    FT_CharMap map = (*face_)->charmaps[i];
    if (map->platform_id != platform || map->encoding_id != encoding) continue;
    /* FreeType makes a Unicode cmap from the glyph names of a TrueType font that has none. */
    const bool isMadeUp = FT_Get_CMap_Format(map) < 0 && isTrueType(*face_);
    if (isMadeUp || FT_Set_Charmap(face_->get(), map)) continue;
    const FT_UInt glyph = FT_Get_Char_Index(face_->get(), code);
    if (glyph != 0 || platform != sfnt::windows || encoding != sfnt::windowsSymbol || code > 0xFF)
      return face_->numberOf(glyph);
    // Symbol fonts often place their one-byte codes in the private use area. If 0x41 has no glyph,
    // this tries 0xF041, 0xF141 and 0xF241.
    for (uint32_t symbols : {0xF000, 0xF100, 0xF200})
      if (const FT_UInt symbol = FT_Get_Char_Index(face_->get(), symbols + code))
        return face_->numberOf(symbol);
    return 0;
  }
  return 0;
}

uint32_t FaceFont::glyphOfCharacter(char32_t character) const {
  return FT_Select_Charmap(face_->get(), FT_ENCODING_UNICODE)
             ? 0
             : face_->numberOf(FT_Get_Char_Index(face_->get(), character));
}

/* For a TrueType font, characters are more reliable than glyph names: tries the Unicode cmap, then the
 * Macintosh cmap, then the font's own names. Other fonts try the name first, then the character. */
uint32_t FaceFont::glyphOfName(std::string_view name, bool ownNamesFirst) const {
  if (ownNamesFirst || !isTrueType(*face_))
    if (const uint32_t glyph = face_->glyphOfName(name)) return glyph;
  const char32_t character = unicodeOfGlyphName(name);
  // Asks for the Windows Unicode subtable itself, which leaves out a map made up from glyph names.
  // An unknown name gives character 0, which is skipped, as is a missing twin.
  for (char32_t same : {character, twinOf(character)})
    if (const uint32_t glyph = same ? glyphOfCode(sfnt::windows, sfnt::windowsUnicode, same) : 0)
      return glyph;
  /* An installed symbol font has its own codes in the Macintosh cmap too. An embedded font can be a text font
   * whose producer has labeled its Windows cmap as a symbol one. */
  const bool hasLetterCodes = WasEmbedded() || !hasSymbolCodesOnly();
  if (const uint8_t code = hasLetterCodes ? macRomanCode(character) : uint8_t{0})
    if (const uint32_t glyph = glyphOfCode(sfnt::macintosh, sfnt::macRoman, code)) return glyph;
  // For a TrueType font without ownNamesFirst, this is the first look at its own names. In the
  // other cases it repeats the lookup above, which found nothing.
  if (const uint32_t glyph = face_->glyphOfName(name)) return glyph;
  // The last resort accepts whatever Unicode charmap FreeType can select, including one outside
  // the Windows platform or one made from names.
  for (char32_t same : {character, twinOf(character)})
    if (const uint32_t glyph = same ? glyphOfCharacter(same) : 0) return glyph;
  return 0;
}

char32_t FaceFont::characterOfGlyph(uint32_t glyph) const { return face_->characterOfGlyph(glyph); }

// Glyph numbers of a CID-keyed font are CIDs already; Face::indexOf converts them when a glyph is
// loaded.
uint32_t FaceFont::glyphOfCID(uint32_t cid) const { return cid; }

double FaceFont::width(uint32_t glyph) const {
  // Only Type 1 multiple master fonts take the slower way of loading the whole glyph. In both ways
  // a glyph that cannot be read has the width 0.
  const bool hasMasters = FT_HAS_MULTIPLE_MASTERS(face_->get()) && !FT_IS_SFNT(face_->get());
  FT_Fixed advance = 0;
  if (!hasMasters)
    advance = face_->advance(glyph);
  else if (face_->load(glyph)) /* FT_Get_Advance ignores the design vector */
    advance = (*face_)->glyph->metrics.horiAdvance;
  return static_cast<double>(advance) / face_->unitsPerEm();
}

Rect FaceFont::box(uint32_t glyph) const {
  if (!face_->load(glyph)) return {};
  FT_BBox box;
  // The control box encloses the control points as well as the curves, so it can be larger than
  // the ink, but it needs no search for the extremes of curves.
  FT_Outline_Get_CBox(&(*face_)->glyph->outline, &box);
  return inEms(box, *face_);
}

/* TrueType fonts get the default of Font::verticalOrigin, which spaces their glyphs more evenly. Such
 * fonts define the vertical origin only through side bearings, and those often do not match the outlines. */
Point FaceFont::verticalOrigin(uint32_t glyph) const {
  if (isTrueType(*face_) || !FT_HAS_VERTICAL(face_->get()) || !face_->load(glyph))
    return Font::verticalOrigin(glyph);
  const FT_Glyph_Metrics& metrics = (*face_)->glyph->metrics;
  // A blank glyph has no top edge from which to measure the origin.
  if (metrics.height == 0) return Font::verticalOrigin(glyph);
  const double em = face_->unitsPerEm();
  // Both pairs of bearings lead to the same corner of the glyph, so combining them gives the
  // vertical origin relative to the horizontal one. With 1000 units, bearings X of 50 and -450
  // give 0.5, and bearings Y of 800 and 80 give -0.88, which is above the baseline.
  return {static_cast<double>(metrics.horiBearingX - metrics.vertBearingX) / em,
          -static_cast<double>(metrics.horiBearingY + metrics.vertBearingY) / em};
}

bool FaceFont::outline(uint32_t glyph, Path& out) {
  if (!face_->load(glyph) || (*face_)->glyph->format != FT_GLYPH_FORMAT_OUTLINE) return false;
  // Changes the outline in the glyph slot. That does not add up over calls, because each load
  // fills the slot anew; box and width also load anew and so report the glyph without this growth.
  if (values_.emboldened) embolden((*face_)->glyph->outline, face_->unitsPerEm());
  static constexpr FT_Outline_Funcs functions = {
      Drawing::move, Drawing::line, Drawing::conic, Drawing::cubic, 0, 0};
  Drawing drawing{out, 1.0 / face_->unitsPerEm(), {}};
  const bool drawn = FT_Outline_Decompose(&(*face_)->glyph->outline, &functions, &drawing) == 0;
  // Ends the last contour, which no later move closes. If decomposing failed, `out` may still have
  // received part of the glyph.
  drawing.close();
  return drawn;
}

const Layout& FaceFont::layout() const { return face_->layout(); }

/* ---- Multiple masters ---- */

uint32_t FaceFont::GetNumDesignAxes() const {
  // FreeType answers this only for Adobe multiple master fonts, so a TrueType variable font
  // reports no axes here.
  FT_Multi_Master masters;
  return FT_Get_Multi_Master(face_->get(), &masters) ? 0 : masters.num_axis;
}

std::vector<float> FaceFont::GetDefaultDesignVector() const {
  std::vector<float> coordinates;
  FT_MM_Var* masters = nullptr;
  if (GetNumDesignAxes() == 0 || FT_Get_MM_Var(face_->get(), &masters)) return coordinates;
  for (FT_UInt i = 0; i < masters->num_axis; ++i)
    coordinates.push_back(static_cast<float>(masters->axis[i].def) / 65536);
  // The record was allocated by the FreeType library of the face and must be freed through the
  // same one, which the glyph slot points to.
  FT_Done_MM_Var((*face_)->glyph->library, masters);
  return coordinates;
}

FontRef FaceFont::withDesign(std::span<const float> coordinates) const {
  // Opens a second face on a copy of the program, since setting a design on the shared face would
  // change this font and everything else that uses it.
  const auto face = GetNumDesignAxes() == 0 ? nullptr : Face::open(face_->program(), face_->index);
  if (!face) return {};
  std::vector<FT_Long> design;
  // The limits keep the value within what 16.16 fixed-point numbers can hold. The cast drops
  // fractions, so 350.7 becomes 350.
  for (float coordinate : coordinates)
    design.push_back(static_cast<FT_Long>(std::clamp(coordinate, -32000.0f, 32000.0f)));
  /* FreeType returns -1 when the face already has this design, as a new one does if it is the default. */
  const FT_Error error =
      FT_Set_MM_Design_Coordinates(face->get(), static_cast<FT_UInt>(design.size()), design.data());
  if (error && error != -1) return {};
  // Makes program() return nothing for the new font, because the bytes alone would draw the
  // default design.
  face->redesigned = true;
  return TAVMake<FaceFont>(face, values_);
}

std::span<const uint8_t> FaceFont::program() const {
  // An empty span says that the program does not draw what this font draws. withDesign reads the
  // face's program directly, so it also works on a font that already has another design.
  return face_->redesigned || values_.emboldened ? std::span<const uint8_t>() : face_->program();
}
int FaceFont::programIndex() const { return face_->index; }

}  // namespace tovk::gv
