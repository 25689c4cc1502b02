/* Per-document data of the page content model, and how PDE objects outlive their document.
 *
 * Each document has a live list: the PDE objects that wrap one of its KelObjs. When the document closes,
 * those KelObjs are copied into the scratch document, which also holds the objects that clients create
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
/* Returns the live list of `doc`. For a null `doc`, returns the thread's list of PDE objects without a
 * document. */
BXDLList& PDELiveListGet(KelDoc doc);

/* Returns the scratch document, creating it if there is none. */
KelDoc PDEGetScratchKelDoc();

/* Raises notPermitted unless the document of `obj`, if it has one, allows the operation. */
void PDERequirePermission(KelObj obj, int32_t object, int32_t operation);

/* Start and stop listening for the closing and saving of documents. */
void PDEDocDataInit();
void PDEDocDataTerm();

}  // namespace tovk
