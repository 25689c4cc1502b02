/* Replaces an entry of another plug-in's table, and calls what it replaced. It also leaves a file open on a
 * file system of its own, which the library closes when it stops. */
#define PLUG_IN_NAME "TEST:replacer"
#include "../plug_in.h"

static HFT numbers;

static int oneMore(int number) {
  return ((int (*)(int))HFTGetReplacedEntry(numbers, 1, (BXProcedure)oneMore))(number) + 1;
}

static BXFileSysRec ownFiles;

static BXErrorCode closeOwn(BXMDFile file) { return BXGetDefaultFileSys()->close(file); }

static BXBool secondPhase(void) {
  ownFiles = *BXGetDefaultFileSys();
  ownFiles.close = closeOwn;
  BXFile left;
  BXPathName path = BXPathFromPlatformPath("/proc/self/exe");
  const BXErrorCode error = BXFileSysOpenFile(&ownFiles, path, kBXFileRead, &left);
  BXFileSysReleasePathName(NULL, path);
  if (error) return 0;
  numbers = BXGetHFTByNameAndVersion(BXAtomFromString("Numbers"), 1);
  HFTReplaceEntryEx(numbers, 1, (BXProcedure)oneMore, self, kHFTEntryReplaceable);
  return 1;
}
