/* Collections: objects that a save stores together in compressed object streams. */
#pragma once

#include "objects/value.h"
#include "support/memory.h"

namespace tovk {

struct KelIndirectEntry;

struct KelObjCollectionRec : BXAlloc {
  Set<uint32_t> members;           /* object numbers */
  Set<KelObj, KelObjLess> streams; /* the object streams that were written for the collection */
  KelObj firstStream = {};         /* the one of `streams` that new object streams name in Extends */
  bool handedOut = false;          /* a client may have the handle, which must stay valid */
  bool enumerating = false; /* KelObjCollectionEnum is running, so the collection must not be cleared */
};

/* Like KelNewObjCollection, for a collection that no client knows. */
KelObjCollection KelDocAddCollection(KelDoc doc);
KelObjCollectionRec& KelObjCollectionGetRec(KelObjCollection collection);
/* Notes that an object stream was written for the collection; other objects are ignored. */
void KelObjCollectionAddStream(KelObjCollectionRec& collection, KelObj stream);
void KelObjCollectionSetFirstStream(KelObjCollectionRec& collection, KelObj stream);
/* Takes the object out of its collection, if it is in one. */
void KelObjEntryLeaveCollection(KelIndirectEntry* entry);
/* Removes all members and destroys the object streams that were written. */
void KelObjCollectionClear(KelDoc doc, KelObjCollectionRec& collection);

}  // namespace tovk
