/*
 * Keeps an IETextInstance with a graphics::Text under one key and reads it back. bindTextInstance
 * moves the instance to the heap and registers it with a callback that deletes it; textInstanceOf
 * looks up the same key, and unicodeOfCodes turns such an instance into text.
 */
#include "graphics/text/text_instance.h"

#include "fonts/encodings/font_text.h"
#include "support/text/text.h"

namespace tovk {
namespace {

constexpr const char* instanceKey = "PELLTXT";

}  // namespace

std::vector<std::u16string> unicodeOfCodes(const IETextInstance& instance) {
  std::vector<std::u16string> characters(instance.placed.size());
  if (!instance.actualText.empty() && !characters.empty()) {
    const TextHolder text(
        BXTextFromSizedPDText(instance.actualText.data(), checkedCast<int32_t>(instance.actualText.size())));
    characters[0] = textUnits(text.get());
    return characters;
  }
  // `codes` is consumed in step with `placed`, so both must list the same codes in the same order.
  // Lengths 1 and 2 take byte 0, then bytes 1 and 2.
  std::string_view rest = instance.codes;
  for (size_t n = 0; n < characters.size(); ++n) {
    const size_t length = instance.placed[n].shown.length;
    characters[n] = std::u16string_view(unicodeOfCodes(instance.font, rest.substr(0, length)));
    rest.remove_prefix(length);
  }
  return characters;
}

void bindTextInstance(graphics::Text& text, IETextInstance instance) {
  auto owned = std::make_unique<IETextInstance>(std::move(instance));
  text.RegisterInstance(instanceKey, owned.get(),
                        [](void* bound) { delete static_cast<IETextInstance*>(bound); });
  // Released only after registration, so an exception before that still frees the instance.
  static_cast<void>(owned.release());
}

const IETextInstance* textInstanceOf(const graphics::Text& text) {
  return static_cast<const IETextInstance*>(text.NGetInstance(instanceKey));
}

}  // namespace tovk
