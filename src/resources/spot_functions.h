/* The predefined spot functions of the PDF standard. Each program is valid both as a PostScript procedure
 * and as a Type 4 (calculator) function. */
#pragma once

#include <span>
#include <string_view>

namespace tovk {

struct SpotFunctionText {
  std::string_view name;
  std::string_view program; /* in braces */
};

std::span<const SpotFunctionText> predefinedSpotFunctions();

}  // namespace tovk
