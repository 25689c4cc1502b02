/* File specifications, for the layers above: making them, and the handlers that clients registered. */
#pragma once

#include "support/memory.h"
#include "support/text/text.h"
#include "tovk/pd/files.h"

namespace tovk {

struct RegisteredFileSpecHandler {
  BXAtom name;
  BXFileSys fileSys;
  const PDFileSpecHandlerRec* record; /* owned by the client */
  void* clientData;
  BXExtension owner; /* the plug-in that registered it */
};

/* Decodes the file name of a file specification: as UTF-8 when it is valid as such (some producers write
 * that), else as a PDF text string. */
TextHolder fileNameText(std::string_view bytes);

/* Returns a new file specification dictionary whose F is `path`. */
PDFileSpec PDFileSpecNewKelObjFromString(PDDoc doc, std::string_view path);

/* Resolves a stream's F entry to an external file. Leaves `path` null unless the file is in the document's
 * folder or a subfolder. */
void PDKelFileSpecProc(KelObj spec, BXFileSys* fileSys, BXPathName* path);

}  // namespace tovk
