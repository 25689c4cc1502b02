/*
 * Converts strings of font codes to Unicode, to the host encoding or to PDFDocEncoding. Unicode
 * text comes from the ToUnicode CMap if the font has one, else from the CIDs of a Type 0 font or
 * the toPDFDoc table of a simple font. Host text takes a direct table where one fits and otherwise
 * goes through that Unicode text. The exported string functions check their arguments, convert
 * into a temporary string and copy it out with handOut.
 */
#include "fonts/encodings/font_text.h"

#include <algorithm>

#include "fonts/codes/collections.h"
#include "fonts/codes/font_cmaps.h"
#include "fonts/codes/translation.h"
#include "fonts/encodings/encoding_record.h"
#include "fonts/realization/substitutes.h"
#include "fonts/records/widths.h"
#include "support/geometry/fixed.h"
#include "support/strings.h"
#include "support/text/glyph_names.h"
#include "support/text/host_encodings.h"
#include "support/text/pdf_doc_encoding.h"

namespace tovk {
namespace {

// A negative length must be refused before the cast, which would turn it into a huge size. Null
// codes pass only with length 0.
std::string_view checkedCodes(const uint8_t* codes, int32_t length) {
  require(length >= 0 && (codes || length == 0));
  return {reinterpret_cast<const char*>(codes), static_cast<size_t>(length)};
}

/* Copies as much as fits into `out` and returns the count. Without a buffer, returns the size needed. */
int32_t handOut(std::string_view bytes, uint8_t* out, int32_t size) {
  if (!out || size <= 0) return checkedCast<int32_t>(bytes.size());
  // Ten bytes for a buffer of 4 return 4, so a result equal to `size` can mean that text was cut.
  // No terminator is added.
  return static_cast<int32_t>(bytes.copy(reinterpret_cast<char*>(out), static_cast<size_t>(size)));
}

String translated(const CodeTable& table, std::string_view codes) {
  String result(codes);
  for (char& code : result) {
    const uint16_t found = table[static_cast<uint8_t>(code)];
    // The space keeps the result as long as the input, which callers that write `count` bytes rely
    // on.
    code = found == kPDUnmappedCode ? ' ' : static_cast<char>(found);
  }
  return result;
}

/* Translates codes to CIDs, and those with `texts`; empty if `texts` is null. */
String throughCIDs(PDFont font, std::string_view codes, const CMapRef& texts) {
  const PDCodeReader& reader = PDFontAcquireEncodingRec(font).reader;
  return texts ? PDXlateWithTwoConverters(reader, texts, codes) : String();
}

// The bytes 20 AC give U+20AC; an odd last byte is dropped.
String16 fromBigEndian(std::string_view bytes) {
  String16 text;
  for (; bytes.size() >= 2; bytes.remove_prefix(2))
    text += static_cast<char16_t>(static_cast<uint8_t>(bytes[0]) << 8 | static_cast<uint8_t>(bytes[1]));
  return text;
}

String toBigEndian(std::u16string_view text) {
  String bytes;
  for (char16_t unit : text) bytes.append({static_cast<char>(unit >> 8), static_cast<char>(unit)});
  return bytes;
}

/* Returns the Unicode character of a PDFDocEncoding code; ligatures are not decomposed. */
char16_t characterOfPDFDocCode(uint8_t code) {
  const char* name = glyphNamesOf(NamedEncoding::pdfDoc)[code];
  // A code without a name is taken as its own character, as the carriage return is.
  return name ? static_cast<char16_t>(unicodeOfGlyphName(name)) : code;
}

/* Null when the codes of the font do not translate into PDFDocEncoding. */
const CodeTable* pdfDocTableOf(PDFont font) {
  const PDFontEncodingRec* record = PDFontGetEncodingRec(font);
  // The toPDFDoc table of the MacExpertEncoding record only repeats each code, so it would give
  // wrong text.
  return record && font->encodingIndex != kPDMacExpertEncoding ? &record->toPDFDoc : nullptr;
}

/* Splits the advance of "fi" or "fl" between its two letters. The f gets its own width and the second
 * letter the rest; if the ligature is narrower than both together, the second letter gets its own width
 * instead. */
void splitLigature(PDFont font, char second, BXFixedPoint advance, HostCharacters& out) {
  const auto& widths = PDFontGetFixedWidths(font);
  const BXFixed fWidth = BXFloatToFixed(widths['f']);
  const BXFixed secondWidth = BXFloatToFixed(widths[static_cast<uint8_t>(second)]);
  // With letter widths of 300 and 250, an advance of 600 splits into 300 and 300, and one of 540
  // into 290 and 250. The 64-bit sum cannot overflow.
  const BXFixed first =
      int64_t{fWidth} + secondWidth <= advance.h ? fWidth : fixedSub(advance.h, secondWidth);
  out.codes.append({'f', second});
  out.advances.push_back({first, advance.v});
  out.advances.push_back({fixedSub(advance.h, first), advance.v});
}

}  // namespace

String16 unicodeOfCodes(PDFont font, std::string_view codes) {
  if (PDFontHasToUnicode(font))
    return fromBigEndian(PDXlateWithConverter(PDFontAcquireToUnicodeRec(font).reader, codes));
  if (font->isType0()) return fromBigEndian(throughCIDs(font, codes, unicodeOfCIDs(font)));
  String16 text;
  // Fonts with a built-in encoding or MacExpertEncoding have no table here and give empty text. An
  // unmapped code comes out as a space.
  if (const CodeTable* table = pdfDocTableOf(font))
    for (char code : translated(*table, codes)) text += characterOfPDFDocCode(static_cast<uint8_t>(code));
  return text;
}

CMapRef unicodeOfCIDs(PDFont font) {
  CMapRef texts = PDCMapAcquireForCollection(font->glyphFont().cidSystemInfo, CIDTarget::unicode);
  // The glyph order of a core font says nothing about an embedded program, so it is tried only for
  // a font that is not embedded.
  return texts || PDFontCheckEmbedded(font) ? texts : charactersOfCoreFont(font);
}

String hostTextOfCodes(PDFont font, std::string_view codes) {
  const BXAtom collection = font->glyphFont().cidSystemInfo;
  // The toHost table holds codes of code page 1252, so it serves a simple font only while the host
  // encoding is 0. A Type 0 font needs a known collection. ToUnicode overrides both, and the text
  // then goes through Unicode.
  const bool hasHostCodes = font->isType0() ? findCJKCollection(collection) != nullptr : hostEncoding() == 0;
  if (PDFontHasToUnicode(font) || !hasHostCodes)
    return toHostEncoding(hostEncoding(), unicodeOfCodes(font, codes));
  if (font->isType0())
    return throughCIDs(font, codes, PDCMapAcquireForCollection(collection, CIDTarget::host));
  const PDFontEncodingRec* record = PDFontGetEncodingRec(font);
  return record ? translated(record->toHost, codes) : String();
}

void PDFontXlateStringToPDFDoc(PDFont font, const uint8_t* codes, uint8_t* out, int32_t count) {
  const PDFontEncodingRec* record = PDFontGetEncodingRec(font);
  require(record != nullptr);
  // The text is converted in a string of its own, so `out` may be the same buffer as `codes`.
  handOut(translated(record->toPDFDoc, checkedCodes(codes, count)), out, count);
}

std::optional<HostCharacters> PDFontXlateToHostWithPositions(PDFont font, std::string_view codes,
                                                             std::span<const BXFixedPoint> advances) {
  const PDFontEncodingRec* record = font->isType0() ? nullptr : PDFontGetEncodingRec(font);
  if (!record) return std::nullopt;
  require(advances.size() >= codes.size());
  HostCharacters out;
  for (size_t i = 0; i < codes.size(); ++i) {
    const auto code = static_cast<uint8_t>(codes[i]);
    const std::string_view name = viewOf(record->glyphNames[code]);
    // A host code for the ligature itself is preferred; only an unmapped ligature is split.
    if (record->toHost[code] != kPDUnmappedCode) {
      out.codes += static_cast<char>(record->toHost[code]);
    } else if (name == "fi" || name == "fl") {
      splitLigature(font, name[1], advances[i], out);
      // splitLigature has already added two advances for its two letters; going on would add a
      // third and break the match with `codes`.
      continue;
    } else {
      out.codes += name == "fraction" ? '/' : ' ';
      out.unmapped |= name != "fraction";
    }
    out.advances.push_back(advances[i]);
  }
  return out;
}

int32_t PDFontXlateToUCSFromPDFDoc(PDFont font, const uint8_t* codes, int32_t length, uint8_t* out,
                                   int32_t size) {
  return edge([&] {
    // On this path the result can be negative, as PDFontXlateToUCS reports a short buffer that
    // way.
    if (checked(font).isType0() || PDFontHasToUnicode(font))
      return PDFontXlateToUCS(font, codes, length, out, size);
    const CodeTable* table = pdfDocTableOf(font);
    if (!table || !out || size < 1) return 0;
    String text(checkedCodes(codes, length));
    for (char& code : text)
      if (const uint16_t found = (*table)[static_cast<uint8_t>(code)]; found != kPDUnmappedCode)
        code = static_cast<char>(found);
    return handOut(toBigEndian(fromPDFDocEncoding(text)), out, size);
  });
}

}  // namespace tovk

using namespace tovk;

BXBool PDFontXlateString(PDFont font, const uint8_t* codes, uint8_t* out, int32_t count) {
  return edge([&]() -> BXBool {
    require(out || count == 0);
    const PDFontEncodingRec* record = PDFontGetEncodingRec(&checked(font));
    if (record) handOut(translated(record->toHost, checkedCodes(codes, count)), out, count);
    return record != nullptr;
  });
}

void PDFontXlateWidths(PDFont font, const int16_t* widths, int16_t* out) {
  edge([&] {
    require(widths && out);
    const PDFontEncodingRec* record = PDFontGetEncodingRec(&checked(font));
    // A separate array lets `out` be the same as `widths`, and leaves 0 for host codes that no
    // used code maps to.
    std::array<int16_t, 256> result = {};
    for (uint16_t code = 0; code < 256; ++code) {
      const uint16_t host = record ? record->toHost[code] : code;
      /* Two codes may map to one host code. Skip a code with width 0, so that it cannot overwrite the
       * width of the other. */
      const bool isUsed = widths[code] != 0;
      if (host != kPDUnmappedCode && isUsed) result[host] = widths[code];
    }
    std::copy(result.begin(), result.end(), out);
  });
}

int32_t PDFontXlateToHost(PDFont font, const uint8_t* codes, int32_t length, uint8_t* out, int32_t size) {
  return edge(
      [&] { return handOut(hostTextOfCodes(&checked(font), checkedCodes(codes, length)), out, size); });
}

int32_t PDFontXlateToUCS(PDFont font, const uint8_t* codes, int32_t length, uint8_t* out, int32_t size) {
  return edge([&] {
    const String text = toBigEndian(unicodeOfCodes(&checked(font), checkedCodes(codes, length)));
    // With 10 bytes of text and a buffer of 4, a font with ToUnicode gets -10 and another font 4.
    // Without a buffer both get 10.
    const int32_t count = handOut(text, out, size), needed = checkedCast<int32_t>(text.size());
    /* ToUnicode may give a code any number of characters, so the caller is told what size to try next. */
    return count < needed && PDFontHasToUnicode(font) ? -needed : count;
  });
}
