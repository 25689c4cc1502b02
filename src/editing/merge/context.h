/* What one insertion or replacement of pages has copied.
 *
 * Every object is copied once, however many pages, bookmarks or destinations reach it. A copy never follows a
 * reference to what belongs to other pages: a page, an annotation, a form field or an article thread. The
 * place is remembered, and gets that object's copy once all pages are there. References to what was not
 * copied stay null. So a page brings nothing of the other pages along. */
#pragma once

#include "document/document.h"
#include "editing/containers.h"
#include "interactive/entries.h"
#include "objects/guarded_walks.h"

namespace tovk {

struct ObjectPair {
  KelObj source, copy;
};

class PDMergeCtx {
 public:
  PDMergeCtx(PDDoc target, PDDoc source);

  /* The object as the target can hold it, with all that it refers to. */
  KelObj copy(KelObj obj);
  /* The same for a dictionary or array that many containers will hold: a direct one becomes indirect, once.
   */
  KelObj copyShared(KelObj obj);
  /* Stores a copy of the entry, if `from` has it. */
  void copyEntry(KelObj from, KelObj to, BXAtom key);
  /* An annotation of a page that is being copied, with its pop-up and the fields above it. */
  KelObj copyAnnot(KelObj annot);
  /* A new page object outside the page tree, with its annotations and the resources that it inherits. */
  KelObj copyPage(KelObj page);
  /* The page's own or inherited resources. */
  KelObj copyResourcesOf(KelObj page);

  /* The null object for what was not copied. */
  KelObj PDMergeLookupCopy(KelObj obj) const;
  /* From now on references to `obj` become references to `replacement`. */
  void redirect(KelObj obj, KelObj replacement);
  /* The indirect objects, in the order of copying. */
  const Vector<ObjectPair>& copies() const { return copies_; }

  /* Fills the remembered places. Call it when all pages and threads are copied. */
  void PDMergeResolvePageRefs();
  void copyOptionalContent(bool appendAtEnd);
  /* Keys into the source's ParentTree mean nothing in the target. */
  void dropStructureKeys();

  const PDDoc target;
  const PDDoc source;
  const bool targetWasEmpty;
  bool wholeDocument = false;
  KelObj createdBookmark = kelNullObj;
  bool createdThreads = false;         /* the catalog's Threads array */
  int32_t addedThreads = 0;            /* the last ones in that array */
  Vector<ObjectPair> bookmarkElements; /* the SE of a source bookmark, and the bookmark's copy */

 private:
  struct PendingRef {
    KelObj wanted; /* in the source */
    KelObj container, key;
    int32_t index;
  };

  KelObj copyAnew(KelObj obj);
  /* Returns a KelCopyAnswer for the reference to `obj` under `key` of `container`. */
  int32_t PDMergeCopyFilter(KelObj obj, KelObj container, KelObj key, KelObj* replacement) const;
  void PDMergeNoteCopied(KelObj original, KelObj made);
  void PDMergeAddPendingRef(KelObj containerCopy, KelObj container, KelObj key, int32_t index);

  HashMap<uint64_t, KelObj> copyMap; /* by the identity of the source object */
  Vector<ObjectPair> copies_;
  Vector<PendingRef> pendingRefs;
  Visited arrivingAnnots_;
};

}  // namespace tovk
