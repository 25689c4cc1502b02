/* The 14 standard fonts under their conventional resource names in forms: Helv, TiRo, ZaDb and so on. */
#pragma once

#include <string_view>

#include "objects/value.h"

namespace tovk {

/* Adds the standard font called `resourceName` to the form's default resources (DR). Does nothing if the
 * name is already there or is not one of the 14. A newly created Font dictionary also gets ZaDb, which
 * check boxes use. */
void addDefaultFont(KelObj form, std::string_view resourceName);

}  // namespace tovk
