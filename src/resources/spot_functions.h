/* The predefined spot functions of the PDF standard, as programs that are both PostScript and calculator
 * functions. */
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
