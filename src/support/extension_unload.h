/* Whoever keeps something for plug-ins (file systems, notifications) hears here when one of them goes away,
 * and drops what it keeps. The procedure registered last is called first. */
#pragma once

#include "tovk/bx.h"

namespace tovk {

void BXRegisterExtensionUnloadProc(void (*procedure)(BXExtension extension));

/* Tells them; the extension manager calls it (frame/extensions.h). */
void extensionUnloads(BXExtension extension);

void extensionUnloadInit();
void extensionUnloadTerm();

}  // namespace tovk
