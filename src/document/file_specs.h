/* File specifications, for the layers above: making them, and the handlers that clients registered. */
#pragma once

#include "support/memory.h"
#include "support/text/text.h"
#include "tovk/pd/files.h"

namespace tovk {

struct RegisteredFileSpecHandler {
  BXAtom name;
  BXFileSys fileSys;
  const PDFileSpecHandlerRec* record; /* the client's */
  void* clientData;
};

/* A file name as a specification has it: text, or UTF-8, which some writers put there. */
TextHolder fileNameText(std::string_view bytes);

PDFileSpec PDFileSpecNewKelObjFromString(PDDoc doc, std::string_view path);

/* The external file that a stream's F entry names, if it lies in the folder of the document's file or below.
 * Leaves the path null for any other. */
void PDKelFileSpecProc(KelObj spec, BXFileSys* fileSys, BXPathName* path);

}  // namespace tovk
