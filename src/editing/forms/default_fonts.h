/* The 14 standard fonts under the short names that forms have for them: Helv, TiRo, ZaDb and so on. */
#pragma once

#include <string_view>

#include "objects/value.h"

namespace tovk {

/* Gives the form's default resources the standard font of this name, unless they have a font of the name or
 * it is no such name. A new Font dictionary gets ZaDb too, which check boxes use. */
void addDefaultFont(KelObj form, std::string_view resourceName);

}  // namespace tovk
