#pragma once

#include <cstdint>

namespace tovk {

/* In the order of the operand of Tr. */
enum class TextRenderMode : uint8_t {
  fill,
  stroke,
  fillStroke,
  invisible,
  fillClip,
  strokeClip,
  fillStrokeClip,
  clip
};

/* The modes from here on are the first four, and add the text to the clip. */
inline constexpr int firstClippingMode = static_cast<int>(TextRenderMode::fillClip);

}  // namespace tovk
