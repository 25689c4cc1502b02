/* A copy of the client's TOVKInitRec for this thread. Paths are UTF-8. */
#pragma once

#include "support/memory.h"
#include "tovk/library.h"

namespace tovk {

/* A folder with fonts or CMap files. `second` is a further path that the client may give along with
 * `path`; it is usually empty. */
struct ResourceFolder {
  String path;
  String second;
};

struct StartRecord : BXAlloc {
  Vector<ResourceFolder> folders;   /* the client's folders, then `TOVKFontDirsDiscover()` */
  bool usesConfiguredFonts = false; /* whether to search Fontconfig's font folders too */
  String fontPath;
  String secondFontPath;
  BXExtensionPhaseReporter plugInReporter = {};
};

const StartRecord& startRecord();

void startRecordInit(const TOVKInitRec& given);
void startRecordTerm();

/* Returns the existing system folders for fonts and CMaps. They lie below the folder in the environment
 * variable TOVK_DATA_DIR or, if that is not set, below the data folder that the library was built with. */
Vector<String> TOVKFontDirsDiscover();

}  // namespace tovk
