/* Runs content through the interpreter, and passes its events on to a client's monitor. */
#pragma once

#include "tovk/pd/enumeration.h"

namespace tovk {

/* PDPageEnumContents with a choice of optional content; null is the document's context. */
void PDPageEnumContentsEx(PDPage page, const ContentEnumMonitor* monitor, void* clientData,
                          PDOCContext ocContext);

}  // namespace tovk
