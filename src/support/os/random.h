/* Random bytes from the kernel's own generator. They need no seed and no lock. */
#pragma once

#include <cstddef>

namespace tovk {

/* Fills the buffer, or raises: encryption never goes on with bytes that are not random. */
void KelCryptRandomBytes(void* buffer, size_t size);

}  // namespace tovk
