/* Extensions: the library itself, and the plug-ins in a folder next to the executable (tovk/plugin.h).
 *
 * A plug-in that fails at any step is unloaded. Its HFT servers, the HFT entries that it replaced, and
 * whatever it registered (file systems, notifications, handlers) are removed; the other plug-ins go on. The
 * caller of TOVKInit learns of the failure only through its `plugInReporter` callbacks. */
#pragma once

#include "tovk/library.h"

namespace tovk {

/* Returns the extension record that stands for the library itself. */
BXExtension BXGetCurrentExtension();

/* Creates this thread's list of extensions, with the library itself as its only entry. */
void BXExtensionMgrInit();
void BXExtensionMgrTerm();

/* Loads the plug-ins in the order of their file names, but tovkibpi.ppi first. Each start-up step runs for
 * all plug-ins before the next step begins. */
void PlugInLoadAll();
void PlugInUnloadAll();

}  // namespace tovk
