/* Where the objects of a document lie in its file, whatever is in memory. */
#pragma once

#include <optional>

#include "objects/entry.h"

namespace tovk {

struct KelFilePlace {
  uint64_t offset = 0;       /* in bytes from the file's header */
  uint32_t objStmNumber = 0; /* the object stream that holds the object; 0 for none */
  uint32_t objStmIndex = 0;
};

/* Returns where the object is stored, according to the newest cross-reference section that lists it;
 * nothing when the file does not have the object. */
std::optional<KelFilePlace> KelDocFindInFile(KelDoc doc, const KelIndirectEntry* entry);

/* Drops the loaded value of an indirect object, so that it is read again from the file. Returns false when
 * the file does not have the object, or an update file had a later state of it. C linkage: plug-ins call it
 * through an HFT. */
extern "C" BXBool KelObjRevert(KelObj* obj);

/* Before a save that changes how objects are compressed: loads what lies in object streams, and empties the
 * collections. */
void KelDocLoadCompressedAndClearCollections(KelDoc doc);

}  // namespace tovk
