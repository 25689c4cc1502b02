/*
 * Owns the realized fonts in a table keyed by handle, along with the client procs that can name
 * fonts. PDFontRealizeInit must run before fonts are registered or looked up. A PDFont holds only
 * a bare pointer to its entry, which PDRealizedFontRelease clears.
 */
#include "fonts/realization/state.h"

namespace tovk {

void PDFontRealizeInit() {
  block().fontRealization = new FontRealizationState;
  PDFontSetClientProcs(PDWinFontProcsInit());
}

void PDFontRealizeTerm() {
  if (!block().fontRealization) return;
  realizationState().fonts.clear();
  // This releases the current procs while the state still exists; an error must not keep the state
  // from being deleted.
  ignoreErrors([] { PDFontSetClientProcs(nullptr); });
  delete std::exchange(block().fontRealization, nullptr);
}

void PDFontSetClientProcs(PDFontClientProcs* procs) {
  PDFontClientProcs* before = std::exchange(realizationState().clientProcs, procs);
  if (before && before->release) before->release(before);
}

String clientFontName(const gv::Font& font) {
  PDFontClientProcs* procs = realizationState().clientProcs;
  char name[128] = "";
  // The client is told 127 bytes, so the last zero of the buffer remains as terminator.
  if (!procs || !procs->getFontName || !procs->getFontName(procs, &font, name, sizeof name - 1)) return {};
  return name;
}

PDRealizedFont* PDRealizedFontLookup(int32_t handle) {
  const auto& fonts = realizationState().fonts;
  const auto found = fonts.find(handle);
  return found == fonts.end() ? nullptr : found->second.get();
}

PDRealizedFont& PDRealizedFontRegister(std::unique_ptr<PDRealizedFont> font) {
  FontRealizationState& state = realizationState();
  // Handles stay positive and skip those in use: after INT32_MAX, with 1 taken, the next is 2.
  do state.lastHandle = state.lastHandle == INT32_MAX ? 1 : state.lastHandle + 1;
  while (state.fonts.contains(state.lastHandle));
  font->handle = state.lastHandle;
  return *(state.fonts[state.lastHandle] = std::move(font));
}

void PDRealizedFontRelease(int32_t handle) {
  PDRealizedFont* font = PDRealizedFontLookup(handle);
  if (!font) return;
  // The link is cleared first, because the erase destroys `font`.
  if (font->pdFont->realized == font) font->pdFont->realized = nullptr;
  realizationState().fonts.erase(handle);
}

void PDFontUnrealize(PDFont font) {
  if (PDFontIsRealized(font)) PDRealizedFontRelease(font->realized->handle);
}

BXBool PDFontIsRealized(PDFont font) { return font && font->realized; }

}  // namespace tovk
