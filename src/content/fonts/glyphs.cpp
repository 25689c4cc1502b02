/* Maps between the codes of a font and the glyphs of its system font. */
#include "content/fonts/font_source.h"
#include "support/text/glyph_names.h"
#include "support/text/unicode.h"

namespace tovk {
namespace {

// Replaces a glyph by its form for vertical writing if the instance is vertical. Other glyphs pass
// unchanged.
uint32_t inWritingMode(const gv::FontInstance& instance, uint32_t glyph) {
  return instance.vertical ? instance.font->verticalForm(glyph) : glyph;
}

// The length of an identity code in bytes. A composite font needs four, because its codes also
// select the component font.
size_t glyphIDLength(const PDEFontRec& font) { return font.isComposite() ? 4 : 2; }

/* Records which character the client wrote for a glyph, since several characters may share one glyph. */
void noteCharacter(PDEFontRec& font, const GivenGlyph& given) {
  const gv::Encoding& encoding = *font.source->instance->encoding;
  size_t length = 0;
  char32_t character = encoding.character(given.bytes, length);
  // For a one-byte code without a character, the glyph name in the encoding is tried instead.
  if (character == 0 && given.bytes.size() == 1)
    character = unicodeOfGlyphName(encoding.GetNthName(static_cast<uint8_t>(given.bytes[0])));
  // Must come before the lookup below, which would add an empty entry for the glyph.
  if (character == 0 || given.glyph == 0) return;
  String16& text = font.source->glyphToUnicode[given.glyph];
  // The first character noted for a glyph stays; later ones do not replace it.
  if (text.empty()) appendUTF16(text, character);
}

}  // namespace

// Takes one code off the front of `text` and returns its bytes and glyph. It removes at least one
// byte from a text that is not empty, so callers can loop until nothing is left.
GivenGlyph nextGlyph(const PDEFontRec& font, std::string_view& text) {
  const gv::FontInstance& instance = PDEFontGetFontInstance(font);
  uint32_t glyph = 0;
  size_t length = 0;
  if (font.sysEncoding->isIdentity()) {
    length = std::min(text.size(), glyphIDLength(font));
    // An incomplete code gives glyph 0. With two-byte codes, the bytes 00 41 05 yield glyph 0x41
    // and then glyph 0 for the single byte 05.
    if (length == glyphIDLength(font))
      for (char byte : text.substr(0, length)) glyph = glyph << 8 | static_cast<uint8_t>(byte);
  } else {
    glyph = inWritingMode(instance, instance.GetGlyphID(text, length));
  }
  const GivenGlyph given = {text.substr(0, std::max<size_t>(length, 1)), length == 0 ? 0 : glyph};
  text.remove_prefix(given.bytes.size());
  return given;
}

uint32_t glyphOf(const PDEFontRec& font, const PDEFontCode& code) {
  const bool hasCIDs = font.isMultiByte() && font.source->sysFont->fontKind == PDSysFontKind::cid;
  if (hasCIDs || PDEFontUsesTwoByteCodes(font)) return code.cid;
  std::string_view rest = code.bytes;
  const uint32_t glyph = nextGlyph(font, rest).glyph;
  // Bytes left over mean that this was not exactly one code, so the result is glyph 0.
  return rest.empty() ? glyph : 0;
}

int32_t PDEFontGlyphWidth(const PDEFontRec& font, uint32_t glyph) {
  return saturate<int16_t>(PDEFontGetFontInstance(font).GetWidth(glyph) + 0.5);
}

// Converts text to the codes stored in the file. Where conversion applies, each given code becomes
// a two-byte glyph number, and its character is noted on the way.
String dictionaryCodes(PDEFontRec& font, std::string_view text) {
  require(!font.isComposite());
  if (!convertsText(font)) return String(text);
  String codes;
  while (!text.empty()) {
    const GivenGlyph given = nextGlyph(font, text);
    noteCharacter(font, given);
    codes += codeBytes(given.glyph, 2);
  }
  return codes;
}

String givenCodeOf(const PDEFontRec& font, uint32_t glyph) {
  const gv::FontInstance& instance = PDEFontGetFontInstance(font);
  if (font.sysEncoding->isIdentity()) return codeBytes(inWritingMode(instance, glyph), glyphIDLength(font));
  if (!font.source->translator) return {};
  const std::string code = font.source->translator->TranslateGlyphID(glyph);
  // The translator may know only the vertical form of a glyph, so that is tried second. An empty
  // result means that no code exists.
  return String(code.empty() ? font.source->translator->TranslateGlyphID(inWritingMode(instance, glyph))
                             : code);
}

// Succeeds only for the whole text: one character without a glyph or code gives nullopt. Empty
// text gives an empty string.
std::optional<String> encodeText(const PDEFontRec& font, std::u16string_view characters) {
  const gv::FontInstance& instance = PDEFontGetFontInstance(font);
  String codes;
  for (std::u16string_view rest = characters; !rest.empty();) {
    const char32_t character = BXUTF16Decode(rest);
    const uint32_t glyph = instance.font->glyphOfCharacter(character);
    if (glyph == 0) return std::nullopt;
    // With a Unicode encoding the loop only checks that glyphs exist; the text is written in one
    // piece at the end.
    if (font.sysEncoding->isUnicode) continue;
    const String code = givenCodeOf(font, glyph);
    if (code.empty()) return std::nullopt;
    codes += code;
  }
  return font.sysEncoding->isUnicode ? writeUnicode(characters, kBXTextUTF16BE) : codes;
}

}  // namespace tovk
