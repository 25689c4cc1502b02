/* A copy of the client's TOVKInitRec for this thread. Paths are UTF-8. */
#pragma once

#include "support/memory.h"
#include "tovk/library.h"

namespace tovk {

/* A folder with fonts or CMap files. The second path is an optional companion that the client gave, and
 * usually empty. */
struct ResourceFolder {
  String path;
  String second;
};

struct StartRecord : BXAlloc {
  Vector<ResourceFolder> folders;   /* the client's, then the machine's */
  bool usesConfiguredFonts = false; /* also those in the folders of Fontconfig's configuration */
  String fontPath;
  String secondFontPath;
  BXExtensionPhaseReporter plugInReporter = {};
};

const StartRecord& startRecord();

void startRecordInit(const TOVKInitRec& given);
void startRecordTerm();

/* The folders of the machine: below TOVK_DATA_DIR of the environment, else below the data folder that the
 * library was built with. */
Vector<String> machineFolders();

}  // namespace tovk
