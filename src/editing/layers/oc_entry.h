/* The OC entry, by which an annotation or an XObject depends on a membership. */
#pragma once

#include "tovk/pdoc/types.h"

namespace tovk {

/* The dictionary to store for a membership. Raises for a dead one. */
KelObj referenceTo(PDOCMD membership);

/* Checks the permission and the document. A null membership removes the entry. */
void setOCEntry(KelObj holder, PDOCMD membership);

}  // namespace tovk
