/* The beginning of a linearized file. */
#pragma once

#include <optional>
#include <string_view>

#include "save/linearized/hints.h"

namespace tovk {

struct LinearizedStart {
  LinearizationParams params;
  uint32_t headerOffset = 0; /* offset of "%PDF-", which all other offsets count from */
  /* The offset just past the linearization dictionary, where the first-page cross-reference section
   * begins. */
  uint32_t end = 0;
};

/* Parses the linearization dictionary in `head`, the first bytes of a file. Returns nothing if there is
 * none, or if its values do not fit `fileLength`. */
std::optional<LinearizedStart> CheckLinearizationDict(std::string_view head, uint32_t fileLength);

/* Lets documents be opened with the reader of linearized files. */
void useLinearizedReader();

}  // namespace tovk
