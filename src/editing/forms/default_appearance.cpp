/*
 * Reads the string token by token, keeping the latest name until a Tf operator turns it into the
 * font, so a later Tf overrides an earlier one.
 */
#include "editing/forms/default_appearance.h"

#include "objects/syntax/tokenizer.h"
#include "support/errors.h"
#include "support/streams/kinds.h"

namespace tovk {

std::optional<AppearanceFont> findAppearanceFont(std::string_view appearance) {
  std::optional<AppearanceFont> name, font;
  unlessDamaged([&] {
    const IOStm stream = BXMemReadStmNew(appearance.data(), appearance.size());
    KelToken token;
    do {
      size_t start = stream->Tell();
      start += KelReadToken(*stream, true, token);
      if (token.is("Tf")) font = name;
      if (token.type != KelTokenWord || !token.text.starts_with('/')) continue;
      // For "/Helv 12 Tf" start is 0 and the scan stops at the space, so end is 5.
      size_t end = start + 1;
      while (end < appearance.size() && !(classesOf(static_cast<uint8_t>(appearance[end])) & kelEndsToken))
        ++end;
      name = {token.text.substr(1), end};
    } while (token.type != KelTokenNone);
  });
  return font;
}

}  // namespace tovk
