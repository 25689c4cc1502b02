#include "document/globals.h"

#include <algorithm>

#include "document/document.h"
#include "document/pages/thumbnails.h"
#include "document/security/standard_security.h"
#include "objects/document.h"
#include "support/extensions/extension_unload.h"
#include "support/text/host_encodings.h"
#include "support/text/text.h"

namespace tovk {
namespace {

constexpr int32_t objectStorage = 2097152; /* bytes of object values that a document keeps in memory */
constexpr int32_t documentCachePriority = 150;

/* Frees the page records and thumbnails of `doc` that nobody holds. Returns whether there were any. */
bool PDPurgeDocCaches(PDDoc doc) {
  bool any = false;
  ignoreErrors([&] { any = PDDocFlushPageCache(doc); });
  ignoreErrors([&] { any |= PDDocFlushThumbCache(doc); });
  return any;
}

/* Low-memory callback. Purges only one document, since it is called again while memory is still short. */
BXBool PDPurgeDocCachesProc(size_t, void*) {
  return std::ranges::any_of(globals().documents, PDPurgeDocCaches);
}

}  // namespace

PDGlobals& makeGlobals() {
  if (!block().pd) block().pd = new PDGlobals;
  return *block().pd;
}

void fillHostTables(PDGlobals& state) {
  state.toHost.fill(noCounterpart);
  state.fromHost.fill(noCounterpart);
  for (int code = 0; code < 256; ++code) {
    const char byte = static_cast<char>(code);
    char16_t unit;
    char host[4];
    int32_t status = kConverted;
    if (BXPDFDocToUCS2BE(&byte, 1, &unit, sizeof unit) != sizeof unit) continue;
    if (BXUCS2ToHostEncoding(state.hostEncoding, &unit, sizeof unit, host, sizeof host, &status) != 1 ||
        status != kConverted)
      continue;
    state.toHost[code] = static_cast<uint8_t>(host[0]);
    state.fromHost[static_cast<uint8_t>(host[0])] = static_cast<uint16_t>(code);
  }
}

/* Drops the handlers of a plug-in. Documents that use them are closed before plug-ins are unloaded, unless
 * the plug-in failed to start. */
static void forgetHandlersOf(BXExtension owner) {
  const auto isOwn = [owner](const auto& handler) { return handler.owner == owner; };
  std::erase_if(globals().cryptHandlers, isOwn);
  std::erase_if(globals().permHandlers, isOwn);
  std::erase_if(globals().fileSpecHandlers, isOwn);
  if (globals().usageRightsOwner == owner) globals().usageRights = nullptr;
}

void PDLayerInit() {
  PDSetHostEncoding(hostEncoding(), 0); /* also creates the thread's PDGlobals */
  KelSetMaxDocStorage(objectStorage);
  KelSetFileSpecProc(PDKelFileSpecProc);
  BXMemoryPurgeProcAdd(PDPurgeDocCachesProc, nullptr, documentCachePriority);
  registerCryptFilter();
  BXRegisterExtensionUnloadProc(forgetHandlersOf);
  PDRegisterCryptHandler(PDMakeStdSecurityHandler(), "Standard");
}

void PDLayerTerm() {
  PDDocCloseAll();
  unregisterCryptFilter();
  BXMemoryPurgeProcRemove(PDPurgeDocCachesProc, nullptr);
  delete std::exchange(block().pd, nullptr);
}

}  // namespace tovk
