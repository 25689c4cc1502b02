#include "fonts/state.h"

#include "support/thread_block.h"

namespace tovk {

void fontsStart() { block().fonts = new FontState; }

void fontsStop() {
  delete block().fonts;
  block().fonts = nullptr;
}

}  // namespace tovk
