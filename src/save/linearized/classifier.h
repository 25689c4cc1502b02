/* Assigns the objects of a document to the collections of a linearized file (LinCollection: the objects of
 * one page or feature, which are written together), in the order in which they are met.
 *
 * The passes (passes.cpp) go over the pages in order and then over the features of the document (outlines,
 * form and so on). An object that one page uses goes with that page; when a second page uses it too, it
 * moves to the shared objects, and both pages record a reference to it. */
#pragma once

#include <functional>

#include "objects/entry.h"
#include "objects/names.h"
#include "save/linearized/ordering.h"
#include "save/linearized/phases.h"
#include "save/linearized/traverse_list.h"

namespace tovk {

class PDLinStateRec {
 public:
  PDLinStateRec(PDDocRec& doc, LinOrdering& ordering, KelObj encrypt, uint32_t compression,
                BXProgressMonitorC& monitor);

  void LinRun();

 private:
  /* ---- classifier.cpp ---- */

  void LinClassify(KelObj obj, LinCategory category);
  void LinNewRecord(uint32_t number, LinCategory category);
  void LinWalkEmbeddedFiles(KelObj obj);
  /* Classifies what `root` leads to, in pre-order. `except` is a key of `root` that is not followed. */
  void LinWalk(KelObj root, LinCategory category, BXAtom except = BXAtomNull);
  bool LinFollow(KelObj value);
  /* The walks leave out the page tree, whose pages have a pass of their own. Other pages, such as templates,
   * are kept like any object that something refers to. */
  bool isInPageTree(KelObj obj) const;
  /* Like LinWalk, but in post-order, and including objects that other walks have met. */
  void LinWalkResources(KelObj root);
  void walkAlternates(KelObj image);
  void classifyRest();
  void noteFollowed(KelObj obj, bool complete);
  /* Notes an object that is loaded only to be classified, so that it can be unloaded again. */
  void noteRead(KelObj obj);
  void forgetRead();

  LinCollection& collectionFor(const ObjInfoRec& record);
  void move(uint32_t number, LinCollection& target);
  void share(uint32_t number);
  void LinAddPageRef(uint32_t number, uint32_t page) {
    LinAddRef(ordering_.pages[page]->references, number, LinSORefRec::unknownPosition);
  }
  void LinAddRef(Vector<LinSORefRec>& list, uint32_t number, uint8_t position);

  /* ---- passes.cpp ---- */

  void LinWalkDocument();
  void LinNormalizePageTree();
  void LinWalkThreads(KelObj threads);
  void LinWalkPage(uint32_t index);
  void LinWalkAppearances(KelObj annots);
  void LinWalkAnnots(KelObj annots, BXAtom except);
  void addMissingAttributes(KelObj page);
  void LinCheckGoToAction(KelObj holder);
  bool isDangling(KelObj action);
  void classifyAndWalk(KelObj obj, LinCategory category);
  void LinSequence();

  /* ---- page_contents.cpp ---- */

  void LinSplitFirstPageContent(KelObj page, KelObj contents);

  PDDocRec& doc_;
  KelDoc kel_;
  LinOrdering& ordering_;
  KelObj encrypt_;
  uint32_t compression_;
  PDLinMonitor monitor_;

  struct Read {
    KelIndirectEntry* entry;
    uint64_t place;
  };
  Vector<Read> read_;
  LinCategory category_ = LinCategory::page;
  bool inPagePass_ = false;
  bool inDocumentPass_ = false;
  bool inAlternates_ = false;
  uint32_t page_ = 0;
  uint32_t structureRoot_ = 0;
  HashSet<uint32_t> pages_; /* the object numbers of all pages in the tree */
  TraverseList visited_;
  size_t references_ = 0; /* the number of items in all lists of shared references */
};

/* For each shared object that the page uses, finds how far into the page's content the first use is. */
void LinScanPage(KelDoc doc, LinPageCollection& page);

/* Calls take(key, value) for each item of a dictionary, array or stream; array elements have kelNoKey.
 * Skips weak references, which do not keep an object in a saved file. Also skips the Length of a stream,
 * which a save writes anew. */
void KelLinEnumStrong(KelObj obj, const std::function<void(KelKey key, KelObj value)>& take);

/* The value at a key or index; null for a weak reference. Use these for everything that may go into the
 * file. */
KelObj KelLinDictGetStrong(KelObj dict, BXAtom key);
KelObj KelLinArrayGetStrong(KelObj array, int32_t index);

}  // namespace tovk
