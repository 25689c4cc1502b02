#include "fonts/font_sets.h"

#include "fonts/state.h"
#include "frame/bindings/gv.h"
#include "frame/start_record.h"
#include "support/thread_block.h"

namespace tovk {

Vector<String> FontResourceFolders() {
  Vector<String> folders;
  for (const ResourceFolder& folder : startRecord().folders) folders.push_back(folder.path);
  return folders;
}

CGVFontSet PDGetGVFontSet() {
  CGVFontSet& fonts = block().fonts->installed;
  if (fonts) return fonts;
  fonts = GVFontSetNew();
  if (!fonts) return fonts;
  if (startRecord().usesConfiguredFonts) fonts->includeConfiguredFolders();
  const Vector<String> folders = FontResourceFolders();
  fonts->AddDirectories({folders.begin(), folders.end()});
  return fonts;
}

CGVFontSet PDGetGVEmbeddedFontSet() {
  CGVFontSet& fonts = block().fonts->embedded;
  if (!fonts) fonts = GVFontSetNew();
  return fonts;
}

}  // namespace tovk
