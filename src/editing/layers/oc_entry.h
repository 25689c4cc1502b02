/* The OC entry, by which an annotation or an XObject depends on an optional content group or membership
 * dictionary. A PDOCMD ("membership") stands for either. */
#pragma once

#include "tovk/pdoc/types.h"

namespace tovk {

/* Returns the dictionary to store in an OC entry. Raises for a destroyed membership. */
KelObj referenceTo(PDOCMD membership);

/* Sets the OC entry of `holder`; a null membership removes it. Raises without edit permission, or for a
 * membership of another document. */
void setOCEntry(KelObj holder, PDOCMD membership);

}  // namespace tovk
