/* How the data of a stream is encrypted: with the document's key, or by a crypt filter. A stream may name
 * its own crypt filter; embedded files share one (EFF). */
#pragma once

#include "objects/document.h"

namespace tovk {

/* The crypt filter that the stream's own filters name, or BXAtomNull. */
BXAtom KelStreamCryptFilterName(KelObj dict);
bool KelStreamIsEmbeddedFile(KelObj dict);
/* The crypt filter that applies to the stream. If the file that a save writes lacks the one that the
 * stream names, the default applies. */
BXAtom KelStreamCryptFilter(KelDoc doc, KelObj dict, bool nextSave);

/* For the object of the document's KelCryptScope: a stream that decrypts `source`, or one that encrypts
 * what is written and finishes the target too. Without encryption they return the stream as it is. */
IOStm KelStreamDecipher(KelDoc doc, KelObj dict, IOStm source);
IOStm KelStreamEncipher(KelDoc doc, KelObj dict, IOStm target, bool nextSave);

}  // namespace tovk
