#include "support/records.h"

namespace tovk {

void PDECopyAttrsToBuffer(void* target, size_t targetSize, const void* source, size_t sourceSize) {
  require(target);
  const size_t common = std::min(targetSize, sourceSize);
  if (common > 0) std::memmove(target, source, common);
  std::memset(static_cast<char*>(target) + common, 0, targetSize - common);
}

}  // namespace tovk
