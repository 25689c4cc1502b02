/* Per-document data of the page content model, and how PDE objects outlive their document.
 *
 * A PDE object that wraps a KelObj is on the live list of that object's document. When the document
 * closes, the KelObj is copied into the scratch document, which also holds the objects that clients create
 * without a document. The scratch document is created on first use and closed when nothing uses it any
 * more. */
#pragma once

#include "content/object_cache.h"

namespace tovk {

struct PDEDocData : BXAlloc {
  PDEDocData() { BXDLListInit(&liveList); }

  BXDLList liveList;
  PDEObjCache cache;
};

/* Returns the data of `doc`, creating it on first use. */
PDEDocData& PDEDocDataGet(KelDoc doc);
/* Returns the live list of `doc`, or the thread's list if `doc` is null. */
BXDLList& PDELiveListGet(KelDoc doc);

KelDoc PDEGetScratchKelDoc();

/* Raises notPermitted unless the document of `obj`, if it has one, allows the operation. */
void PDERequirePermission(KelObj obj, int32_t object, int32_t operation);

void PDEDocDataInit();
void PDEDocDataTerm();

}  // namespace tovk
