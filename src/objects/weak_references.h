/* Weak references: values that do not keep their object in a saved file. They are marked by container and
 * key or index (KelDictSetWeakReference, KelArraySetWeakReference), whatever value is there. */
#pragma once

#include "objects/value.h"

namespace tovk {

/* Stays true once anything was marked. */
bool KelDocHasWeakReferences(KelDoc doc);
/* Calls procedure(value, null) for the value in every marked place. */
void KelDocEnumWeakReferences(KelDoc doc, KelObjEnumProc procedure, void* clientData);
/* Destroys the direct values in marked places; references to indirect objects stay. */
void KelDocDropStaleWeakReferences(KelDoc doc);

}  // namespace tovk
