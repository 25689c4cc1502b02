/*
 * Creates and deletes the thread's font state; a repeated stop finds null and returns.
 */
#include "fonts/state.h"

#include <utility>

#include "fonts/cmaps/named.h"
#include "support/thread_block.h"

namespace tovk {

void fontsStart() { block().fonts = new FontState; }

void fontsStop() {
  if (!block().fonts) return;
  CMapFileCacheFree();
  delete std::exchange(block().fonts, nullptr);
}

}  // namespace tovk
