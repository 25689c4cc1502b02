/*
 * Asks the client's callback to resolve a file specification and opens the result only if it lies
 * beside the document's own file; a refusal yields an empty memory stream.
 */
#include "objects/streams/external_data.h"

#include "support/files/error_codes.h"
#include "support/files/file_system.h"
#include "support/streams/kinds.h"

namespace tovk {

IOStm KelOpenExternalData(KelDoc doc, KelObj fileSpec) {
  BXFileSys fileSys = nullptr;
  BXPathName found = nullptr;
  if (kelState().fileSpec && doc->readsOtherFiles) kelState().fileSpec(fileSpec, &fileSys, &found);
  if (!found) return BXMemReadStmNew(nullptr, 0);
  PathName path(found, fileSys, false, true);
  PathName own = doc->file ? PathName(doc->file) : PathName();
  // The file systems are compared first because one of them then judges both paths.
  bool isBeside = own.GetFileSys() == path.GetFileSys() &&
                  BXFileSysIsFileBeside(path.GetFileSys(), path.Get(), own.Get());
  if (!isBeside) return BXMemReadStmNew(nullptr, 0);
  return BXFileReadStmNew(File::Open(path, kBXFileRead));
}

}  // namespace tovk
