/* Where the objects of a document lie in its file, whatever is in memory. */
#pragma once

#include <optional>

#include "objects/entry.h"

namespace tovk {

struct KelFilePlace {
  uint64_t offset = 0;       /* from the header */
  uint32_t objStmNumber = 0; /* not 0: in this object stream, at `objStmIndex` */
  uint32_t objStmIndex = 0;
};

/* What the newest cross-reference section that knows the object says. */
std::optional<KelFilePlace> KelDocFindInFile(KelDoc doc, const KelIndirectEntry* entry);

/* Drops what is in memory, so that an indirect object is read again from the file. 0 when it is not there.
 * Plug-ins reach it through a table, so it has C linkage. */
extern "C" BXBool KelObjRevert(KelObj* obj);

/* After a save to the file that the document continues with: makes streams read from there. */
void KelDocRebindStreams(KelDoc doc);

/* Before a save that changes how objects are compressed: loads what lies in object streams, and empties the
 * collections. */
void KelDocLoadCompressedAndClearCollections(KelDoc doc);

}  // namespace tovk
