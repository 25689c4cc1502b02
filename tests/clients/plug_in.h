/* The usual beginning of a plug-in that links the library. The file defines PLUG_IN_NAME and `secondPhase`.
 */
#include "tovk/plugin.h"
#include "tovk/tovk.h"

static BXExtension self;
static BXBool secondPhase(void);

static BXBool handshake(uint32_t version, BXExtensionHandshakeData* data) {
  (void)version;
  data->name = BXAtomFromString(PLUG_IN_NAME);
  data->secondPhase = secondPhase;
  return 1;
}

/* Would be called after the start, even if the plug-in failed and is gone. */
static void hearOfTheStart(void* clientData) { (void)clientData; }

static BXBool setup(uint32_t version, BXExtensionSetupData* data) {
  (void)version;
  self = data->extension;
  BWExtensionMgrRegisterNotification(kBXNotifyLibraryDidInit, self, (BXProcedure)hearOfTheStart, NULL);
  data->handshake = handshake;
  return 1;
}

#ifndef PLUG_IN_VERSION
#define PLUG_IN_VERSION kBXPlugInVersion
#endif

BXBool PlugInMain(uint32_t hostVersion, uint32_t* version, BXPlugInSetupProc* setupProc,
                  const BXPlugInModule* module) {
  (void)hostVersion;
  (void)module;
  *version = PLUG_IN_VERSION;
  *setupProc = setup;
  return 1;
}
