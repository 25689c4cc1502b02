/* Callbacks for the unloading of a plug-in, so that subsystems can drop what it registered (file systems,
 * notifications). The one registered last is called first. */
#pragma once

#include "tovk/bx.h"

namespace tovk {

void BXRegisterExtensionUnloadProc(void (*procedure)(BXExtension extension));

/* Runs the callbacks. The extension manager calls it (frame/extensions.h). */
void extensionUnloads(BXExtension extension);

void extensionUnloadInit();
void extensionUnloadTerm();

}  // namespace tovk
