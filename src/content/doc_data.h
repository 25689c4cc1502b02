/* Per-document data of the page content model, and how PDE objects outlive what they stand for.
 *
 * Each document has a live list: the PDE objects that wrap one of its KelObjs. When the document closes,
 * those KelObjs are copied into the scratch document, which also holds the objects that clients create
 * without a document. The same is done before a full save with the KelObjs that it is going to drop, such as
 * an image that a client has cut and not pasted yet. The scratch document is created on first use and closed
 * when nothing uses it any more. */
#pragma once

#include "content/object_cache.h"

namespace tovk {

struct PDEDocData : BXAlloc {
  PDEDocData() { BXDLListInit(&liveList); }

  BXDLList liveList;
  PDEObjCache cache;
  /* The optional content groups of this document that a save has copied into the scratch document along with
   * something else, by the KelObjIdentity of the copy. */
  HashMap<uint64_t, KelObj> originalGroups;
};

/* Returns the data of `doc`, creating it on first use. */
PDEDocData& PDEDocDataGet(KelDoc doc);
/* Returns the live list of `doc`. For a null `doc`, returns the thread's list of PDE objects without a
 * document. */
BXDLList& PDELiveListGet(KelDoc doc);

/* Returns the scratch document, creating it if there is none. */
KelDoc PDEGetScratchKelDoc();
bool PDEIsScratchKelDoc(KelDoc doc);
/* If `copy` is the scratch document's copy of an optional content group of `doc`, returns that group; else
 * the null object. What comes back to `doc` thus lies in the same layer as before. */
KelObj PDEDocDataOriginalGroup(KelDoc doc, KelObj copy);

/* Raises notPermitted unless the document of `obj`, if it has one, allows the operation. */
void PDERequirePermission(KelObj obj, int32_t object, int32_t operation);

/* Start and stop listening for the closing and saving of documents. */
void PDEDocDataInit();
void PDEDocDataTerm();

}  // namespace tovk
