/* Random bytes from the kernel's own generator. They need no seed and no lock. */
#pragma once

#include <cstddef>

namespace tovk {

/* Fills the buffer, or raises: nothing is ever enciphered under bytes that were not drawn. */
void KelCryptRandomBytes(void* buffer, size_t size);

}  // namespace tovk
