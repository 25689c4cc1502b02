/* Downloads a font. There is one DownloadEntry subclass for each way of representing it by PostScript
 * fonts, which are called the entry's "components". */
#include "fonts/realization/cid_substitute.h"
#include "platform/fonts/composite_font.h"
#include "printing/fonts/download_context.h"
#include "printing/fonts/font_names.h"

namespace tovk {
namespace {

/* A simple font. Character codes are unchanged, because the job re-encodes the downloaded font. */
class SimpleEntry final : public DownloadEntry {
 public:
  SimpleEntry(DownloadedFontRef font, bool incremental)
      : DownloadEntry(Kind::simple), incremental_(incremental) {
    addComponent({}, std::move(font));
  }

 private:
  PrinterCode translateCode(PDRealizedFont& realized, const ShownCode& code) override {
    const uint32_t glyph = realized.glyphOf(code);
    return {.value = code.code, .length = glyph != noGlyph, .glyph = incremental_ ? glyph : noGlyph};
  }

  const bool incremental_; /* false if all glyphs were sent with the font */
};

/* Downloads one CID-keyed font, or one for each part of a gv::Font that is made of several. Character
 * codes are glyph IDs. */
class CompositeEntry final : public DownloadEntry {
 public:
  CompositeEntry() : DownloadEntry(Kind::composite) {}

  /* Returns false for a font that may not be downloaded. */
  bool add(PDFontDownloadContextRec& context, const gv::FontRef& font, std::string_view wishedName,
           double shift = 0) {
    DownloadedFontRef sent = GVFontStreamThroughGenerator(context, font, FontKeying::byCID, wishedName);
    if (!sent) return false;
    addComponent({.cmapName = "Identity-H",
                  .baseName = keep(sent->name()),
                  .shift = static_cast<int32_t>(shift * 1000 + 0.5)},
                 sent);
    return true;
  }

  PrinterCode codeOfGlyph(uint32_t glyph) override {
    const auto component = static_cast<uint16_t>(glyph >> 16), own = static_cast<uint16_t>(glyph);
    if (component >= componentCount()) return {};
    return {.value = own, .length = 2, .component = component, .glyph = own};
  }
};

/* Splits a font into simple fonts of 256 glyphs each; codes are assigned in order of first use. A
 * component is downloaded only with its first glyph, since a large font rarely needs them all. */
class SplitEntry final : public DownloadEntry {
 public:
  SplitEntry(PDFontDownloadContextRec& context, gv::FontRef font, std::string_view wishedName)
      : DownloadEntry(Kind::split), context_(context), font_(std::move(font)), stem_(wishedName) {
    /* `mostAtFirst` limits only the initial number of simple fonts; more are added when needed. */
    constexpr size_t glyphsCounted = 254, mostAtFirst = 8;
    const size_t glyphs = font_->GetNumGlyphs();
    const size_t count = glyphs <= glyphsCounted ? 1 : std::min(glyphs / glyphsCounted + 1, mostAtFirst);
    while (componentCount() < count) addSimpleFont();
    GlyphCodeMapLookup(0);
  }

  PrinterCode codeOfGlyph(uint32_t glyph) override {
    const uint32_t place = GlyphCodeMapLookup(glyph);
    return {
        .value = place % 256, .length = 1, .component = static_cast<uint16_t>(place / 256), .glyph = glyph};
  }

  void sendGlyphs(uint16_t component, std::span<const uint32_t> glyphs) override {
    if (!glyphs.empty()) fontOf(component)->DownloadIncr(glyphs, &pages_[component]);
  }

 private:
  void addSimpleFont() {
    const UniqueFontName name(stem_, componentCount());
    addComponent({}, std::make_shared<DownloadedFont>(context_, font_, FontKeying::byName, name.text()));
  }

  /* Returns component * 256 + code for the glyph, assigning the next free code on first use. */
  uint32_t GlyphCodeMapLookup(uint32_t glyph) {
    const auto [found, isNew] = gidMap_.try_emplace(glyph, static_cast<uint32_t>(gidMap_.size()));
    const uint32_t place = found->second;
    if (!isNew) return place;
    if (place / 256 == pages_.size()) pages_.emplace_back();
    if (pages_.size() > componentCount()) addSimpleFont();
    pages_.back()[place % 256] = glyph;
    return place;
  }

  PDFontDownloadContextRec& context_;
  const gv::FontRef font_;
  const String stem_;
  HashMap<uint32_t, uint32_t> gidMap_;
  Vector<CodeToGID> pages_; /* for each component, the glyph of each code */
};

/* Downloads a simple font with the glyphs of all its 256 codes. Returns null if it may not be downloaded. */
DownloadedFontRef PDFontPSStreamGlyphSet(PDFontDownloadContextRec& context, PDRealizedFont& realized,
                                         std::string_view wishedName) {
  Vector<uint32_t> glyphs;
  for (uint16_t code = 0; code < 256; ++code)
    if (const uint32_t glyph = realized.glyphOf({.code = code, .cid = code}); glyph != noGlyph)
      glyphs.push_back(glyph);
  return GVFontStreamThroughGenerator(context, realized.font, FontKeying::byName, wishedName, glyphs);
}

DownloadEntryPtr PDFontPSStreamSimpleFont(PDFontDownloadContextRec& context, PDRealizedFont& realized,
                                          bool incremental) {
  const String name = PSFontPostScriptName(realized.pdFont, context.params().fontNameOption);
  DownloadedFontRef font =
      incremental ? GVFontStreamThroughGenerator(context, realized.font, FontKeying::byName, name)
                  : PDFontPSStreamGlyphSet(context, realized, name);
  return font ? std::make_unique<SimpleEntry>(std::move(font), incremental) : nullptr;
}

/* Downloads a Type 0 font. If the font is not embedded and may not be downloaded, tries a substitute font.
 * Returns null if neither can be downloaded. */
DownloadEntryPtr PDFontPSStreamCompositeFont(PDFontDownloadContextRec& context, PDRealizedFont& realized) {
  const String name = PSFontPostScriptName(realized.pdFont, context.params().fontNameOption);
  if (DownloadEntryPtr entry = streamByGlyphs(context, realized.font, name)) return entry;
  int32_t substitute = PDFontCheckEmbedded(realized.pdFont) ? 0 : PDFontRealizeCIDSubstitute(realized.pdFont);
  if (!substitute) return {};
  auto release = onExit([&] { PDRealizedFontRelease(substitute); });
  DownloadEntryPtr entry = streamByGlyphs(context, PDRealizedFontLookup(substitute)->font, name);
  if (entry) entry->ownSubstitute(std::exchange(substitute, 0));
  return entry;
}

/* Whether the CIDs of a realized Type 0 font are the glyph IDs of a font of this host. No font of the
 * printer would show the same glyphs for them. */
bool usesHostGlyphIDs(PDFont font) {
  const BXAtom collection = font->glyphFont().cidSystemInfo;
  return (collection == atoms::Adobe_Identity || collection == atoms::Unknown) &&
         (font->glyphFont().subtype == atoms::CIDFontType2 || font->realized->has(kRealizedTaggedCopy));
}

/* Whether `compositeFontMode` keeps a realized Type 0 font from being downloaded. A printer has CID fonts
 * only from LanguageLevel 2 on. */
bool isLeftToPrinter(PDFont font, const PrintParamsRec& params) {
  return params.compositeFontMode != kPDSendSubstituteFonts && params.psLevel >= 2 &&
         !PDFontCheckEmbedded(font) && !usesHostGlyphIDs(font);
}

bool isResidentBase13(PDFont font, const PrintParamsRec& params) {
  return params.fontPolicyBase13 == kPDSendNever && (PSIsBase13Font(font) || PSRealizedNameIsBase13(font));
}

bool streamByKind(PDFontDownloadContext context, PDFont font, bool incremental) {
  const PrintParamsRec& params = context->params();
  PDRealizedFont* realized = realizedFontOf(font);
  if (!realized) return false;
  if (const std::string actual = realized->font->GetFontName(); !font->isType0() && actual != font->name())
    PDFontSetRealizedFontName(font, actual);
  if (isResidentBase13(font, params)) return true;
  if (!font->isType0())
    return PDFontDownloadContextSet(*context, font,
                                    PDFontPSStreamSimpleFont(*context, *realized, incremental));

  const DownloadEntry* present = PDFontDownloadContextGet(context, font);
  if (isLeftToPrinter(font, params))
    return params.compositeFontMode == kPDUsePrinterFonts &&
           PDFontDownloadContextSet(*context, font, PDFontPSPrepareResidentCJKFont(*context, font, true));
  return (present && present->kind == DownloadEntry::Kind::composite) ||
         PDFontDownloadContextSet(*context, font, PDFontPSStreamCompositeFont(*context, *realized));
}

}  // namespace

DownloadEntryPtr streamByGlyphs(PDFontDownloadContextRec& context, const gv::FontRef& font,
                                std::string_view wishedName) {
  if (!mayBeSentAs(*font, FontKeying::byCID, context.params())) return {};
  if (context.params().psLevel < 2 || (font->GetFontTechnology() == gv::technologyType1 && font->IsCFF()))
    return std::make_unique<SplitEntry>(context, font, wishedName);
  auto entry = std::make_unique<CompositeEntry>();
  if (font->components().empty() && !entry->add(context, font, wishedName)) return {};
  for (const gv::Font::Component& part : font->components())
    if (!entry->add(context, part.font, downloadNameOf(*part.font), part.matrix.f)) return {};
  return entry;
}

/* The answer depends on how the font is realized. A font that was not realized before is unrealized again,
 * so that a job never holds all its fonts in memory at once. */
bool staysResident(PDFont font, const PrintParamsRec& params) {
  const bool isPossible = font->isType0() ? params.compositeFontMode != kPDSendSubstituteFonts
                                          : params.fontPolicyBase13 == kPDSendNever || params.epsMode;
  if (!isPossible || font->isType3() || PDFontCheckEmbedded(font)) return false;
  const bool wasRealized = font->realized != nullptr;
  bool stays = false;
  unlessDamaged([&] {
    if (!realizedFontOf(font)) return;
    stays = font->isType0()
                ? isLeftToPrinter(font, params)
                : isResidentBase13(font, params) || !GVFontMayDownload(*font->realized->font, params);
  });
  if (!wasRealized) PDFontUnrealize(font);
  return stays;
}

bool PDFontStreamPSEx(PDFont font, BXStm stream, PDFontDownloadContext context, bool incremental) {
  require(context);
  PDFontValidate(font);
  context->begin(stream);
  bool sent = false;
  unlessDamaged([&] { sent = streamByKind(context, font, incremental); });
  context->raiseWriteError();
  return sent;
}

}  // namespace tovk

BXBool PDFontStreamPS(PDFont font, BXStm stm, PDFontDownloadContext context) {
  return tovk::edge([&] { return tovk::PDFontStreamPSEx(font, stm, context, false); });
}
