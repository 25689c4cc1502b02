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

static BXErrorCode leaveFileOpen(void) {
  BXPathName path = BXPathFromPlatformPath("/proc/self/exe");
  BXFile left;
  BXExceptionFrame frame;
  BXPushExceptionFrame(&frame, NULL);
  if (_setjmp(frame.jump) == 0) {
    frame.code = BXFileSysOpenFile(&ownFiles, path, kBXFileRead, &left);
    BXPopExceptionFrame();
  }
  BXFileSysReleasePathName(NULL, path);
  return frame.code;
}

static BXBool secondPhase(void) {
  ownFiles = *BXGetDefaultFileSys();
  ownFiles.close = closeOwn;
  if (leaveFileOpen()) return 0;
  numbers = BXGetHFTByNameAndVersion(BXAtomFromString("Numbers"), 1);
  HFTReplaceEntryEx(numbers, 1, (BXProcedure)oneMore, self, kHFTEntryReplaceable);
  return 1;
}
