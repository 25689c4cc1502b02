#include "frame/client_data.h"

#include <pthread.h>

#include "support/memory.h"
#include "support/thread_block.h"
#include "tovk/tovk.h"

namespace tovk {
namespace {

pthread_key_t slot() {
  static const pthread_key_t key = [] {
    pthread_key_t made = 0;
    pthread_key_create(&made, nullptr);
    return made;
  }();
  return key;
}

}  // namespace

void clientDataFree() {
  BXfree(block().clientData);
  block().clientData = nullptr;
  pthread_setspecific(slot(), nullptr);
}

}  // namespace tovk

using namespace tovk;

void* TOVKInitThreadLocalData(pthread_key_t* key, size_t size) {
  void* data = BXcalloc(size, 1);
  if (!data) return nullptr;
  clientDataFree();
  block().clientData = data;
  pthread_setspecific(slot(), data);
  *key = slot();
  return data;
}
