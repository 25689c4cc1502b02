/* Saves the objects of a document. saver.h describes how they are written. */
#pragma once

#include "save/saver.h"

namespace tovk {

/* Writes a whole file or an update, as the request's flags say. For a full save, `file` is empty. For an
 * incremental one, it holds the bytes that the document was read from, and the update is appended. On failure
 * the output is useless, and the document is unchanged. */
void KelDocSaveFull(KelDoc doc, BXFile file, const KelSaveRequest& request);

/* Appends an incremental update to the document's own file, and cuts it off again when the save fails. */
void KelDocAppendUpdate(KelDoc doc, KelSaveRequest& request);

/* Whether the changes need a full save, because an incremental update cannot express them. `key` is the
 * encryption key that the next save is to use. */
bool KelDocNeedsFullSave(KelDoc doc, const KelDocCryptKey& key, bool otherVersionAllowed);

}  // namespace tovk
