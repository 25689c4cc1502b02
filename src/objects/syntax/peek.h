/* Parses an indirect object without loading it into the document. For a caller that inspects thousands of
 * objects once each, loading them all would cost too much memory. */
#pragma once

#include "objects/syntax/parsed_value.h"

namespace tovk {

/* Parses the object into `tree`; its strings are not decrypted. Returns false when the object is loaded
 * already or cannot be parsed; the caller then reads it the usual way. */
bool KelObjEntryPeek(KelIndirectEntry* entry, ObjTree& tree);
/* Like KelObjEntryPeek, for the object that an indirect reference points to. Returns false for a direct
 * object. */
bool KelObjPeek(KelObj object, ObjTree& tree);

/* Whether a reference leads to an object that the file has as null, and not to one that is lost or damaged.
 * Call this before the object is loaded. */
bool KelObjIsNullInFile(KelObj reference);

/* Returns false if the text of an object that is not loaded shows that it is no dictionary with `key`. This
 * is much faster than to parse it. */
bool KelObjMayHaveKey(KelObj object, std::string_view key);

}  // namespace tovk
