/* Extensions: the library itself, and the plug-ins of the folder beside the program (tovk/plugin.h).
 *
 * A plug-in that fails at any step is dropped, with everything that it replaced, served and registered, while
 * the others go on; the client of TOVKInit hears of it only through the reporter that it gave. */
#pragma once

#include "tovk/library.h"

namespace tovk {

/* The library's own extension. */
BXExtension BXGetCurrentExtension();

/* Makes the library's extension and serves the core functions. */
void BXExtensionMgrInit();
void BXExtensionMgrTerm();

/* Loads the plug-ins in the order of their names, and runs each start-up step for all of them before the
 * next. */
void PlugInLoadAll();
void PlugInUnloadAll();

}  // namespace tovk
