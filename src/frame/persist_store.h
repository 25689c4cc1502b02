/* Offers TAVPersistDataStoreNew by name. It copies a data store into memory, for a plug-in or a client's
 * platform layer that needs the bytes after their source is gone. */
#pragma once

namespace tovk {

void TOVKPersistStoreRegister();
void TOVKPersistStoreUnregister();

}  // namespace tovk
