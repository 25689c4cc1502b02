#include "support/extensions/extension_unload.h"

#include "support/errors.h"
#include "support/memory.h"
#include "support/thread_block.h"

namespace tovk {

struct ExtensionUnloadState : BXAlloc {
  Vector<void (*)(BXExtension)> procedures;
};

void extensionUnloadInit() { block().extensionUnload = new ExtensionUnloadState; }

void extensionUnloadTerm() {
  delete block().extensionUnload;
  block().extensionUnload = nullptr;
}

void BXRegisterExtensionUnloadProc(void (*procedure)(BXExtension)) {
  block().extensionUnload->procedures.push_back(procedure);
}

void extensionUnloads(BXExtension extension) {
  const auto& procedures = block().extensionUnload->procedures;
  for (auto procedure = procedures.rbegin(); procedure != procedures.rend(); ++procedure)
    ignoreErrors([&] { (*procedure)(extension); });
}

}  // namespace tovk
