/* Runs content through the interpreter, and reports each operator to a client's callbacks
 * (ContentEnumMonitor). */
#pragma once

#include "tovk/pd/enumeration.h"

namespace tovk {

/* Like PDPageEnumContents, but `ocContext` decides which optional content is visible. Null means the
 * document's own context. */
void PDPageEnumContentsEx(PDPage page, const ContentEnumMonitor* monitor, void* clientData,
                          PDOCContext ocContext);

}  // namespace tovk
