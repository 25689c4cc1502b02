#include "frame/client_data.h"

#include <pthread.h>

#include <optional>
#include <utility>

#include "support/memory.h"
#include "support/thread_block.h"
#include "tovk/library.h"

namespace tovk {
namespace {

/* Returns the process-wide key for the client's thread-local data; nullopt if no key could be created. */
const std::optional<pthread_key_t>& slot() {
  static const std::optional<pthread_key_t> key = [] {
    pthread_key_t made;
    return pthread_key_create(&made, nullptr) ? std::nullopt : std::optional(made);
  }();
  return key;
}

/* Makes `data`, which may be null, the thread's client data, and frees the previous block. */
void BXSetClientThreadData(void* data) {
  BXfree(std::exchange(block().clientData, data));
  pthread_setspecific(*slot(), data);
}

}  // namespace

void clientDataFree() {
  if (block().clientData) BXSetClientThreadData(nullptr);
}

}  // namespace tovk

using namespace tovk;

void* TOVKInitThreadLocalData(pthread_key_t* key, size_t size) {
  void* data = key && threadBlock && slot() ? BXcalloc(size, 1) : nullptr;
  if (!data) return nullptr;
  BXSetClientThreadData(data);
  *key = *slot();
  return data;
}
