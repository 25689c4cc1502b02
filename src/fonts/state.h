/* Per-thread font state. */
#pragma once

#include "fonts/cmaps/cmap.h"
#include "platform/fonts/font_set.h"

namespace tovk {

struct FontState : BXAlloc {
  Map<String, String> cmapFiles;                    /* CMap name -> path of the file that declares it */
  Map<String, std::shared_ptr<const PDCMap>> cmaps; /* cache by name; null for a CMap that failed to load */
  TAVRef<gv::FontSet> installed, embedded;          /* made when they are first needed */
};

void fontsStart();
void fontsStop();

}  // namespace tovk
