/* Random bytes from the operating system, fit for keys. */
#pragma once

#include <cstddef>

namespace tovk {

void randomBytes(void* to, size_t size);

}  // namespace tovk
