/* The subset of CSS that rich text has in its style attributes. */
#pragma once

#include <string_view>

#include "support/memory.h"
#include "tovk/bx.h"

namespace tovk {

/* Applies declarations, given in UTF-8, to a style. Properties and values that are not understood are
 * ignored. */
void applyCSS(BXCab style, std::string_view declarations);

/* The declarations, in UTF-8, that turn `base` into `style`. */
String writeCSS(BXCab style, BXCab base);

}  // namespace tovk
