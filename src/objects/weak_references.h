/* Weak references: references that do not make a save keep the object that they point to. The mark is on a
 * key of a dictionary or an index of an array (KelDictSetWeakReference, KelArraySetWeakReference), and
 * applies to whatever value is stored there. */
#pragma once

#include "objects/value.h"

namespace tovk {

/* Whether any key or index in the document was ever marked as weak. */
bool KelDocHasWeakReferences(KelDoc doc);
/* Calls procedure(value, null) for the value at every key and index that is marked as weak. */
void KelDocEnumWeakReferences(KelDoc doc, KelObjEnumProc procedure, void* clientData);
/* Destroys the direct values at keys and indices that are marked as weak; references to indirect objects
 * stay. */
void KelDocDropStaleWeakReferences(KelDoc doc);

}  // namespace tovk
