/* Replaces an entry and listens, and then gives up. */
#define PLUG_IN_NAME "TEST:fails"
#include "../plug_in.h"

static int broken(int number) { return number - 1000; }
static void hear(void* clientData) { *(int*)clientData = 1; /* raises a signal, should it ever be called */ }

static BXBool secondPhase(void) {
  HFT numbers = BXGetHFTByNameAndVersion(BXAtomFromString("Numbers"), 1);
  HFTReplaceEntry(numbers, 1, (BXProcedure)broken, kHFTEntryReplaceable);
  BWExtensionMgrRegisterNotification(kBXNotifyLibraryDidInit, self, (BXProcedure)hear, NULL);
  return 0;
}
