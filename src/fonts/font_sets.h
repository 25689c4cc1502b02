/* The thread's two font sets: installed fonts, and fonts embedded in open documents. */
#pragma once

#include "platform/fonts/font_set.h"
#include "support/memory.h"

namespace tovk {

/* Returns the set of installed fonts; the font folders are scanned on the first call. */
TAVRef<gv::FontSet> PDGetGVFontSet();
TAVRef<gv::FontSet> PDGetGVEmbeddedFontSet();

/* Returns the folders to search for fonts and CMaps: those that the client passed at startup, and the
 * system's. The current directory is never included, since whoever can write to it could then inject
 * fonts. */
Vector<String> FontResourceFolders();

}  // namespace tovk
