/* Settings of the library as a whole, by name: whether it edits, and what it calls itself in the documents
 * that it makes. Plug-ins read them too. */
#pragma once

#include "tovk/bx.h"

namespace tovk {

void BXSetConfiguration(BXAtom key, uintptr_t value);

void configurationInit();
void configurationTerm();

}  // namespace tovk
