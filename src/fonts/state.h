/* What a thread keeps of fonts. */
#pragma once

#include "fonts/cmaps/cmap.h"
#include "platform/fonts/font_set.h"

namespace tovk {

struct FontState : BXAlloc {
  Map<String, String> cmapFiles;                    /* the name that a file declares, and its path */
  Map<String, std::shared_ptr<const PDCMap>> cmaps; /* by name; null for one that cannot be had */
  TAVRef<gv::FontSet> installed, embedded;          /* made when they are first needed */
};

void fontsStart();
void fontsStop();

}  // namespace tovk
