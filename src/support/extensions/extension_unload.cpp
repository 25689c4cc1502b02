/*
 * Keeps, in the thread's block, the unload callbacks and the plug-in that is now running.
 * PlugInScope swaps in a plug-in and puts the former one back at its end, so scopes may nest.
 * extensionUnloadInit must come before all other calls here, since they use its state unchecked.
 */
#include "support/extensions/extension_unload.h"

#include "support/errors.h"
#include "support/memory.h"
#include "support/thread_block.h"

namespace tovk {

struct ExtensionUnloadState : BXAlloc {
  Vector<void (*)(BXExtension)> procedures;
  BXExtension current = nullptr;
};

void extensionUnloadInit() { block().extensionUnload = new ExtensionUnloadState; }

void extensionUnloadTerm() {
  delete block().extensionUnload;
  block().extensionUnload = nullptr;
}

BXExtension currentPlugIn() { return block().extensionUnload->current; }

PlugInScope::PlugInScope(BXExtension plugIn)
    : before_(std::exchange(block().extensionUnload->current, plugIn)) {}
PlugInScope::~PlugInScope() { block().extensionUnload->current = before_; }

void BXRegisterExtensionUnloadProc(void (*procedure)(BXExtension)) {
  block().extensionUnload->procedures.push_back(procedure);
}

void extensionUnloads(BXExtension extension) {
  const auto& procedures = block().extensionUnload->procedures;
  // Errors are caught per callback, so that one failing subsystem does not keep the others from
  // dropping their entries.
  for (auto procedure = procedures.rbegin(); procedure != procedures.rend(); ++procedure)
    ignoreErrors([&] { (*procedure)(extension); });
}

}  // namespace tovk
