/*
 * Prints text by glyph id: the download step sends the glyphs of a run that the font's entry has a
 * code for, and the show step writes one moveto and one hex string for each of them. Both find
 * that entry in the client's textRunFonts map, keyed by the gv::Font pointer, so download must
 * come before show. The release step clears the map, after which a run has to be downloaded again.
 */
#include "printing/fonts/text_runs.h"

#include "printing/fonts/font_names.h"
#include "printing/job/global_vm.h"

namespace tovk {
namespace {

gv::Font* TextRunGetFontDict(const graphics::Text& text) { return dynamic_cast<gv::Font*>(text.font.get()); }

/* Writes `selectfont` with the font matrix `m`. `m` expects glyph outlines whose y axis points down. In
 * PostScript fonts y points up, so `m.c` and `m.d` are negated. */
void PSWriteSelectFont(PSOutput& out, std::string_view name, const graphics::Matrix& m) {
  // A plain scale needs just one number: a = 12, d = -12 gives `12 selectfont`.
  if (m.a == -m.d && m.b == 0 && m.c == 0)
    out.print("%N%F selectfont\n", name, m.a);
  else
    out.print("%N[%F %F %F %F 0 0] selectfont\n", name, m.a, m.b, -m.c, -m.d);
}

DownloadEntryPtr streamRunFont(PDFontDownloadContextRec& context, const gv::FontRef& font) {
  PSOutput out = context.output();
  const PrintParamsRec& params = context.params();
  if (params.useGlobalVM) PSGlobalVMBegin(out, params);
  DownloadEntryPtr entry = streamByGlyphs(context, font, downloadNameOf(*font));
  if (params.useGlobalVM) PSGlobalVMEnd(out, params);
  return entry;
}

}  // namespace

bool PDFontPSDownloadTextRun(BXStm stream, const graphics::Text& text, PrintClientRec& client) {
  PDFontDownloadContext context = client.fontDownloadContext;
  const gv::FontRef font(TextRunGetFontDict(text));
  if (!context || !font) return false;
  context->begin(stream);
  // A new font gets an empty pair here. `held` is then set even when the entry is null, so a
  // refused font is not tried again until the release.
  auto& [held, entry] = context->textRunFonts[font.get()];
  if (!held) entry = streamRunFont(*context, font);
  held = font;
  if (!entry) return false;

  // sendGlyphs takes one component at a time, hence the grouping.
  Map<uint16_t, Vector<uint32_t>> byComponent;
  for (const graphics::Glyph& glyph : text.glyphs)
    if (const PrinterCode code = entry->codeOfGlyph(glyph.id); code.length > 0)
      byComponent[code.component].push_back(code.glyph);
  for (const auto& [component, glyphs] : byComponent) entry->sendGlyphs(component, glyphs);
  return true;
}

void PDFontPSShowTextRun(PSOutput& out, const graphics::Text& text, const graphics::Matrix& toUser,
                         const char* paint, const PrintClientRec& client) {
  DownloadEntry& entry = *client.fontDownloadContext->textRunFonts.at(TextRunGetFontDict(text)).second;
  std::optional<uint16_t> selected;
  for (const graphics::Glyph& glyph : text.glyphs) {
    const PrinterCode code = entry.codeOfGlyph(glyph.id);
    if (code.length == 0) continue;
    // The empty optional differs from any component, so the first glyph selects a font; components
    // 0, 0, 1 give two selections.
    if (std::exchange(selected, code.component) != code.component)
      PSWriteSelectFont(out, entry.componentNames()[code.component].fontName, text.matrix * toUser);
    char digits[16];
    // The leading zeros matter: PostScript pads an odd digit on the right, so <5> would mean 50.
    std::snprintf(digits, sizeof digits, code.length == 1 ? "<%02x>" : "<%04x>", code.value);
    const graphics::Point origin = toUser.map(glyph.origin);
    out.print("%F %F moveto %s %s\n", origin.x, origin.y, digits, paint);
  }
}

void PDFontPSReleaseTextRunFonts(BXStm stream, bool emit, PrintClientRec& client) {
  PDFontDownloadContext context = client.fontDownloadContext;
  if (!context) return;
  context->begin(stream);
  // The entry is null for a font whose download was refused.
  for (auto& font : context->textRunFonts)
    if (font.second.second) font.second.second->releaseFonts(emit);
  context->textRunFonts.clear();
}

}  // namespace tovk
