/* How the data of a stream is encrypted: with the document's key, or by a crypt filter. A stream may name
 * its own crypt filter; embedded files share one (EFF). */
#pragma once

#include "objects/document.h"

namespace tovk {

/* The crypt filter that the stream's own filters name, or BXAtomNull. */
BXAtom KelStreamCryptFilterName(KelObj dict);
bool KelStreamIsEmbeddedFile(KelObj dict);
/* The crypt filter that applies to the stream. With `nextSave`, a filter that the stream names counts only
 * if the file to be saved has that filter too; otherwise the default filter applies. */
BXAtom KelStreamCryptFilter(KelDoc doc, KelObj dict, bool nextSave);

/* These wrap a stream in a cipher. Its key derives from an object's number and generation, so the caller
 * must first name that object with a KelCryptScope (objects/document.h). The first decrypts what is read from
 * `source`. The second encrypts what is written to `target`, and finishing it finishes `target`. Without
 * encryption they return `source` or `target` itself. */
IOStm KelStreamDecipher(KelDoc doc, KelObj dict, IOStm source);
IOStm KelStreamEncipher(KelDoc doc, KelObj dict, IOStm target, bool nextSave);

}  // namespace tovk
