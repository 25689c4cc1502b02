/*
 * Builds both kinds of buffer on one record with a release callback; for a block of its own, that
 * callback is free.
 */
#include "platform/tav/shared_buffer.h"

#include <cstdlib>
#include <new>

namespace tovk {

CTAVSharedBuff::CTAVSharedBuff(size_t size) {
  // One byte is allocated for size 0, so null means only that memory ran out.
  void* data = std::calloc(size ? size : 1, 1);
  if (data) *this = CTAVSharedBuff(data, size, [](void* data, void*) { std::free(data); });
}

CTAVSharedBuff::CTAVSharedBuff(void* data, size_t size, ReleaseProc release, void* word)
    : bytes_(new(std::nothrow) Bytes(static_cast<uint8_t*>(data), size, release, word)) {
  if (!bytes_ && release) release(data, word);
}

}  // namespace tovk
