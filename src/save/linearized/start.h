/* The beginning of a linearized file. */
#pragma once

#include <optional>
#include <string_view>

#include "save/linearized/hints.h"

namespace tovk {

struct LinearizedStart {
  LinearizationParams params;
  uint32_t headerOffset = 0; /* of "%PDF-", from where all other places count */
  uint32_t end = 0;          /* behind the dictionary, where the first-page section begins */
};

/* Nothing for a file whose head has no such dictionary, or one that does not fit the file's length. */
std::optional<LinearizedStart> readLinearizationDict(std::string_view head, uint32_t fileLength);

/* Lets documents be opened with the reader of linearized files. */
void useLinearizedReader();

}  // namespace tovk
