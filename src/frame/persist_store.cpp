#include "frame/persist_store.h"

#include "platform/tav/interfaces.h"
#include "platform/tav/streams.h"

namespace tovk {
namespace {

#define PERSIST_DATA_STORE(METHOD) \
  METHOD(New, "TOVKTAVNewPersistDataStoreProc", TAVRef<TAVDataStore>, TAVDataStore&)
TAV_INTERFACE(TOVKTAVPersistDataStoreInterface, PERSIST_DATA_STORE)

}  // namespace

void TOVKPersistStoreRegister() {
  TAVRegisterProcs(TOVKTAVPersistDataStoreInterface{.New = TAVPersistDataStoreNew});
}

void TOVKPersistStoreUnregister() { TAVUnregister<TOVKTAVPersistDataStoreInterface>(); }

}  // namespace tovk
