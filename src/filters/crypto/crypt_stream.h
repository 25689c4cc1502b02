/* Filters that encrypt and decrypt the streams of a document. An empty key leaves the data as it is. */
#pragma once

#include "filters/crypto/object_crypt.h"
#include "support/streams/stream.h"

namespace tovk {

/* Reads up to `length` bytes of the source; `toTheEnd` reads all. */
IOStm KelDecryptIOStmOpen(IOStm source, uint64_t length, const KelCryptKey& key, int32_t method);

/* Finishing the returned stream writes the last block and, with `finishTarget`, finishes the target. */
IOStm KelEncryptIOStmOpen(IOStm target, bool finishTarget, const KelCryptKey& key, int32_t method);

}  // namespace tovk
