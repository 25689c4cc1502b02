/*
 * Picks one of two component layouts by the technology of the matched font and names the CMap to
 * go with it. The CMap selects components by their index, so the order of each list must agree
 * with the CMap of that name. In both layouts component 1 holds the proportional Latin letters,
 * which the supplementary font supplies if there is one. The fallback stands in where the matched
 * font falls short.
 */
#include "fonts/realization/composite_spec.h"

#include "fonts/encodings/tables.h"
#include "fonts/matching/cjk_fonts.h"
#include "fonts/matching/font_index.h"
#include "frame/bindings/gv.h"
#include "support/atoms.h"

namespace tovk {
namespace {

constexpr int32_t lastSupplementWithComponent = 10;

/* The CMaps from the codes of a collection's code page to its CIDs. */
struct HostCMaps {
  // The horizontal CMap encodes the Latin component of the CID layout; the vertical one serves
  // only as a font name suffix.
  const char *horizontal, *vertical;
};

HostCMaps hostCMapsOf(const CJKCollection& collection) {
  switch (collection.script) {
    case kScriptJapanese: return {"90msp-RKSJ-H", "90ms-RKSJ-V"};
    case kScriptKorean: return {"KSCms-UHC-H", "KSCms-UHC-V"};
    case kScriptSimplifiedChinese: return {"GBpc-EUC-H", "GBK-EUC-V"};
    default: return {"B5pc-H", "ETenms-B5-V"};
  }
}

/* Returns the highest supplement of `collection` that the font covers. In a font of another collection,
 * glyphs are looked up by character rather than by CID, so such a font counts as covering all supplements. */
int32_t supplementOf(const gv::Font& font, const CJKCollection& collection) {
  constexpr uint32_t glyphsOfJapan1Supplement4 = 15444;
  const std::optional<gv::CharacterCollection> own = font.GetROS();
  if (!own || own->ordering != collection.ordering) return lastSupplementWithComponent;
  // Such a font reports supplement 4 but has more glyphs than that supplement defines, so it
  // counts as 5 and also supplies the component for supplement 5.
  const bool extended = own->supplement == 4 && font.GetNumGlyphs() > glyphsOfJapan1Supplement4 &&
                        PDFontNameIsHiragino(font.GetFontName());
  return extended ? 5 : own->supplement;
}

void addCIDComponents(CompositeFontSpec& spec, const CJKSubstitutionRequest& request,
                      const gv::FontRef& fallback) {
  spec.cmapName += "-H-CID";
  spec.supplement = supplementOf(*request.matched, request.collection);
  // The count starts as the fallback's. It changes only if the matched font covers strictly more
  // supplements; on a tie the fallback's count stays.
  if (spec.supplement > supplementOf(*fallback, request.collection))
    spec.glyphCount = request.matched->GetNumGlyphs();
  const gv::EncodingRef latin =
      GVEncodingNewFromGVCMap(gv::GVFindCMap(hostCMapsOf(request.collection).horizontal));
  spec.components = {{request.matched},
                     {request.supplementary ? request.supplementary : request.matched, {}, latin}};
  // Supplement n lands at index n + 1, after the base font and the Latin font. If the matched font
  // covers 4, indexes 2 to 5 use it and 6 to 11 use the fallback. The list has 12 entries whatever
  // the fonts cover, which keeps the indexes fixed.
  for (int32_t supplement = 1; supplement <= lastSupplementWithComponent; ++supplement)
    spec.components.push_back({supplement <= spec.supplement ? request.matched : fallback});
}

/* Returns the name under which a font's variant for vertical writing would be installed. */
std::string CJKVerticalFontName(const gv::Font& font, const CJKCollection& collection) {
  return font.GetFontName() + '-' + hostCMapsOf(collection).vertical;
}

void addHostComponents(CompositeFontSpec& spec, const CJKSubstitutionRequest& request,
                       const gv::FontRef& fallback) {
  spec.cmapName += "-H-Host";
  // For a Japanese font named Foo this looks for Foo-90ms-RKSJ-V. Without such a font, the matched
  // font also serves vertical text.
  const gv::FontRef vertical = findInstalledFont(CJKVerticalFontName(*request.matched, request.collection));
  // Moves glyphs up without scaling them. The shift belongs to the matched font, so the fallback
  // and the supplementary font go without it.
  const gv::Matrix raised = {1, 0, 0, 1, 0, request.verticalShift};
  spec.components = {{request.matched, raised}, /* full-width characters */
                     {request.matched, raised}, /* proportional Latin */
                     {request.matched, raised}, /* half-width characters */
                     {vertical ? vertical : request.matched, raised},
                     {fallback}};
  if (request.supplementary)
    spec.components[1] = {request.supplementary, {}, CJKHostEncodingNew(request.collection)};
}

}  // namespace

CompositeFontSpec CJKCompositeFontSpecBuild(const CJKSubstitutionRequest& request) {
  // The matched font must not be null, as it is dereferenced below; it doubles as the fallback if
  // there is none.
  const gv::FontRef& fallback = request.fallback ? request.fallback : request.matched;
  CompositeFontSpec spec = {.cmapName = String(atomText(request.collection.name)),
                            .glyphCount = fallback->GetNumGlyphs(),
                            .wMode = request.wMode};
  if (request.matched->GetFontTechnology() == gv::technologyCID)
    addCIDComponents(spec, request, fallback);
  else
    addHostComponents(spec, request, fallback);
  return spec;
}

gv::EncodingRef CJKHostEncodingNew(const CJKCollection& collection) {
  gv::GlyphNames names;
  for (size_t code = 0; code < names.size(); ++code) {
    const char* name = PDGetStandardEncodingNames()[code];
    names[code] = name ? name : ".notdef";
  }
  // StandardEncoding has curly quotes at these two codes, where ASCII has straight ones, so this
  // must follow the loop.
  names['\''] = "quotesingle";
  names['`'] = "grave";
  if (collection.script == kScriptJapanese) names['\\'] = "yen";
  return GVEncodingNewFromGlyphNames(names, false);
}

}  // namespace tovk
