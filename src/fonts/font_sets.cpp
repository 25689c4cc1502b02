/*
 * Creates the thread's two font sets on first request and keeps them in its block, so later calls
 * return the same sets.
 */
#include "fonts/font_sets.h"

#include "fonts/state.h"
#include "frame/bindings/gv.h"
#include "frame/start_record.h"
#include "support/thread_block.h"

namespace tovk {
namespace {

/* Tells `fonts` which folders hold the installed fonts. */
void PDFontSetAddDirectories(gv::FontSet& fonts) {
  if (startRecord().usesConfiguredFonts) fonts.includeConfiguredFolders();
  const Vector<String> folders = FontResourceFolders();
  fonts.AddDirectories({folders.begin(), folders.end()});
}

}  // namespace

Vector<String> FontResourceFolders() {
  Vector<String> folders;
  for (const ResourceFolder& folder : startRecord().folders) folders.push_back(folder.path);
  return folders;
}

// The set is stored only after its folders are added. If that throws, or no set could be made, the
// next call starts again.
CGVFontSet PDGetGVFontSet() {
  CGVFontSet& fonts = block().fonts->installed;
  if (fonts) return fonts;
  CGVFontSet made = GVFontSetNew();
  if (made) PDFontSetAddDirectories(*made);
  return fonts = std::move(made);
}

CGVFontSet PDGetGVEmbeddedFontSet() {
  CGVFontSet& fonts = block().fonts->embedded;
  if (!fonts) fonts = GVFontSetNew();
  return fonts;
}

}  // namespace tovk
