/* The thread's fonts, by name: those that are installed, and those that came in documents. */
#pragma once

#include "platform/fonts/font_set.h"
#include "support/memory.h"

namespace tovk {

/* Its folders are read when it is first asked for. */
TAVRef<gv::FontSet> PDGetGVFontSet();
TAVRef<gv::FontSet> PDGetGVEmbeddedFontSet();

/* Where fonts and CMaps lie: the folders that the client named when it started the library, and those of the
 * machine. Never the current directory, whose owner could then supply fonts. */
Vector<String> FontResourceFolders();

}  // namespace tovk
