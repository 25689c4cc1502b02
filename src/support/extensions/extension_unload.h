/* What a plug-in registers (handlers, file systems, notifications) goes when it is unloaded: a subsystem
 * notes the owner, and drops its entries in a callback. */
#pragma once

#include "support/not_copied.h"
#include "tovk/bx.h"

namespace tovk {

/* The plug-in whose start-up or unload step is running, and to which all belongs that is registered
 * meanwhile; else null. */
BXExtension currentPlugIn();

class PlugInScope : NotCopied {
 public:
  explicit PlugInScope(BXExtension plugIn);
  ~PlugInScope();

 private:
  BXExtension before_;
};

/* The callback that was registered last is called first. */
void BXRegisterExtensionUnloadProc(void (*procedure)(BXExtension extension));

/* Runs the callbacks. The extension manager calls it (frame/extensions.h). */
void extensionUnloads(BXExtension extension);

void extensionUnloadInit();
void extensionUnloadTerm();

}  // namespace tovk
