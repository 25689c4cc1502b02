/*
 * Gathers the traits of a font from several sources, each completing or overriding what came
 * before. The name and flags give a first FontMatchInfo; the script, the system font and last the
 * font descriptor then refine it in place, so the descriptor has the final word on family, stretch
 * and weight. A system font queried on its own has no descriptor step. The finished record is
 * copied out at the length the caller states. The small queries at the end read a system font
 * directly and have a fallback for one without a gvFont.
 */
#include "content/fonts/system/match_info.h"

#include <algorithm>

#include "content/fonts/font.h"
#include "content/fonts/system/font.h"
#include "fonts/encodings/scripts.h"
#include "fonts/matching/cjk_fonts.h"
#include "fonts/matching/name_parser.h"
#include "fonts/records/standard_fonts.h"
#include "platform/fonts/described.h"
#include "support/text/host_encodings.h"
#include "support/text/text.h"
#include "support/text/unicode.h"

namespace tovk {
namespace {

// Callers state the size of their record, so the field offsets are part of the interface: 20 bytes
// of numbers, then five atoms of 4 bytes each.
static_assert(sizeof(FontMatchInfo) == 40);

/* The FontStretch names, indexed by OpenType width class (1 to 9) minus 1. */
constexpr BXAtom stretches[] = {atoms::UltraCondensed, atoms::ExtraCondensed, atoms::Condensed,
                                atoms::SemiCondensed,  atoms::Normal,         atoms::SemiExpanded,
                                atoms::Expanded,       atoms::ExtraExpanded,  atoms::UltraExpanded};

/* Indexed by the result of PDFontGetCJKDefaultIndex. */
constexpr Script scriptsOfDefaultFonts[] = {kScriptJapanese,
                                            kScriptJapanese,
                                            kScriptTraditionalChinese,
                                            kScriptTraditionalChinese,
                                            kScriptSimplifiedChinese,
                                            kScriptKorean,
                                            kScriptKorean};

BXAtom atomOrNull(std::string_view text) { return text.empty() ? BXAtomNull : atomFromText(text); }

BXAtom utf8Atom(std::u16string_view text) { return atomOrNull(writeUnicode(text, kBXTextUTF8)); }

// The first hit wins, so the order matters: a fixed-pitch font with serifs is monospace, not
// serif. Sans serif is the answer when no flag or style word tells.
BXAtom genericFamilyOf(uint32_t fontFlags, uint32_t styles) {
  if (fontFlags & kPDFontFixedPitch || styles & nameMonospace) return atoms::monospace;
  if (styles & nameSymbol) return atoms::Symbol;
  if (fontFlags & kPDFontScript || styles & nameScript) return atoms::cursive;
  return fontFlags & kPDFontSerif || styles & nameSerif ? atoms::serif : atoms::sans_serif;
}

// Works from the PostScript name, or the plain name if there is none. A subset tag is removed
// before parsing, since its letters would otherwise end up in the family. The script stays
// kScriptNone for the later steps to fill. `parsed.width` must be 1 to 9, as it indexes
// `stretches`: 5 gives Normal.
FontMatchInfo infoOfAttributes(const PDEFontAttrs& attrs) {
  const std::string_view name = atomText(attrs.psName != BXAtomNull ? attrs.psName : attrs.name);
  const ParsedFontName parsed = FontNameParse(FontNameHasSubsetTag(name).value_or(name));
  const BXAtom genericFamily = genericFamilyOf(attrs.flags, parsed.styles);
  return {.size = sizeof(FontMatchInfo),
          .weight = parsed.weight,
          .pitch = genericFamily == atoms::monospace ? kFontPitchFixed : kFontPitchVariable,
          .italic = attrs.flags & kPDFontItalic || parsed.styles & (nameSlanted | nameOblique | nameItalic),
          .smallCaps = attrs.flags & kPDFontSmallCap || parsed.styles & nameSmallCaps,
          .script = kScriptNone,
          .stretch = stretches[parsed.width - 1],
          .fontType = attrs.type == atoms::Type0 ? attrs.cidFontType : attrs.type,
          .genericFamily = genericFamily,
          .family = atomOrNull(parsed.family),
          .shortFamily = atomOrNull(parsed.shortFamily)};
}

int32_t scriptOf(const PDEFontRec& font) {
  int32_t script = kScriptNone;
  // Damage met during detection leaves the script at kScriptNone, so the tests by name below still
  // run.
  unlessDamaged([&] { script = PDFontDetectScript(PDFontFromKelObj(font.kelObj())); });
  if (script != kScriptNone) return script;
  // A standard font that is not Latin falls through to the CJK names.
  if (const int standard = PDFontGetBase14Index(font.name());
      standard >= 0 && standardFonts()[static_cast<size_t>(standard)].isLatin())
    return kScriptRoman;
  const int index = PDFontGetCJKDefaultIndex(font.name());
  return index < 0 ? kScriptNone : scriptsOfDefaultFonts[index];
}

void refineByDescription(const LOGFONTA& description, FontMatchInfo& info) {
  // The high four bits of lfPitchAndFamily hold the family and the low bits the pitch, which must
  // be masked off before comparing.
  constexpr uint8_t familyBits = 0xF0;
  // The character set only fills a gap; a script found earlier is kept.
  if (info.script == kScriptNone) info.script = FontScriptFromHostEncoding(description.lfCharSet);
  switch (description.lfPitchAndFamily & familyBits) {
    // A description without a family clears the guess made from the name, whereas a family not
    // handled here keeps it.
    case 0: info.genericFamily = BXAtomNull; break;
    case kLogFontFamilyRoman: info.genericFamily = atoms::serif; break;
    case kLogFontFamilySwiss: info.genericFamily = atoms::sans_serif; break;
    case kLogFontFamilyScript: info.genericFamily = atoms::cursive; break;
    case kLogFontFamilyDecorative: info.genericFamily = atoms::fantasy; break;
    default: break;
  }
}

void refineBySysFont(const PDSysFontRec& font, FontMatchInfo& info) {
  if (!font.gvFont) return;
  // An empty family name keeps the family parsed from the font's name. `shortFamily` is not
  // touched in either case.
  if (const std::string family = font.gvFont->GetFamilyName(); !family.empty())
    info.family = atomFromText(family);
  info.weight = font.gvFont->GetWeightClass();
  info.pitch = kFontPitchFixed;
  const auto description = gv::GetWinLOGFONT(*font.gvFont);
  info.italic = font.gvFont->GetStyle() & gv::styleItalic || (description && info.italic);
  if (description) refineByDescription(*description, info);
}

// Missing entries leave the earlier values alone. FontFamily may be a name or a string; a string
// is PDF text and has to be converted to UTF-8, while a name is taken as it is. Both family fields
// get the same value, with no foundry name split off.
void refineByDescriptor(KelObj descriptor, FontMatchInfo& info) {
  const KelObj family = entryOf(descriptor, atoms::FontFamily);
  if (isName(family)) info.family = info.shortFamily = KelNameValue(family);
  if (isString(family)) {
    const std::string_view bytes = stringBytes(family);
    const TextHolder text(BXTextFromSizedPDText(bytes.data(), checkedCast<int32_t>(bytes.size())));
    info.family = info.shortFamily = utf8Atom(textUnits(text.get()));
  }
  // A name outside the nine in `stretches` clears the stretch instead of keeping the parsed one.
  if (const BXAtom stretch = nameOf(descriptor, atoms::FontStretch); stretch != BXAtomNull)
    info.stretch = std::ranges::count(stretches, stretch) ? stretch : BXAtomNull;
  // The weight is limited to 100 to 900 and rounded down to a hundred: 450 becomes 400, 950
  // becomes 900 and 50 becomes 100.
  if (const auto weight = asNumber(entryOf(descriptor, atoms::FontWeight)))
    info.weight = std::clamp(saturate<int32_t>(*weight), 100, 900) / 100 * 100;
}

void give(FontMatchInfo info, FontMatchInfo* target) {
  // Keeps the caller's size in the copy, so that writing the record does not change that field. A
  // size of 20, for example, covers the fields up to `script`.
  info.size = required(target).size;
  giveRecord(info, target, info.size);
}

/* Returns the menu name in the language of the host encoding if the font has one, else in English. */
std::u16string menuNameOf(const gv::Font& font) {
  const int32_t script = BXScriptFromHostEncoding(hostEncoding());
  std::u16string name;
  // Only a script with a CJK collection has a menu name of its own to ask for. The cast relies on
  // both enumerations using the same numbers for these scripts.
  if (findCJKCollectionOfScript(script))
    name = font.GetPlatformMenuName(static_cast<gv::WritingScript>(script));
  return name.empty() ? font.GetPlatformMenuName(gv::scriptOther) : name;
}

}  // namespace

void PDEFontGetMatchInfo(PDEFont font, FontMatchInfo* info, BXBool lookUpSysFont) {
  edge([&] {
    PDEFontAttrs attrs;
    PDEFontGetAttrs(font, &attrs, sizeof attrs);
    FontMatchInfo found = infoOfAttributes(attrs);
    // Must come before the system font is consulted, because that step supplies a script only
    // where none is known.
    found.script = scriptOf(*font);
    // From strict to loose: the same type and writing mode, then the same type, then the name
    // alone. The first hit ends the search.
    constexpr uint32_t searches[] = {kPDSysFontMatchFontType | kPDSysFontMatchWritingMode,
                                     kPDSysFontMatchFontType, 0};
    PDSysFont sysFont = nullptr;
    for (uint32_t flags : searches)
      if (lookUpSysFont && !sysFont) sysFont = PDFindSysFontForPDEFont(font, flags);
    if (sysFont) refineBySysFont(*sysFont, found);
    refineByDescriptor(PDEFontGetFontDescriptor(*font), found);
    give(found, info);
  });
}

void PDEFontGetMatchInfoNoLookup(PDEFont font, FontMatchInfo* info) {
  PDEFontGetMatchInfo(font, info, false);
}

void PDSysFontGetMatchInfo(PDSysFont font, FontMatchInfo* info) {
  edge([&] {
    // The script is still unknown here, so it can only come from the system font's LOGFONT.
    FontMatchInfo found = infoOfAttributes(PDSysFontComputeSummary(checked(font)));
    refineBySysFont(*font, found);
    give(found, info);
  });
}

int32_t PDSysFontGetScriptCode(PDSysFont font) {
  return edge([&]() -> int32_t { return checked(font).gvFont ? font->gvFont->GetWritingScript() : 0; });
}

BXAtom PDSysFontGetFamilyAtom(PDSysFont font) {
  return edge([&] {
    // Tries the family name, then the full name; if both are empty or there is no gvFont, the
    // family is parsed from the listed name.
    if (const gv::FontRef& gvFont = checked(font).gvFont)
      for (const std::string& name : {gvFont->GetFamilyName(), gvFont->GetFullName()})
        if (!name.empty()) return atomFromText(name);
    return atomOrNull(FontNameParse(atomText(font->name)).family);
  });
}

void PDSysFontGetMenuName(PDSysFont font, BXText text) {
  edge([&] {
    // Emptied first, so that a font without a gvFont leaves no old text behind.
    BXTextMakeEmpty(text);
    if (checked(font).gvFont) setTextUnits(text, String16(menuNameOf(*font->gvFont)));
  });
}

void PDSysFontGetFullName(PDSysFont font, BXText text) {
  edge([&] {
    BXTextMakeEmpty(text);
    if (checked(font).gvFont) setTextUnits(text, String16(font->gvFont->nativeFullName()));
  });
}

uint16_t PDSysFontGetStyleBits(PDSysFont font) {
  return edge([&] {
    const int style = checked(font).gvFont ? font->gvFont->GetStyle() : 0;
    // Translates bit by bit, so the result does not depend on the values of the gv style bits.
    return static_cast<uint16_t>((style & gv::styleBold ? kSysFontBold : 0) |
                                 (style & gv::styleItalic ? kSysFontItalic : 0));
  });
}

}  // namespace tovk
