/* Type 0 fonts that are printed with the printer's own CIDFonts and CMaps. One PDF font may be represented
 * by several PostScript fonts, its "components".
 *
 * Japanese printers often have their fonts only under a few Shift-JIS encodings, so a converter CMap maps
 * each CID to one of those fonts and a code in it. For other collections the printer is asked for the
 * document's own CMap. */
#include "fonts/cmaps/named.h"
#include "fonts/codes/font_cmaps.h"
#include "fonts/matching/cjk_fonts.h"
#include "fonts/matching/font_index.h"
#include "fonts/realization/cid_substitute.h"
#include "fonts/records/metrics.h"
#include "printing/fonts/download_context.h"
#include "printing/fonts/font_names.h"

namespace tovk {
namespace {

String joined(std::string_view first, std::string_view second) {
  return String(first).append("-").append(second);
}

/* Returns the name of the CMap whose codes are the CIDs of the font's collection, such as
 * "Adobe-Japan1-2". */
String supplementCMapName(PDFont font) {
  constexpr int32_t lastDigit = 9;
  return joined(atomText(font->glyphFont().cidSystemInfo),
                std::to_string(std::clamp(PDFontGetCIDSystemSupplement(&font->glyphFont()), 0, lastDigit)));
}

PDFontPSComponent residentComponent(PDFont font, std::string_view cmapName) {
  const ResidentName base = residentNameOf(&font->glyphFont());
  PDFontPSComponent names = {.fontName = internedText(joined(base.name, cmapName)),
                             .cmapName = internedText(cmapName),
                             .baseName = internedText(base.name),
                             .style = static_cast<uint8_t>(base.style | residentNameOf(font).style)};
  unlessDamaged([&] { names.characterClass = static_cast<int16_t>(PDFontGetCJKStyleClass(font)); });
  return names;
}

/* A printer-resident font that is represented by a single PostScript font. Text is sent in the PDF's
 * character codes. If the PDF embeds the CMap, the printer does not know that CMap, so CIDs are sent
 * instead. */
class ResidentEntry final : public DownloadEntry {
 public:
  explicit ResidentEntry(PDFont font)
      : DownloadEntry(Kind::resident), takesCIDs_(PDFontHasEmbeddedCMap(font)) {
    String cmapName = takesCIDs_ ? "Identity-H" : PDFontNameEscape(atomText(PDFontGetEncodingNameAtom(font)));
    const bool isIdentity = cmapName == "Identity-H" || cmapName == "Identity-V";
    if (isIdentity && findCJKCollection(font->glyphFont().cidSystemInfo)) cmapName = supplementCMapName(font);
    PDFontPSComponent names = residentComponent(font, cmapName);
    if (const String own = residentNameOf(font).name; !isIdentity) names.fontName = internedText(own);
    addComponent(names);
  }

 private:
  PrinterCode translateCode(PDRealizedFont&, const ShownCode& code) override {
    return takesCIDs_ ? PrinterCode{code.cid, 2} : PrinterCode{code.code, code.length};
  }

  const bool takesCIDs_;
};

class JapaneseEntry final : public DownloadEntry {
 public:
  /* Raises err::noCMap if the converter CMap is not installed. */
  JapaneseEntry(PDFontDownloadContextRec& context, PDFont font, bool emit)
      : DownloadEntry(Kind::resident),
        converter_(
            PDCMapAcquireByName(joined(atomText(atoms::Adobe_Japan1), font->wMode ? "PS-V" : "PS-H"))) {
    const PDFontPSComponent common = residentComponent(font, font->wMode ? "RKSJ-V" : "83pv-RKSJ-H");
    const bool isSansSerif = !(font->glyphFont().descriptorFlags & kPDFontSerif);
    PDFontPSComponent rest = residentComponent(font, supplementCMapName(font));
    rest.characterClass = isSansSerif ? kPDFontPSSansSerif : kPDFontPSSerif;

    addComponent(common);
    addComponent(common, emit ? sendLatinLetters(context, font) : nullptr);
    addComponent(residentComponent(font, font->wMode ? "Ext-RKSJ-V" : "Ext-RKSJ-H"));
    addComponent(rest, emit ? sendFallback(context, isSansSerif) : nullptr);
    if (font->wMode) addComponent(residentComponent(font, "RKSJ-H"));
  }

  void sendGlyphs(uint16_t component, std::span<const uint32_t> glyphs) override {
    if (component == restComponent) DownloadEntry::sendGlyphs(component, glyphs);
  }

 private:
  /* Index of the PostScript font that shows the CIDs for which the entry's other fonts have no code. */
  static constexpr uint16_t restComponent = 3;

  /* Downloads CIDs 1 to 95 as a simple font with ASCII codes and the document's widths. Returns null if no
   * font is available or allowed. */
  DownloadedFontRef sendLatinLetters(PDFontDownloadContextRec& context, PDFont font) {
    constexpr uint16_t lastCID = 95;
    const int32_t handle = font->realized->composite ? 0 : PDFontRealizeCIDSubstitute(font);
    auto release = onExit([&] { PDRealizedFontRelease(handle); });
    PDRealizedFont* source = font->realized->composite ? font->realized : PDRealizedFontLookup(handle);
    if (!source || !GVFontMayDownload(*source->font, context.params())) return {};

    CodeToGID codes = {};
    for (uint16_t cid = 1; cid <= lastCID; ++cid) codes[' ' + cid - 1] = glyphInCIDSubstitute(*source, cid);
    const auto latin = std::make_shared<DownloadedFont>(context, source->font, FontKeying::byName,
                                                        downloadNameOf(*source->font));
    latin->define(codes, &codes);
    return latin;
  }

  DownloadedFontRef sendFallback(PDFontDownloadContextRec& context, bool isSansSerif) {
    const char* name = PDFindCJKFallbackFont(atoms::Adobe_Japan1, isSansSerif);
    const gv::FontRef font = name ? findInstalledFont(name) : gv::FontRef();
    if (!font) return {};
    DownloadedFontRef sent =
        GVFontStreamThroughGenerator(context, font, FontKeying::byCID, downloadNameOf(*font));
    if (sent) fallback_.emplace(font, gv::CIDMeaning({"Adobe", "Japan1"}));
    return sent;
  }

  PrinterCode translateCode(PDRealizedFont&, const ShownCode& code) override {
    const char cid[] = {static_cast<char>(code.cid >> 8), static_cast<char>(code.cid)};
    std::string_view text(cid, sizeof cid);
    CMapCode converted;
    CMapDecodeNext(*converter_, text, converted);
    require(converted.font < componentCount(), err::badCMap);
    if (converted.font != restComponent && converted.kind == CMapKind::text)
      return {.value = converted.value, .length = converted.size, .component = converted.font};
    if (!fallback_) return {.value = code.cid, .length = 2, .component = restComponent};
    const uint32_t glyph = fallback_->second.glyph(*fallback_->first, code.cid);
    if (glyph == 0) return {};
    return {.value = glyph, .length = 2, .component = restComponent, .glyph = glyph};
  }

  const CMapRef converter_;
  std::optional<std::pair<gv::FontRef, gv::CIDMeaning>> fallback_;
};

/* If `name` is one of the ETenms-B5 CMaps, which printers often lack, sends that CMap. The vertical one
 * needs the horizontal one. A CMap file has its own DSC comments, so it is wrapped in %%BeginDocument. */
void sendRareCMap(PSOutput& out, std::string_view name) {
  constexpr std::string_view horizontal = "ETenms-B5-H", vertical = "ETenms-B5-V";
  if (name != horizontal && name != vertical) return;
  if (name == vertical) sendRareCMap(out, horizontal);
  out.print("%%%%BeginDocument: %s\n", name);
  PDWriteCMapResourceToStream(out.stream(), name);
  out.print("\n%%%%EndDocument\n");
}

}  // namespace

DownloadEntryPtr PDFontPSPrepareResidentCJKFont(PDFontDownloadContextRec& context, PDFont font, bool emit) {
  DownloadEntryPtr entry;
  if (font->glyphFont().cidSystemInfo == atoms::Adobe_Japan1) {
    unlessDamaged([&] { entry = std::make_unique<JapaneseEntry>(context, font, emit); });
    return entry;
  }
  entry = std::make_unique<ResidentEntry>(font);
  if (PSOutput out = context.output(); emit) sendRareCMap(out, entry->componentNames()[0].cmapName);
  return entry;
}

}  // namespace tovk
