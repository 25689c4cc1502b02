/*
 * Goes back from glyphs to the codes or characters that produce them. Translator first asks the
 * font for a glyph's character and the encoding for its code; if that gives nothing, it may search
 * a table that collectCodes fills once by trying codes. NewGlyphAccess instead reads the font's
 * substitutions backward.
 */
#include "platform/fonts/glyph_text.h"

namespace tovk::gv {

TAVRef<Translator> Translator::make(const EncodingRef& encoding, const FontRef& font) {
  return encoding ? TAVMake<Translator>(encoding, font) : TAVRef<Translator>();
}

/* Builds the map from glyph to code by trying all one-byte and two-byte codes. */
void Translator::collectCodes() {
  for (int first = 0; first < 256; ++first) {
    std::string code(1, static_cast<char>(first));
    size_t length = 0;
    const uint32_t glyph = encoding->glyph(*font, code, length);
    // Codes are tried in ascending order and try_emplace keeps the first, so a glyph reachable by
    // several codes gets the lowest.
    if (glyph != 0 && length == 1) codes_.try_emplace(glyph, code);
    code += '\0';
    // The added zero byte tests whether `first` begins a two-byte code; if not, the 256 second
    // bytes are skipped.
    encoding->glyph(*font, code, length);
    for (int second = 0; length == 2 && second < 256; ++second) {
      code[1] = static_cast<char>(second);
      size_t taken;
      if (const uint32_t shown = encoding->glyph(*font, code, taken); shown != 0 && taken == 2)
        codes_.try_emplace(shown, code);
    }
  }
  // Glyph 0 gets an empty code. This also keeps the table from being empty, so a fruitless search
  // is not repeated.
  codes_.try_emplace(0);
}

std::string Translator::TranslateGlyphID(uint32_t glyph) {
  if (!font) return {};
  const bool isOwn = encoding->GetWhichPreDefined() == predefinedOwn + 1;
  const char32_t character = isOwn ? 0 : font->characterOfGlyph(glyph);
  if (const std::string code = character == 0 ? "" : encoding->code(character); !code.empty()) return code;
  if (encoding->GetWhichPreDefined() > predefinedOwn + 1) return {};
  if (codes_.empty()) collectCodes();
  const auto found = codes_.find(glyph);
  return found == codes_.end() ? std::string() : found->second;
}

std::string Translator::TranslateEncoding(const EncodingRef& from, std::string_view text) const {
  std::string result;
  for (size_t length; from && !text.empty(); text.remove_prefix(length)) {
    const char32_t character = from->character(text, length);
    const std::string code = character == 0 ? std::string() : encoding->code(character);
    // One character without a code discards the whole result, so callers never get partly
    // converted text.
    if (length == 0 || code.empty()) return {};
    result += code;
  }
  return result;
}

std::vector<AccessPath> NewGlyphAccess(const FontRef& font, uint32_t glyph) {
  std::vector<AccessPath> paths;
  if (!font) return paths;
  for (const Layout::Substitution& s : font->layout().substitutions()) {
    if (s.to.size() != 1 || s.to[0] != glyph) continue;
    AccessPath path{{}, s.feature};
    for (char16_t part : s.from) {
      const char32_t character = font->characterOfGlyph(part);
      // A character above 0xFFFF does not fit in one char16_t. The emptied text makes the check
      // below drop the whole path, as the remaining characters alone would not produce the glyph.
      if (character == 0 || character > 0xFFFF) {
        path.text.clear();
        break;
      }
      path.text += static_cast<char16_t>(character);
    }
    if (!path.text.empty()) paths.push_back(std::move(path));
  }
  return paths;
}

}  // namespace tovk::gv
