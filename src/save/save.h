/* Saves the objects of a document: see saver.h for how. */
#pragma once

#include "save/saver.h"

namespace tovk {

/* Writes the document into a file: a whole one into an empty file, an update behind the bytes that the
 * document was read from. When that fails, what was written is of no use, and the document is as it was. */
void KelDocSaveFull(KelDoc doc, BXFile file, const KelSaveRequest& request);

/* The same with the document's own file: appends an update, and cuts it off again when that fails. */
void KelDocAppendUpdate(KelDoc doc, KelSaveRequest& request);

/* Whether an update cannot say what has changed. The key is the one that the next save shall use. */
bool KelDocNeedsFullSave(KelDoc doc, const KelDocCryptKey& key, bool otherVersionAllowed);

}  // namespace tovk
