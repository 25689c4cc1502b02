/* A plug-in that reports every document that its program opens. Build it as a shared object with the ending
 * .ppi, and put it into the folder pdfplug_ins beside the program. */
#include <stdio.h>

#include "tovk/plugin.h"
#include "tovk/tovk.h"

static _Thread_local BXExtension self; /* each thread starts the plug-in for itself */

static void documentDidOpen(PDDoc doc, void* unused) {
  (void)unused;
  fprintf(stderr, "opened a document of %d pages\n", PDDocGetNumPages(doc));
}

static BXBool start(void) {
  BWExtensionMgrRegisterNotification(kBXNotifyDocDidOpen, self, (BXProcedure)documentDidOpen, NULL);
  return true;
}

static BXBool handshake(uint32_t version, BXExtensionHandshakeData* data) {
  (void)version;
  data->name = BXAtomFromString("Example:Reporter");
  data->thirdPhase = start;
  return true;
}

static BXBool setUp(uint32_t version, BXExtensionSetupData* data) {
  (void)version;
  self = data->extension;
  data->handshake = handshake;
  return true;
}

BXBool PlugInMain(uint32_t hostVersion, uint32_t* version, BXPlugInSetupProc* setup,
                  const BXPlugInModule* module) {
  (void)hostVersion;
  (void)module;
  *version = kBXPlugInVersion;
  *setup = setUp;
  return true;
}
