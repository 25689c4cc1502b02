#include "fonts/realization/cid_substitute.h"

#include <algorithm>
#include <cmath>

#include "fonts/codes/font_cmaps.h"
#include "fonts/matching/cjk_fonts.h"
#include "fonts/matching/font_index.h"
#include "fonts/realization/substitutes.h"
#include "fonts/records/problems.h"
#include "frame/bindings/gv.h"

namespace tovk {
namespace {

constexpr int16_t halfWidth = 500;
constexpr double widthTolerance = 0.001; /* in ems */
/* The substitute is a gv::Font made of several component fonts, which this file calls a composite. A glyph
 * number of a composite is (component index << componentShift) | glyph ID in that component. */
constexpr int componentShift = 16;

/* Whether a predefined CMap maps Latin letters to half-width CIDs. */
bool isLocallyScoped(std::string_view cmap) {
  constexpr std::string_view stems[] = {"GB-EUC",   "ETen-B5", "CNS-EUC", "90ms-RKSJ", "Add-RKSJ",
                                        "Ext-RKSJ", "RKSJ",    "KSC-EUC", "KSC-Johab"};
  if (!cmap.ends_with("-H") && !cmap.ends_with("-V")) return false;
  return std::ranges::count(stems, cmap.substr(0, cmap.size() - 2)) != 0;
}

/* Substitutes for the Latin letters, which some CJK fonts lack. `proportional` has the widths of the
 * PDFont being replaced; `halfWidth` has glyphs half an em wide. */
struct LatinFonts {
  gv::FontRef proportional, halfWidth;
};

LatinFonts makeLatinFonts(PDFont font, const CJKCollection& collection, const String& name) {
  const gv::EncodingRef ascii = CJKHostEncodingNew(collection);
  std::array<int16_t, 256> halves;
  halves.fill(halfWidth);
  return {PDFontMakeFauxFont(font, ascii, name), makeFauxFont(font, ascii, name + "-HW", halves)};
}

gv::FontRef makeComposite(const CompositeFontSpec& spec, const CJKCollection& collection,
                          const String& name) {
  const gv::EncodingRef identity = GVEncodingNewFromGVCMap(gv::GVFindCMap("Identity-H"));
  return GVFontDictNewCompositeFont(gv::GVFindCMap(spec.cmapName), spec.components, identity,
                                    {.fontName = std::string(name), .writingScript = collection.script});
}

/* Returns the glyph for `character` whose width (in ems) is closest to `width`, searching all components;
 * 0 if none has the character. */
uint32_t closestGlyph(const gv::Font& composite, char32_t character, double width) {
  uint32_t best = 0;
  const auto components = composite.components();
  for (uint32_t i = 0; i < components.size(); ++i) {
    const uint32_t own = components[i].font->glyphOfCharacter(character);
    const uint32_t glyph = i << componentShift | own;
    if (own && (!best || std::abs(composite.width(glyph) - width) < std::abs(composite.width(best) - width)))
      best = glyph;
  }
  return best;
}

}  // namespace

bool PDFontMakeCIDSubstitute(PDRealizedFont& realized, bool embeddableOnly) {
  PDFont font = realized.pdFont, cidFont = &font->glyphFont();
  const CJKCollection* collection = findCJKCollection(cidFont->cidSystemInfo);
  if (!collection) return false;
  if (font->cidSystemInfo != cidFont->cidSystemInfo) {
    PDFontReportError(font, err::badFontEncoding);
    return false;
  }
  const char* fallbackName =
      PDFindCJKFallbackFont(collection->name, !(fontDescOf(font).flags & kPDFontSerif));
  if (!fallbackName) {
    PDFontReportOnce(font, err::noSubstituteFont);
    return false;
  }

  const CIDFontMatch match = PDFindInstalledCIDFont(cidFont, embeddableOnly);
  const auto styled = [&](const gv::FontRef& plain) {
    return match.style & kFontBold ? makeBoldCopy(plain) : plain;
  };
  CJKSubstitutionRequest request = {*collection, font->wMode};
  request.fallback = styled(findInstalledFont(fallbackName));
  request.matched = match.font ? styled(match.font) : request.fallback;
  if (!request.matched) return false;
  request.verticalShift = match.verticalShift;

  const LatinFonts latin =
      makeLatinFonts(font, *collection, realized.reserveName(PDFontMakeHashedSubsetName(cidFont->name())));
  if (!isLocallyScoped(atomText(PDFontGetEncodingNameAtom(font))) && (!match.foundByName || embeddableOnly))
    request.supplementary = latin.proportional;
  CompositeFontSpec spec = CJKCompositeFontSpecBuild(request);
  const gv::FontRef general = findGeneralCJKFont();
  const bool addsCharacters = general && general->GetFontName() != fallbackName;
  for (const gv::FontRef& spare :
       {latin.proportional, latin.halfWidth, addsCharacters ? styled(general) : gv::FontRef()})
    if (spare) spec.components.push_back({spare}); /* extra components, which the CMap never selects */

  /* The composite needs this CMap too. If memory is too short for it, that is raised here. There it would
   * count as a font that cannot be made, and the text would show as bullets. */
  const CMapRef texts = PDCMapAcquireForCollection(collection->name, CIDTarget::unicode);
  realized.font = makeComposite(spec, *collection, realized.reserveName(PDFontNameEscape(cidFont->name())));
  if (!realized.font) {
    PDFontReportOnce(font, err::noCMap);
    return false;
  }
  realized.flags |= kRealizedRenamed | kRealizedComposite;
  if (texts) realized.characters = texts;
  realized.matchTechnology = request.matched->GetFontTechnology();
  realized.style = match.style;
  if (match.style & kFontItalic) realized.skew = PDFontGetSyntheticSkew(cidFont);
  realized.composite = std::move(spec);
  return true;
}

int32_t PDFontRealizeCIDSubstitute(PDFont font) {
  auto realized = std::make_unique<PDRealizedFont>(font);
  if (!font->isType0() || !PDFontMakeCIDSubstitute(*realized, true)) return 0;
  return PDRealizedFontRegister(std::move(realized)).handle;
}

uint32_t glyphInCIDSubstitute(const PDRealizedFont& realized, uint16_t cid) {
  if (cid == 0) return 0;
  uint32_t glyph = realized.font->glyphOfCID(cid);
  const double width = PDFontCIDWidth(PDFontFindOrMakeWidthsRec(realized.pdFont).cidFonts()[0], cid) / 1000;
  /* For a half-width CID, a component that is not CID-keyed returns its proportional letter. Detect that
   * by comparing the glyph's width with the PDFont's, and then search all components for a better fit. */
  const bool isMisfit =
      width == halfWidth / 1000.0 && std::abs(realized.font->width(glyph) - width) > widthTolerance;
  if ((glyph == 0 || isMisfit) && realized.characters)
    if (const uint32_t closest =
            closestGlyph(*realized.font, characterOfCode(*realized.characters, cid), width))
      glyph = closest;
  return glyph != 0 && realized.pdFont->wMode ? realized.font->verticalForm(glyph) : glyph;
}

}  // namespace tovk
