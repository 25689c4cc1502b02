/* The color spaces that device colors are taken to mean where a document does not say. */
#pragma once

#include "frame/bindings/qel.h"

namespace tovk {

/* Of a thread without settings of its own: 0 gray, 1 RGB, 2 CMYK; empty for other selectors. */
CQELColorSpace MakeDefaultWorkingSpace(int32_t selector);

}  // namespace tovk
