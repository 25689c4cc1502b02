/* Locates the font name in a default appearance string (DA), such as "/Helv 12 Tf 0 g". */
#pragma once

#include <optional>

#include "support/memory.h"

namespace tovk {

struct AppearanceFont {
  String resourceName; /* without the slash */
  size_t end;          /* byte offset in the DA string of the first byte after the name */
};

/* Returns the font operand of the last Tf; nullopt when there is none or the string cannot be parsed. */
std::optional<AppearanceFont> findAppearanceFont(std::string_view appearance);

}  // namespace tovk
