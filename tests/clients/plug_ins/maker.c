/* Serves a table of its own. It is linked with nothing: all that it calls comes through tables. */
#include "tovk/plugin.h"

/* Offers a table named "Numbers" whose entry 1 doubles an integer. Setup keeps the core table it
   is handed, the first phase uses that to get the support table, and the support table registers
   provide. Each step depends on the pointer stored by the one before. */
static HFT core, support, table;

static int twice(int number) { return 2 * number; }

static HFT provide(BXHFTServer server, uint32_t version, void* clientData) {
  (void)clientData;
  if (version > 1) return NULL;
  /* Built at the first request and then kept, so later callers see the entries that others have
     replaced. */
  if (!table) {
    table = ((HFT(*)(BXHFTServer, int32_t))support[8])(server, 2);
    ((void (*)(HFT, int32_t, BXProcedure, uint32_t))support[10])(table, 1, (BXProcedure)twice,
                                                                 kHFTEntryReplaceable);
  }
  return table;
}

static BXBool serve(void) {
  /* A table kept from an earlier start must not be served again. */
  table = NULL;
  const BXAtom name = ((BXAtom(*)(const char*))core[5])("PellSupport");
  support = ((HFT(*)(BXAtom, uint32_t))core[10])(name, 0x70000);
  return support && ((BXHFTServer(*)(const char*, BXHFTProvideProc, BXHFTDestroyProc, void*))support[6])(
                        "Numbers", provide, NULL, NULL) != NULL;
}

static BXBool handshake(uint32_t version, BXExtensionHandshakeData* data) {
  data->name = ((BXAtom(*)(const char*))core[5])("TEST:maker");
  data->firstPhase = serve;
  return version == kBXPlugInVersion;
}

static BXBool setup(uint32_t version, BXExtensionSetupData* data) {
  core = data->core;
  data->handshake = handshake;
  return version == kBXPlugInVersion;
}

BXBool PlugInMain(uint32_t hostVersion, uint32_t* version, BXPlugInSetupProc* setupProc,
                  const BXPlugInModule* module) {
  *version = kBXPlugInVersion;
  *setupProc = setup;
  return hostVersion == kBXPlugInVersion && module->module != NULL;
}
