/*
 * Finds an installed font to replace a CIDFont, first by variants of its name, then by comparing
 * the PANOSE styles of the known fonts of its character collection. A TrueType result also gets a
 * vertical shift. Separately, fixed lists of names in order of preference supply a fallback font
 * for a collection.
 */
#include "fonts/matching/cjk_fonts.h"

#include <algorithm>
#include <cmath>

#include "fonts/matching/cjk_styles.h"
#include "fonts/matching/font_index.h"
#include "fonts/matching/font_names.h"
#include "fonts/records/metrics.h"
#include "frame/bindings/gv.h"

namespace tovk {
namespace {

struct CJKFallbackLists {
  BXAtom collection;
  // Unused places at the end are null, and firstInstalled skips them.
  std::array<const char*, 6> sansSerif, serif; /* font names, the best first */
};
constexpr CJKFallbackLists fallbackLists[] = {
    {atoms::Adobe_Japan1,
     {"NotoSansCJKjp-Regular", "IPAexGothic", "IPAGothic", "TakaoGothic", "VL-Gothic-Regular", "MS-Gothic"},
     {"NotoSerifCJKjp-Regular", "IPAexMincho", "IPAMincho", "TakaoMincho", "MS-Mincho"}},
    {atoms::Adobe_CNS1, {"NotoSansCJKtc-Regular"}, {"NotoSerifCJKtc-Regular", "UMingTW", "MingLiU"}},
    {atoms::Adobe_GB1, {"NotoSansCJKsc-Regular", "SimHei"}, {"NotoSerifCJKsc-Regular", "UMingCN", "SimSun"}},
    {atoms::Adobe_Korea1,
     {"NotoSansCJKkr-Regular", "NanumGothic", "UnDotum", "Dotum"},
     {"NotoSerifCJKkr-Regular", "NanumMyeongjo", "UnBatang", "Batang"}}};
constexpr const char* fontsForAllCollections[] = {"WenQuanYiZenHei", "WenQuanYiMicroHei",
                                                  "DroidSansFallback"};

const char* firstInstalled(std::span<const char* const> names) {
  for (const char* name : names)
    if (name && findInstalledFont(name)) return name;
  return nullptr;
}

bool hasAllCJKScripts(const gv::Font& font) {
  return font.hasScript(gv::scriptJapanese) && font.hasScript(gv::scriptKorean) &&
         font.hasScript(gv::scriptTraditionalChinese) && font.hasScript(gv::scriptSimplifiedChinese);
}

/* Whether the font has a glyph for a common Big5 character. */
bool readsBig5(const gv::Font& font) {
  constexpr int big5CodePage = 950;
  const CGVEncoding big5 = GVEncodingNewFromCodePage(big5CodePage);
  size_t length = 0;
  // Also false if no encoding for the code page can be made, and then PDFindCJKFontByName refuses
  // the font.
  return big5 && big5->glyph(font, "\xAD\xC5", length) != 0;
}

/* Some Japanese fonts are installed only under a name that ends in a CMap name. */
gv::FontRef findWithCMapSuffix(PDFont cidFont, std::string_view name, bool embeddableOnly) {
  // The pitch decides only the third suffix: a fixed-pitch "X" is tried as "X-83pv-RKSJ-H",
  // "X-90pv-RKSJ-H" and "X-90ms-RKSJ-H".
  const bool fixedPitch = cidFont->descriptorFlags & kPDFontFixedPitch;
  for (const char* suffix : {"-83pv-RKSJ-H", "-90pv-RKSJ-H", fixedPitch ? "-90ms-RKSJ-H" : "-90msp-RKSJ-H"})
    if (gv::FontRef font = PDFindCJKFontByName(String(name) + suffix, embeddableOnly)) return font;
  return {};
}

/* Tries the CIDFont's name as it is, then without a style suffix, then with a CMap name appended. */
CIDFontMatch findByName(PDFont cidFont, bool embeddableOnly) {
  const String name = PDFontNameStripSpaces(cidFont->name());
  // The style stays 0, since a font found under the full name needs no simulated style.
  if (gv::FontRef font = PDFindCJKFontByName(name, embeddableOnly)) return {font, true};
  const StyledName plain = PDFontNameStripStyleSuffix(name);
  gv::FontRef font = plain.style ? PDFindCJKFontByName(plain.name, embeddableOnly) : gv::FontRef();
  if (!font && cidFont->cidSystemInfo == atoms::Adobe_Japan1)
    font = findWithCMapSuffix(cidFont, plain.name, embeddableOnly);
  // The style is returned even without a font, because a font that the caller then finds by PANOSE
  // style must still simulate it.
  return {font, static_cast<bool>(font), plain.style};
}

/* CID-keyed fonts have the top of their glyphs 0.88 em above the baseline, but TrueType fonts vary. Returns
 * how far to raise the glyphs of `match.font` so that they line up, in ems. The top is estimated from the
 * font descriptor or from the font's bounding box. Both may include accents and line spacing, so a large
 * result is not trusted and gives 0. */
double verticalShiftOf(const CIDFontMatch& match, const PDFontMetrics& metrics) {
  constexpr double usualTop = 0.88, largestShift = 0.1;
  const gv::Rect box = match.font->GetFontBBox(); /* y grows downward */
  // With y downward, a box with y0 = -0.80 and height 1 gives -0.80 + 0.88 = 0.08, which raises
  // its top to 0.88. With y0 = -0.70 the result is 0.18, which is over the limit and gives 0. A
  // font found by name uses the descriptor instead: a cidShift of 50 gives -0.05.
  const double shift = match.foundByName ? -metrics.cidShift / 1000.0 : box.y0 + usualTop * box.height();
  return std::abs(shift) <= largestShift ? shift : 0;
}

}  // namespace

// Tries the requested style, then the other style, then the fonts for all collections. An unknown
// collection returns null before any of these. The result is a string constant, which the caller
// must not free.
const char* PDFindCJKFallbackFont(BXAtom collection, BXBool sansSerif) {
  return edge([&]() -> const char* {
    const auto* lists = std::ranges::find(fallbackLists, collection, &CJKFallbackLists::collection);
    if (lists == std::end(fallbackLists)) return nullptr;
    const char* name = firstInstalled(sansSerif ? lists->sansSerif : lists->serif);
    if (!name) name = firstInstalled(sansSerif ? lists->serif : lists->sansSerif);
    return name ? name : firstInstalled(fontsForAllCollections);
  });
}

gv::FontRef findGeneralCJKFont() {
  const char* name = firstInstalled(fontsForAllCollections);
  return name ? findInstalledFont(name) : gv::FontRef();
}

bool GVFontIsEmbeddable(const gv::Font& font) {
  return font.GetPermissions() & gv::mayStandIn && font.HasOutlines();
}

gv::FontRef PDFindCJKFontByName(std::string_view name, bool embeddableOnly) {
  const auto allowed = [&](const gv::FontRef& font) {
    return font && (!embeddableOnly || GVFontIsEmbeddable(*font));
  };
  // A CID-keyed font that is not allowed does not end the search; the TrueType font of the same
  // name is still tried.
  if (gv::FontRef font = PDFontCacheFindFont(name, gv::technologyCID); allowed(font)) return font;
  gv::FontRef font = PDFontCacheFindFont(name, gv::technologyTrueType);
  if (!allowed(font) || hasAllCJKScripts(*font)) return {};
  // The Big5 test applies only to fonts whose writing script is traditional Chinese; others are
  // accepted without it.
  return font->GetWritingScript() != gv::scriptTraditionalChinese || readsBig5(*font) ? font : gv::FontRef();
}

gv::FontRef PDFindCJKFontByStyle(BXAtom collection, const PDFontPanose& style) {
  Vector<PDFontStyleRecord> installed;
  // `known` is a copy, because isCIDKeyed depends on the installed font and the table is constant.
  for (PDFontStyleRecord known : CJKCollectionFontList(collection)) {
    const gv::FontRef font = PDFindCJKFontByName(known.name, true);
    if (!font) continue;
    known.isCIDKeyed = font->GetFontTechnology() == gv::technologyCID;
    installed.push_back(known);
  }
  // closestCJKStyle sorts `installed` and returns a pointer into it, so the vector must not change
  // before `closest` is used.
  const PDFontStyleRecord* closest = closestCJKStyle(installed, style);
  return closest ? PDFindCJKFontByName(closest->name, true) : gv::FontRef();
}

CIDFontMatch PDFindInstalledCIDFont(PDFont cidFont, bool embeddableOnly) {
  // If the metrics cannot be read, the search by style goes on with a serif style.
  PDFontMetrics metrics = {.panose = serifPanose};
  unlessDamaged([&] { metrics = PDFontFillMetrics(cidFont); });
  CIDFontMatch match = findByName(cidFont, embeddableOnly);
  // This search accepts only embeddable fonts, whatever `embeddableOnly` says. foundByName stays
  // false, so the shift comes from the font's bounding box.
  if (!match.font) match.font = PDFindCJKFontByStyle(cidFont->cidSystemInfo, metrics.panose);
  if (match.font && match.font->GetFontTechnology() == gv::technologyTrueType)
    match.verticalShift = verticalShiftOf(match, metrics);
  return match;
}

// The names include the CMap: "HeiseiKakuGo-W5-UniJIS-UCS2-H" gives 0, but "HeiseiKakuGo-W5" gives
// -1. Reordering the list would change the results.
int PDFontGetCJKDefaultIndex(BXAtom name) {
  constexpr std::string_view names[] = {"HeiseiKakuGo-W5-UniJIS-UCS2-H", "HeiseiMin-W3-UniJIS-UCS2-H",
                                        "MHei-Medium-UniCNS-UCS2-H",     "MSung-Light-UniCNS-UCS2-H",
                                        "STSong-Light-UniGB-UCS2-H",     "HYSMyeongJo-Medium-UniKS-UCS2-H",
                                        "HYGoThic-Medium-UniKS-UCS2-H"};
  const auto* found = std::ranges::find(names, atomText(name));
  return found == std::end(names) ? -1 : static_cast<int>(found - names);
}

// Only the whole name counts, so a name with a prefix or another weight gives false.
bool PDFontNameIsHiragino(std::string_view name) {
  constexpr std::string_view names[] = {"HiraKakuPro-W3", "HiraKakuPro-W6", "HiraKakuStd-W8",
                                        "HiraMaruPro-W4", "HiraMinPro-W3",  "HiraMinPro-W6"};
  return std::ranges::count(names, name) != 0;
}

}  // namespace tovk
