/* Saves the objects of a document: see saver.h for how. */
#pragma once

#include "save/saver.h"

namespace tovk {

/* Writes the document into a file: in full into an empty file, or as an update after a copy of the bytes
 * that it was read from. On failure the output is useless, and the document is unchanged. */
void KelDocSaveFull(KelDoc doc, BXFile file, const KelSaveRequest& request);

/* Appends an incremental update to the document's own file, and cuts it off again when the save fails. */
void KelDocAppendUpdate(KelDoc doc, KelSaveRequest& request);

/* Whether an incremental update cannot express the changes. The key is the one that the next save is to
 * use. */
bool KelDocNeedsFullSave(KelDoc doc, const KelDocCryptKey& key, bool otherVersionAllowed);

}  // namespace tovk
