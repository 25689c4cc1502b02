/* What the page content model keeps about each document, and how its objects outlive one.
 *
 * An object that stands for something in a document is on that document's live list. When the document
 * closes, that something is copied into the scratch document, where objects that clients make from nothing
 * live too. The scratch document is made on first need and closed when nothing uses it any more. */
#pragma once

#include "content/object_cache.h"

namespace tovk {

struct PDEDocData : BXAlloc {
  PDEDocData() { BXDLListInit(&liveList); }

  BXDLList liveList;
  PDEObjCache cache;
};

/* Made on first need. */
PDEDocData& PDEDocDataGet(KelDoc doc);
/* That of the thread for a null document. */
BXDLList& PDELiveListGet(KelDoc doc);

KelDoc PDEGetScratchKelDoc();

/* Raises notPermitted unless the document of `obj`, if it has one, allows the operation. */
void PDERequirePermission(KelObj obj, int32_t object, int32_t operation);

void PDEDocDataInit();
void PDEDocDataTerm();

}  // namespace tovk
