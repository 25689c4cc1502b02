/*
 * Works out which script a font is written in and converts its codes to Unicode or to the code
 * page of a script. The script is determined once and stored in the font; PDFontGetScriptCode
 * gives it to clients with kScriptRoman as the lowest value. PDFontXlateToScript uses that number
 * to choose the way through the ToUnicode CMap, a CJK collection or the tables of the encoding
 * record.
 */
#include "fonts/encodings/scripts.h"

#include <algorithm>

#include "fonts/codes/font_cmaps.h"
#include "fonts/codes/translation.h"
#include "fonts/encodings/encoding_record.h"
#include "fonts/encodings/font_text.h"
#include "fonts/realization/queries.h"
#include "support/text/host_encodings.h"
#include "support/text/unicode.h"

namespace tovk {
namespace {

struct LanguageScript {
  std::string_view language;
  int32_t script;
};
/* ISO 639 language codes, with the numbers of their scripts (see the enum Script). */
constexpr LanguageScript languages[] = {
    {"ar", 4},  {"be", 7},  {"bg", 7},  {"bn", 13}, {"cs", 29}, {"da", 0},  {"de", 0},  {"el", 6},
    {"en", 0},  {"es", 0},  {"fi", 0},  {"fr", 0},  {"gu", 11}, {"hu", 29}, {"hy", 24}, {"it", 0},
    {"iw", 5},  {"ja", 1},  {"ka", 23}, {"kn", 16}, {"ko", 3},  {"lo", 22}, {"ml", 17}, {"mn", 27},
    {"nl", 0},  {"no", 0},  {"or", 12}, {"pl", 29}, {"pt", 0},  {"ro", 29}, {"ru", 7},  {"sh", 7},
    {"si", 18}, {"sk", 29}, {"sl", 29}, {"sr", 7},  {"sv", 0},  {"ta", 14}, {"te", 15}, {"th", 21},
    {"uk", 7},  {"uz", 8},  {"vi", 30}, {"zh", 2}};

int32_t determineScript(PDFont font) {
  if (const auto script = PDFontGetCIDScript(font); script && font->isType0()) return *script;
  // A simple font with a predefined encoding is Roman, and its ToUnicode CMap is not read.
  if (!font->isType0() && font->encodingIndex >= 0 && font->encodingIndex < kPDFirstCustomEncoding)
    return kScriptRoman;
  const bool hasToUnicode = PDFontHasToUnicode(font);
  if (hasToUnicode) {
    // Called for its side effect: reading the CMap sets font->toUnicodeScript.
    PDFontAcquireToUnicodeRec(font);
    // A result of kScriptRoman does not settle the matter, and the search goes on.
    if (font->toUnicodeScript > kScriptRoman) return font->toUnicodeScript;
  }
  if (const auto script = PDFontGetRealizedWritingScript(font)) return *script;
  // A language that the table lacks ends the search with kScriptNone, even for a font with
  // ToUnicode.
  if (const BXAtom language = PDFontGetLangAtom(font); language != BXAtomNull)
    return ISO639ToScript(atomText(language));
  return hasToUnicode ? kScriptUnicode : kScriptNone;
}

String throughCollection(PDFont font, const CJKCollection& collection, CIDTarget target,
                         std::string_view codes) {
  const CMapRef texts = PDCMapAcquireForCollection(collection.name, target);
  // Raises where throughCIDs would return empty text.
  require(texts != nullptr, err::resourceMissing);
  return PDXlateWithTwoConverters(PDFontAcquireEncodingRec(font).reader, texts, codes);
}

/* Converts codes to the code page of `script`, which is the font's own writing system. For fonts without
 * ToUnicode. */
String hostText(PDFont font, int32_t script, std::string_view codes) {
  if (const CJKCollection* collection = findCJKCollectionOfScript(script))
    return throughCollection(font, *collection, CIDTarget::host, codes);
  // Codes of the remaining scripts are taken to be in the code page of that script already.
  return script == kScriptRoman ? hostTextOfCodes(font, codes) : String(codes);
}

String16 unicodeText(PDFont font, int32_t script, std::string_view codes) {
  if (PDFontHasToUnicode(font)) return unicodeOfCodes(font, codes);
  if (const CJKCollection* collection = findCJKCollectionOfScript(script))
    return readUnicode(throughCollection(font, *collection, CIDTarget::unicode, codes), kBXTextUTF16BE);
  return fromHostEncoding(FontScriptToHostEncoding(script), hostText(font, script, codes));
}

String textInScript(PDFont font, int32_t target, std::string_view codes) {
  const int32_t own = PDFontGetScriptCode(font);
  if (target == kScriptUnicode) {
    const String16 text = unicodeText(font, own, codes);
    // The bytes are in the machine's own order, unlike those of PDFontXlateToUCS, which are
    // big-endian.
    return String(reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t));
  }
  if (PDFontHasToUnicode(font))
    return toHostEncoding(FontScriptToHostEncoding(target), unicodeOfCodes(font, codes));
  // Without ToUnicode there is no way into a script other than the font's own.
  require(target == own);
  return hostText(font, own, codes);
}

}  // namespace

// Only the first two characters count, so ja-JP gives 1 just as ja does; an empty or unlisted
// language gives kScriptNone.
int32_t ISO639ToScript(std::string_view language) {
  const auto* found = std::ranges::find(languages, language.substr(0, 2), &LanguageScript::language);
  return found == std::end(languages) ? kScriptNone : found->script;
}

int32_t PDFontDetectScript(PDFont font) {
  if (!font) return kScriptNone;
  // If determineScript raises, nothing is stored and the next call tries again.
  if (font->script == scriptNotDetermined) font->script = determineScript(font);
  return font->script;
}

int32_t PDFontGetScriptCode(PDFont font) {
  return edge([&] { return font ? std::max<int32_t>(PDFontDetectScript(&checked(font)), kScriptRoman) : 0; });
}

int32_t PDFontXlateToScript(PDFont font, int32_t script, const uint8_t* codes, int32_t length, uint8_t* out,
                            int32_t size) {
  return edge([&] {
    require(script >= 0 && length >= 0 && (codes || length == 0));
    const String text = textInScript(&checked(font), script,
                                     {reinterpret_cast<const char*>(codes), static_cast<size_t>(length)});
    // A short buffer raises instead of cutting the text. A null `out` only asks for the size.
    require(!out || std::ssize(text) <= size);
    if (out) std::copy(text.begin(), text.end(), out);
    return checkedCast<int32_t>(text.size());
  });
}

}  // namespace tovk
