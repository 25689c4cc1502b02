/* What one insertion or replacement of pages has copied.
 *
 * Every object is copied once, however many pages, bookmarks or destinations reach it. A copy never follows a
 * reference into the page tree: the place is remembered, and gets the page's copy once all pages are there.
 * References to pages that were not copied stay null. */
#pragma once

#include "document/document.h"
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
  /* Stores a copy of the entry, if `from` has it. */
  void copyEntry(KelObj from, KelObj to, BXAtom key);
  /* A new page object outside the page tree, with the resources that the page inherits. */
  KelObj copyPage(KelObj page);
  /* The null object for what was not copied. */
  KelObj copyOf(KelObj obj) const;
  /* From now on references to `obj` become references to `replacement`. */
  void redirect(KelObj obj, KelObj replacement);
  /* The indirect objects, in the order of copying. */
  const Vector<ObjectPair>& copies() const { return copies_; }

  void resolvePageRefs();
  void copyOptionalContent(bool groupByDocument);
  /* Keys into the source's ParentTree mean nothing in the target. */
  void dropStructureKeys();

  const PDDoc target;
  const PDDoc source;
  const bool targetWasEmpty;
  bool wholeDocument = false;
  KelObj createdBookmark = kelNullObj;
  bool createdThreads = false;
  Vector<ObjectPair> bookmarkElements;  /* the SE of a source bookmark, and the bookmark's copy */
  HashMap<uint64_t, KelObj> elementMap; /* copies of structure elements, by the identity of the source */

 private:
  struct PendingRef {
    KelObj page, container, key;
    int32_t index;
  };

  KelObj copyAnew(KelObj obj);
  int32_t filter(KelObj obj, KelObj container, KelObj* replacement) const;

  HashMap<uint64_t, KelObj> copyMap_;
  Vector<ObjectPair> copies_;
  Vector<PendingRef> pendingRefs_;
};

struct DictEntry {
  KelObj key, value;
};
/* The entries as they are now, so that the caller may change the container. None for another type. */
Vector<DictEntry> dictEntries(KelObj dict);
Vector<DictEntry> treeEntries(KelObj nameOrNumberTree);

/* The dictionary under `key`; a new direct one replaces anything else there. */
KelObj ensureDictEntry(KelObj dict, BXAtom key);
/* The value for a second container of its document: a direct one is copied, since it can have only one. */
KelObj shareable(KelDoc doc, KelObj value);

}  // namespace tovk
