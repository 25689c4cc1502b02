#include "graphics/text/text_instance.h"

namespace tovk {
namespace {

constexpr const char* instanceKey = "PELLTXT";

}  // namespace

void bindTextInstance(graphics::Text& text, IETextInstance instance) {
  auto owned = std::make_unique<IETextInstance>(std::move(instance));
  text.RegisterInstance(instanceKey, owned.get(),
                        [](void* bound) { delete static_cast<IETextInstance*>(bound); });
  static_cast<void>(owned.release());
}

const IETextInstance* textInstanceOf(const graphics::Text& text) {
  return static_cast<const IETextInstance*>(text.NGetInstance(instanceKey));
}

}  // namespace tovk
