#include "support/os/random.h"

#include <sys/random.h>

#include <cerrno>

#include "support/errors.h"

namespace tovk {

void KelCryptRandomBytes(void* buffer, size_t size) {
  auto* next = static_cast<unsigned char*>(buffer);
  while (size > 0) {
    ssize_t drawn = getrandom(next, size, 0);
    if (drawn < 0 && errno == EINTR) continue;
    require(drawn > 0, err::internal);
    next += drawn;
    size -= static_cast<size_t>(drawn);
  }
}

}  // namespace tovk
