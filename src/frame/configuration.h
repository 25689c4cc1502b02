/* Named settings of the library as a whole, such as whether editing is allowed and the product name
 * written into new documents. Plug-ins read them too. */
#pragma once

#include "tovk/bx.h"

namespace tovk {

void BXSetConfiguration(BXAtom key, uintptr_t value);

void configurationInit();
void configurationTerm();

}  // namespace tovk
