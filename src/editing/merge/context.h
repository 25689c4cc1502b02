/* The state of one insertion or replacement of pages: which source objects were copied, and to what.
 *
 * Every object is copied once, however many pages, bookmarks or destinations refer to it. Copying never
 * follows a reference to something that may belong to another page: a page, an annotation, a form field or
 * an article thread. Such a reference is recorded as pending and resolved once all pages are copied; if
 * its object was not copied, it stays null. So a page never pulls in other pages. */
#pragma once

#include "document/document.h"
#include "editing/containers.h"
#include "objects/entries.h"
#include "objects/walks/guarded_walks.h"

namespace tovk {

struct ObjectPair {
  KelObj source, copy;
};

class PDMergeCtx {
 public:
  PDMergeCtx(PDDoc target, PDDoc source);

  /* Deep-copies `obj` into the target, reusing earlier copies. */
  KelObj copy(KelObj obj);
  /* Like `copy`, for a dictionary or array that many containers will hold: a direct one is copied once, as
   * an indirect object. */
  KelObj copyShared(KelObj obj);
  /* Stores a copy of the entry, if `from` has it. */
  void copyEntry(KelObj from, KelObj to, BXAtom key);
  /* Copies an annotation of a page that is being copied, with its pop-up and its ancestor fields. */
  KelObj copyAnnot(KelObj annot);
  /* Copies a page with its annotations and inherited resources. The copy is not yet in the page tree. */
  KelObj copyPage(KelObj page);
  /* Copies the page's own or inherited resources. */
  KelObj copyResourcesOf(KelObj page);

  /* Returns the copy of an indirect source object, or the null object if it was not copied. */
  KelObj PDMergeLookupCopy(KelObj obj) const;
  /* From now on references to `obj` become references to `replacement`. */
  void redirect(KelObj obj, KelObj replacement);
  /* The indirect objects copied so far, in copy order. */
  const Vector<ObjectPair>& copies() const { return copies_; }

  /* Resolves the pending references. Call it after all pages and threads are copied. */
  void PDMergeResolvePageRefs();
  /* Adds the optional content groups that were copied to the target's OCProperties. */
  void copyOptionalContent(bool appendAtEnd);
  /* Removes StructParent and StructParents from the copies: keys into the source's ParentTree are invalid
   * in the target. */
  void dropStructureKeys();

  const PDDoc target;
  const PDDoc source;
  const bool targetWasEmpty;
  bool wholeDocument = false;          /* all pages are inserted, with kPDInsertAll */
  KelObj createdBookmark = kelNullObj; /* the root of the copied bookmarks */
  bool createdThreads = false;         /* this merge created the catalog's Threads array */
  int32_t addedThreads = 0;            /* number of threads appended to that array */
  BXErrorCode listenerError = 0;       /* what a listener to the insertion could not raise */
  Vector<ObjectPair> bookmarkElements; /* pairs of a source bookmark's SE and that bookmark's copy */

 private:
  struct PendingRef {
    KelObj wanted; /* the source object referred to */
    /* The reference belongs in the target's `container`: under `key` of a dictionary, or at `index` of an
     * array. */
    KelObj container, key;
    int32_t index;
  };

  /* Copies `obj` itself even if it was copied before. The objects that it refers to are still copied once. */
  KelObj copyAnew(KelObj obj);
  void countRepeatedPage(KelObj page);
  /* Decides what the copy gets in place of the reference to `obj` under `key` of `container`. Returns a
   * KelCopyAnswer (objects/walks/copy.h). */
  int32_t PDMergeCopyFilter(KelObj obj, KelObj container, KelObj key, KelObj* replacement) const;
  void PDMergeNoteCopied(KelObj original, KelObj made);
  void PDMergeAddPendingRef(KelObj containerCopy, KelObj container, KelObj key, int32_t index);

  HashMap<uint64_t, KelObj> copyMap; /* the copies, keyed by the identity of the source object */
  Vector<ObjectPair> copies_;
  Vector<PendingRef> pendingRefs;
  Visited arrivingAnnots_; /* the source's annotations on the pages that are being copied */
  uint64_t repeatedPageItems_ = 0;
};

}  // namespace tovk
