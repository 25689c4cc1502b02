/* Weak references: values that do not keep their object in a saved file. They are marked by container and key
 * or index (KelDictSetWeakReference, KelArraySetWeakReference), whatever stands there. */
#pragma once

#include "objects/value.h"

namespace tovk {

/* Stays true once anything was marked. */
bool KelDocHasWeakReferences(KelDoc doc);
/* Calls procedure(value, null) for what stands in every marked place. */
void KelDocEnumWeakReferences(KelDoc doc, KelObjEnumProc procedure, void* clientData);
/* Destroys what stands in marked places and refers to nothing. */
void KelDocDropStaleWeakReferences(KelDoc doc);

}  // namespace tovk
