#include "fonts/records/font.h"

#include <algorithm>

#include "fonts/codes/collections.h"
#include "fonts/realization/realized_font.h"
#include "fonts/records/doc_resources.h"
#include "fonts/records/metrics.h"
#include "fonts/records/problems.h"
#include "fonts/records/program.h"
#include "fonts/records/type3.h"
#include "objects/names.h"
#include "objects/type_tests.h"
#include "support/strings.h"
#include "support/thread_block.h"

using namespace tovk;

PDFontRec::PDFontRec(PDDoc owner, KelObj dictionary) : doc(owner), fontDict(dictionary) {}

PDFontRec::~PDFontRec() {
  if (realized) PDRealizedFontRelease(realized->handle);
  if (PDFontState* state = block().pdFonts) state->fonts.erase(this);
}

namespace tovk {
namespace {

constexpr size_t subsetTagLength = 7;

std::string_view taggedName(KelObj dictionary, BXAtom key) {
  const KelObj name = entryOf(dictionary, key, KelTypeName);
  const std::string_view text = isNull(name) ? std::string_view() : KelNameGetString(name);
  return hasSubsetTag(text) ? text : std::string_view();
}

}  // namespace

void PDFontValidate(PDFont font) {
  require(threadBlock && block().pdFonts && block().pdFonts->fonts.contains(font));
}

PDFontRec& checked(PDFont font) {
  PDFontValidate(font);
  return *font;
}

PDFont PDFontGetDescendant(PDFont font, size_t index) {
  require(index < font->descendants.size());
  return font->descendants[index];
}

int16_t PDFontGetWMode(PDFont font) {
  return edge([&] { return checked(font).wMode; });
}

uint8_t PDFontGetStyleBits(PDFont font) {
  return edge([&] { return checked(font).styleBits; });
}

int16_t PDFontGetDescendantCount(PDFont font) {
  return edge([&] { return static_cast<int16_t>(checked(font).descendants.size()); });
}

std::optional<int32_t> PDFontGetCIDScript(PDFont font) {
  const Script script = PDCJKCollectionGetScript(font->cidSystemInfo);
  return script == kScriptRoman ? std::nullopt : std::optional<int32_t>(script);
}

KelObj PDFontGetFontDescriptor(PDFont font) {
  const KelObj own = entryOf(font->fontDict, atoms::FontDescriptor);
  return isNull(own) ? entryOf(font->glyphFont().fontDict, atoms::FontDescriptor) : own;
}

BXAtom PDFontGetEncodingNameAtom(PDFont font) {
  const BXAtom name = nameOf(font->fontDict, atoms::Encoding);
  return name == BXAtomNull ? atoms::empty : name;
}

bool PDFontHasEmbeddedCMap(PDFont font) {
  return font->isType0() && isStream(entryOf(font->fontDict, atoms::Encoding));
}

bool PDFontHasToUnicode(PDFont font) { return !isNull(entryOf(font->fontDict, atoms::ToUnicode)); }

BXAtom PDFontGetLangAtom(PDFont font) {
  return nameOf(PDFontGetFontDescriptor(&font->glyphFont()), atoms::Lang);
}

bool PDFontCheckEmbedded(PDFont font) {
  if (font->charSet == kPDStandardRomanCharSet && PDFontEmbeddedFlagIsSet(font)) return false;
  if (!font->has(kFontKnownEmbedded) && !font->has(kFontKnownNotEmbedded))
    font->set(isNull(fontProgramStream(font)) ? kFontKnownNotEmbedded : kFontKnownEmbedded);
  return font->has(kFontKnownEmbedded);
}

bool PDFontSetEmbeddedFlag(PDFont font, bool ignored) {
  const bool before = PDFontEmbeddedFlagIsSet(font);
  font->set(kFontProgramIgnored, ignored);
  return before;
}

void PDFontMarkSubstitutionFailed(PDFont font, uint8_t code) {
  PDFontReportError(font, err::cannotFindFont);
  font->substitutionCode = code;
  font->set(kFontSubstitutionFailed, font->charSet != kPDStandardRomanCharSet);
}

bool hasSubsetTag(std::string_view name) {
  return name.size() >= subsetTagLength && name[subsetTagLength - 1] == '+' &&
         std::all_of(name.begin(), name.begin() + subsetTagLength - 1, isUpper);
}

std::string_view withoutSubsetTag(std::string_view name) {
  return hasSubsetTag(name) ? name.substr(subsetTagLength) : name;
}

std::string_view PDFontDictFindSubsetTag(KelObj dictionary) {
  if (isNull(entryOf(dictionary, atoms::BaseFont))) return {};
  if (const std::string_view name = taggedName(dictionary, atoms::BaseFont); !name.empty()) return name;
  const KelObj descendants = entryOf(dictionary, atoms::DescendantFonts);
  if (lengthOf(descendants) > 0) dictionary = KelArrayGet(descendants, 0);
  if (const std::string_view name = taggedName(dictionary, atoms::BaseFont); !name.empty()) return name;
  return taggedName(entryOf(dictionary, atoms::FontDescriptor), atoms::FontName);
}

}  // namespace tovk

KelObj PDFontGetKelObj(PDFont font) {
  return edge([&] { return checked(font).fontDict; });
}

BXAtom PDFontGetSubtype(PDFont font) {
  return edge([&] { return checked(font).subtype; });
}

int32_t PDFontGetCharSet(PDFont font) {
  return edge([&] { return checked(font).charSet; });
}

int32_t PDFontGetEncodingIndex(PDFont font) {
  return edge([&] { return checked(font).encodingIndex; });
}

const char* PDFontGetEncodingName(PDFont font) {
  return edge([&] {
    const BXAtom name = PDFontGetEncodingNameAtom(&checked(font));
    return name == atoms::empty ? nullptr : atomText(name).data();
  });
}

int32_t PDFontGetName(PDFont font, char* buffer, int32_t size) {
  return edge([&] {
    const std::string_view name = checked(font).name();
    if (size > 0) BXstrnzcpy(buffer, name.data(), static_cast<size_t>(size));
    return static_cast<int32_t>(name.size());
  });
}

void PDFontGetBXTextName(PDFont font, BXBool removeTag, BXText text) {
  edge([&] {
    const std::string_view name = removeTag ? withoutSubsetTag(checked(font).name()) : checked(font).name();
    if (!text) return;
    if (BXIsValidUTF8(name.data(), static_cast<int32_t>(name.size())))
      return BXTextSetUnicode(text, name.data(), kBXTextUTF8);
    BXTextSetScriptText(text, name.data(),
                        PDFontGetCIDScript(font).value_or(BXScriptFromHostEncoding(PDGetHostEncoding())));
  });
}

BXBool PDFontIsEmbedded(PDFont font) {
  return edge([&] { return BXBool{PDFontCheckEmbedded(&checked(font))}; });
}

BXBool PDFontWasExtracted(PDFont font) {
  return edge([&] { return BXBool{checked(font).has(kFontProgramRead)}; });
}

BXBool PDFontWasFauxed(PDFont font) {
  return edge([&] { return BXBool{checked(font).has(kFontFauxed)}; });
}

PDFont PDFontGetDescendantInt(PDFont font) {
  return edge([&] { return PDFontGetDescendant(&checked(font), 0); });
}

BXAtom PDFontGetCIDSystemInfo(PDFont font) {
  return edge([&] { return checked(font).cidSystemInfo; });
}

int32_t PDFontGetCIDSystemSupplement(PDFont font) {
  return edge([&] {
    const bool byDescendant = checked(font).descendants.size() == 1 && PDFontGetEncodingName(font);
    const PDFontRec& cidFont = byDescendant ? font->glyphFont() : *font;
    if (!cidFont.isCIDFont()) return 0;
    return asInteger(entryOf(entryOf(cidFont.fontDict, atoms::CIDSystemInfo), atoms::Supplement)).value_or(0);
  });
}
