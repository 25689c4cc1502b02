/* The beginning of a linearized file. */
#pragma once

#include <optional>
#include <string_view>

#include "save/linearized/hints.h"

namespace tovk {

struct LinearizedStart {
  LinearizationParams params;
  uint32_t headerOffset = 0; /* offset of "%PDF-", which all other offsets count from */
  /* Offset after the linearization dictionary, where the first-page section begins. */
  uint32_t end = 0;
};

/* Empty for a file without a linearization dictionary, or with one that does not fit the file's length. */
std::optional<LinearizedStart> readLinearizationDict(std::string_view head, uint32_t fileLength);

/* Lets documents be opened with the reader of linearized files. */
void useLinearizedReader();

}  // namespace tovk
