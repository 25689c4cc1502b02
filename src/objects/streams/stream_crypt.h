/* How the data of a stream is enciphered: by the document's key, or by a crypt filter. A stream may name one
 * of its own; files that are embedded have one for them all. */
#pragma once

#include "objects/document.h"

namespace tovk {

/* The crypt filter that the stream's own filters name, or BXAtomNull. */
BXAtom KelStreamCryptFilterName(KelObj dict);
bool KelStreamIsEmbeddedFile(KelObj dict);
/* The crypt filter that holds for the stream. The file that a save writes need not have the one that the
 * stream names; then it is enciphered like the others. */
BXAtom KelStreamCryptFilter(KelDoc doc, KelObj dict, bool nextSave);

/* For the object of the document's KelCryptScope: a stream of deciphered data over `source`, or one that
 * enciphers what is written and finishes the target too. When there is nothing to do, they answer the stream
 * as it is. */
IOStm KelStreamDecipher(KelDoc doc, KelObj dict, IOStm source);
IOStm KelStreamEncipher(KelDoc doc, KelObj dict, IOStm target, bool nextSave);

}  // namespace tovk
