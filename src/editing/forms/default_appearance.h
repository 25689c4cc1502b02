/* The font in a default appearance string (DA), such as "/Helv 12 Tf 0 g". All else in it stays as it is. */
#pragma once

#include <optional>

#include "support/memory.h"

namespace tovk {

struct AppearanceFont {
  String resourceName; /* without the slash */
  size_t end;          /* the offset behind the name in the text */
};

/* The operand of the last Tf; nothing when the text has none, or cannot be read. */
std::optional<AppearanceFont> findAppearanceFont(std::string_view appearance);

}  // namespace tovk
