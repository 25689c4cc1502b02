/* ToUnicode CMaps: writes the CMap of a new font, and translates text with the CMap of any font. */
#include <cstdio>

#include "content/fonts/pending_work.h"
#include "fonts/codes/font_cmaps.h"
#include "fonts/codes/translation.h"
#include "support/strings.h"
#include "support/text/glyph_names.h"
#include "support/text/unicode.h"

namespace tovk {
namespace {

constexpr size_t entriesPerBlock = 100;
constexpr size_t longestText = 64; /* the most UTF-16 units that one code is mapped to */

bool isVerticalForm(char16_t unit) { return unit >= 0xFE10 && unit <= 0xFE48; }

/* Returns the text whose glyphs an OpenType layout feature replaces by `glyph`; empty if there is none. If
 * there are several such texts, that of the feature c2sc (capitals to small capitals) is preferred, then
 * Latin-1 text. */
String16 textByFeatures(const gv::FontRef& font, uint32_t glyph) {
  /* Fonts list ornaments as alternates of the bullet, which is therefore skipped. */
  constexpr char16_t bullet = 0x2022, lastLatin1 = 0xFF;
  String16 chosen;
  for (const gv::AccessPath& path : gv::NewGlyphAccess(font, glyph)) {
    const char16_t first = path.text[0];
    if (isPrivateUse(first) || first == bullet) continue;
    if (path.feature == "c2sc") return String16(path.text);
    if (chosen.empty() || (first <= lastLatin1 && chosen[0] > lastLatin1)) chosen = path.text;
  }
  return chosen;
}

String16 textOfCharacter(char32_t character) {
  String16 text;
  if (character != 0) appendUTF16(text, character);
  return text;
}

/* Returns the character of the glyph that the encoding of a simple font names for a code; 0 for none. */
char32_t namedCharacter(const PDEFontRec& font, uint32_t code) {
  PDSysEncodingRec& encoding = font.sysEncoding->base ? *font.sysEncoding->base : *font.sysEncoding;
  const GlyphNameTable* names = encoding.differences.get();
  if (encoding.baseEncoding != BXAtomNull) names = PDSysEncodingGetGlyphNames(encoding);
  if (needsWinAnsi(*font.source->sysFont, *font.sysEncoding)) names = &glyphNamesOf(NamedEncoding::winAnsi);
  return names ? unicodeOfGlyphName(viewOf((*names)[code])) : 0;
}

/* Returns the text of a CID in one of the standard character collections; empty for any other. */
String16 textOfCID(const CIDSystemInfo& collection, uint16_t cid) {
  if (!collection.isStandardCJK()) return {};
  const String name = String(atomText(collection.registry)) + '-' + String(atomText(collection.ordering));
  const CMapRef texts = PDCMapAcquireForCollection(atomFromText(name), CIDTarget::unicode);
  return texts ? readUnicode(PDXlateWithConverter(texts, codeBytes(cid, 2)), kBXTextUTF16BE) : String16();
}

/* Returns the text of a glyph; empty if the font does not tell. */
String16 textOfGlyph(const PDEFontRec& font, gv::Translator& toUnicode, uint32_t glyph) {
  const String16 direct = readUnicode(toUnicode.TranslateGlyphID(glyph), kBXTextUTF16BE);
  const bool standsIn =
      direct.empty() || isPrivateUse(direct[0]) || (font.wMode == 1 && isVerticalForm(direct[0]));
  const String16 replaced = standsIn ? textByFeatures(toUnicode.font, glyph) : String16();
  return replaced.empty() ? direct : replaced;
}

/* Returns the Unicode text of a code. What the client typed comes first, then what the encoding says, and
 * last what the font says: several characters may share a glyph there, and some have none. */
String16 textOf(const PDEFontRec& font, gv::Translator& toUnicode, const CodeAndGlyph& used) {
  const auto& given = font.source->glyphToUnicode;
  if (const auto found = given.find(used.code); found != given.end()) return found->second;
  if (font.sysEncoding->isUnicode && !convertsText(font))
    return readUnicode(codeBytes(used.code, used.length), kBXTextUTF16BE);
  if (const char32_t named = font.isMultiByte() ? 0 : namedCharacter(font, used.code))
    return textOfCharacter(named);
  String16 text;
  if (used.glyph != 0)
    text = textOfGlyph(font, toUnicode, used.glyph);
  else if (!convertsText(font))
    text = textOfCID(font.sysEncoding->collection, used.cid);
  /* The codes of a symbol font stand for no character. They were typed as letters all the same. */
  return text.empty() && !font.isMultiByte()
             ? textOfCharacter(unicodeOfGlyphName(viewOf(glyphNamesOf(NamedEncoding::winAnsi)[used.code])))
             : text;
}

/* Returns the Unicode text of each glyph; an empty text where none is known. */
Vector<String16> PDEFontGlyphsToUnicode(const PDEFontRec& font, const UsedGlyphs& glyphs) {
  const CGVTranslator toUnicode =
      GVNewTranslator(GVEncodingNewFromPreDefEncoding(predefinedUnicode), font.source->sysFont->gvFont);
  Vector<String16> texts;
  if (!toUnicode) return texts;
  for (const CodeAndGlyph& used : glyphs)
    texts.push_back(textOf(font, *toUnicode, used).substr(0, longestText));
  return texts;
}

String hexString(std::string_view bytes) {
  String text = "<";
  for (char byte : bytes) {
    char digits[3];
    snprintf(digits, sizeof digits, "%02X", static_cast<uint8_t>(byte));
    text += digits;
  }
  return text + ">";
}

String counted(size_t count, std::string_view word) {
  return String(std::to_string(count)) + " " + String(word);
}

/* Returns the codespace ranges of the font's encoding, so that the ToUnicode CMap splits a string into the
 * same codes as the encoding does. */
String codeSpaceOf(const PDEFontRec& font) {
  if (!font.isMultiByte()) return "1 begincodespacerange\n<00> <FF>\n";
  if (PDEFontUsesTwoByteCodes(font)) return "1 begincodespacerange\n<0000> <FFFF>\n";
  const Vector<CMapRange>& ranges = font.reader.cmap()->codeSpace;
  String text = counted(ranges.size(), "begincodespacerange\n");
  for (const CMapRange& range : ranges) {
    const auto end = [&](uint32_t code) { return hexString(codeBytes(code, 4).substr(0, range.length)); };
    text += end(range.low) + " " + end(range.high) + "\n";
  }
  return text;
}

String PDEFontWriteToUnicodeCMap(const PDEFontRec& font, const UsedGlyphs& glyphs,
                                 const Vector<String16>& texts) {
  String cmap =
      "/CIDInit /ProcSet findresource begin\n"
      "12 dict begin\n"
      "begincmap\n"
      "/CIDSystemInfo\n"
      "<< /Registry (Adobe)\n"
      "/Ordering (UCS) /Supplement 0 >> def\n"
      "/CMapName /Adobe-Identity-UCS def\n"
      "/CMapType 2 def\n";
  cmap += codeSpaceOf(font) + "endcodespacerange\n";
  for (size_t first = 0; first < glyphs.size(); first += entriesPerBlock) {
    const size_t end = std::min(first + entriesPerBlock, glyphs.size());
    cmap += counted(end - first, "beginbfchar\n");
    for (size_t i = first; i < end; ++i)
      cmap += hexString(codeBytes(glyphs[i].code, glyphs[i].length)) + " " +
              hexString(writeUnicode(texts[i].empty() ? u"\uFFFD" : texts[i].c_str(), kBXTextUTF16BE)) + "\n";
    cmap += "endbfchar\n";
  }
  return cmap + "endcmap CMapName currentdict /CMap defineresource pop end end\n";
}

const CMapRef& toUnicodeMapOf(PDEFontRec& font) {
  const KelObj stream = entryOf(font.kelObj(), atoms::ToUnicode);
  if (!font.toUnicode) unlessDamaged([&] { font.toUnicode = PDCMapFromKelObj(stream); });
  require(font.toUnicode != nullptr);
  return font.toUnicode;
}

/* The codespace of many ToUnicode CMaps is wrong or missing. So a code of a simple font is always one byte,
 * and one of a Type 0 font is at least as long as in the font's own encoding. */
String translate(const PDEFontRec& font, const CMapRef& cmap, std::string_view codes) {
  const PDCodeReader reader(cmap);
  String unicode;
  while (!codes.empty()) {
    size_t length = 1;
    if (font.isMultiByte()) {
      std::string_view rest = codes;
      CMapCode code;
      reader.next(rest, code);
      length = font.reader.length(codes);
      if (code.kind != CMapKind::undefined) length = std::max<size_t>(length, code.length);
    }
    if (length > codes.size()) length = CMapCodeLength(*cmap, codes); /* the rest may be a code of the map */
    require(length <= codes.size());
    unicode += PDXlateWithConverter(reader, codes.substr(0, length));
    codes.remove_prefix(length);
  }
  return unicode;
}

}  // namespace

void PDEFontMakeToUnicode(PDEFontRec& font, KelObj dict) {
  const KelDoc doc = KelObjGetDoc(dict);
  const UsedGlyphs glyphs = PDEFontCodesUsed(font, doc);
  const Vector<String16> texts = PDEFontGlyphsToUnicode(font, glyphs);
  if (texts.empty()) return;
  KelDictPut(dict, atoms::ToUnicode,
             newCompressedStream(doc, PDEFontWriteToUnicodeCMap(font, glyphs, texts)));
  font.toUnicode.reset();
}

void PDEFontDoToUnicode(PDEFontRec& font, KelObj dict) {
  if (!(font.createFlags & kPDEFontNeedsToUnicode)) return;
  PDEFontMakeToUnicode(font, dict);
  finishWork(font, dict, kPDEFontNeedsToUnicode);
}

}  // namespace tovk

using namespace tovk;

void PDEFontCreateToUnicodeNow(PDEFont font, KelDoc doc) {
  edge([&] {
    if (!doc) doc = checked(font).doc();
    if (checked(font).isComposite() && font->source) {
      for (const FontRef& component : componentsInUse(*font, doc))
        if (!isNull(PDEDocFontCopy(*component, doc))) PDEFontCreateToUnicodeNow(component.get(), doc);
      if (doc == font->doc()) finishWork(*font, font->kelObj(), kPDEFontNeedsToUnicode);
    } else if ((font->createFlags & (kPDEFontNeedsToUnicode | kPDEFontNeedsEmbedding)) ==
               kPDEFontNeedsToUnicode) {
      const KelObj dict = PDEDocFontCopy(*font, doc);
      require(!isNull(dict));
      PDEFontDoToUnicode(*font, dict);
      rereadInDocument(dict);
    }
  });
}

uint32_t PDEFontTranslateGlyphIdsToUnicode(PDEFont font, const void* codes, uint32_t length, void* unicode,
                                           uint32_t size) {
  return edge([&] {
    const CMapRef& cmap = toUnicodeMapOf(checked(font));
    require((codes || length == 0) && (unicode || size == 0));
    const String text = translate(*font, cmap, {static_cast<const char*>(codes), length});
    text.copy(static_cast<char*>(unicode), size);
    return 0u;
  });
}
