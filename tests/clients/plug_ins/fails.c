/* Replaces an entry, registers handlers of all kinds and a procedure, and then gives up. */
#define PLUG_IN_NAME "TEST:fails"
#include <stdlib.h>

#include "../plug_in.h"

static int broken(int number) { return number - 1000; }

static BXAtom subtype(PDAnnotHandler* handler) {
  (void)handler;
  return BXAtomFromString("TEST_Gone");
}

static BXAtom link(PDAnnotHandler* handler) {
  (void)handler;
  return BXAtomFromString("Link");
}

static PDAnnotHandler gone = {.size = sizeof gone, .GetType = subtype};
static PDAnnotHandler links = {.size = sizeof links, .GetType = link};

static uint32_t authorize(PDDoc doc, const void* authData, uint32_t wanted) {
  (void)doc, (void)authData;
  return wanted;
}

static const PDCryptHandlerRec security = {.size = sizeof security, .authorize = authorize};

static BXBool secondPhase(void) {
  PDRegisterCryptHandler(&security, "TEST_Gone");
  BXRegisterWarningHandler((BXWarningProc)abort, UINT32_MAX, NULL);
  PDRegisterAnnotHandler(&gone);
  PDRegisterAnnotHandler(&links); /* in place of the library's own */
  HFT numbers = BXGetHFTByNameAndVersion(BXAtomFromString("Numbers"), 1);
  HFTReplaceEntry(numbers, 1, (BXProcedure)broken, kHFTEntryReplaceable);
  /* Without an owner it stays, and is called at the end of the start. */
  BWExtensionMgrRegisterNotification(kBXNotifyLibraryDidInit, NULL, (BXProcedure)hearOfTheStart, NULL);
  return 0;
}
