/*
 * Creates a thread's graphics state before its resource cache, and ends them in reverse order.
 */
#include "graphics/state.h"

namespace tovk {

void IPThreadInit() {
  block().graphics = new GraphicsState;
  ResCacheInit();
}

void IPThreadTerm() {
  if (!block().graphics) return;
  ResCacheTerm();
  delete std::exchange(block().graphics, nullptr);
}

}  // namespace tovk
