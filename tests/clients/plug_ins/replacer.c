/* Replaces an entry of another plug-in's table, and calls what it replaced. */
#define PLUG_IN_NAME "TEST:replacer"
#include "../plug_in.h"

static HFT numbers;

static int oneMore(int number) {
  return ((int (*)(int))HFTGetReplacedEntry(numbers, 1, (BXProcedure)oneMore))(number) + 1;
}

static BXBool secondPhase(void) {
  numbers = BXGetHFTByNameAndVersion(BXAtomFromString("Numbers"), 1);
  HFTReplaceEntryEx(numbers, 1, (BXProcedure)oneMore, self, kHFTEntryReplaceable);
  return 1;
}
