/* Files the objects of a document in the collections of a linearized file, in the order in which they are
 * met.
 *
 * The passes (passes.cpp) go over the pages in their order and then over the features of the document. What
 * one page uses is filed with it; what a second one uses too moves to the shared objects, and both pages note
 * that they refer to it. */
#pragma once

#include <functional>

#include "objects/entry.h"
#include "objects/names.h"
#include "save/linearized/ordering.h"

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
  /* Classifies what an object leads to, each before what lies below it. `except`: a key of the object to
   * leave out. */
  void LinWalk(KelObj root, LinCategory category, BXAtom except = BXAtomNull);
  bool LinFollow(KelObj value);
  /* The same after what lies below it, whoever else has met it before. */
  void LinWalkResources(KelObj root);
  void walkAlternates(KelObj image);
  void fileRest();
  void noteFollowed(KelObj obj, bool complete);
  /* What is only read to be classified need not stay in memory. */
  void noteRead(KelObj obj);
  void forgetRead();

  LinCollection& collectionFor(const ObjInfoRec& record);
  void move(uint32_t number, LinCollection& target);
  void share(uint32_t number);
  void LinAddPageRef(uint32_t number, uint32_t page) {
    LinAddRef(ordering_.pages[page]->references, number, 8);
  }
  void LinAddRef(Vector<LinSORefRec>& list, uint32_t number, uint8_t position);
  bool visit(KelObj obj);

  /* ---- passes.cpp ---- */

  void LinWalkDocument();
  void LinNormalizePageTree();
  void LinWalkThreads(KelObj threads);
  void LinWalkPage(uint32_t index);
  void LinWalkAppearances(KelObj annots);
  void LinWalkAnnots(KelObj annots, BXAtom except);
  void addMissingAttributes(KelObj page);
  void LinCheckGoToAction(KelObj holder);
  bool leadsNowhere(KelObj action);
  void classifyAndWalk(KelObj obj, LinCategory category);
  void LinSequence();

  /* ---- page_contents.cpp ---- */

  void LinSplitFirstPageContent(KelObj page, KelObj contents);
  /* Finds out where in a page the shared objects are used. */
  void LinScanPage(LinPageCollection& page);

  void step(int32_t weight, int32_t limit);

  PDDocRec& doc_;
  KelDoc kel_;
  LinOrdering& ordering_;
  KelObj encrypt_;
  uint32_t compression_;
  BXProgressMonitorC& monitor_;
  int32_t objectPhase_ = 0, allPhases_ = 0; /* where the phases of the progress end */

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
  HashSet<uint32_t> pages_;         /* the numbers of all pages in the tree */
  ChunkedVector<uint32_t> visited_; /* by number: the walk that came there last */
  uint32_t walk_ = 0;
  int walks_ = 0; /* inside each other; they are one */

  friend class LinWalkScope;
};

/* A walk comes to each object once. */
class LinWalkScope {
 public:
  explicit LinWalkScope(PDLinStateRec& state) : state_(state) { state.walk_ += state.walks_++ == 0; }
  ~LinWalkScope() { --state_.walks_; }
  LinWalkScope(const LinWalkScope&) = delete;
  LinWalkScope& operator=(const LinWalkScope&) = delete;

 private:
  PDLinStateRec& state_;
};

/* What an object holds: calls take(key, value), but for weak references, which keep nothing in a file, and
 * the length of a stream, which a save writes anew. Elements of arrays have no key. */
void KelLinEnumStrong(KelObj obj, const std::function<void(KelKey key, KelObj value)>& take);

bool LinIsPageTreeNode(KelObj obj);

/* What stands under a key or at an index; null for a weak reference. Whatever may go into the file is read
 * so. */
KelObj KelLinDictGetStrong(KelObj dict, BXAtom key);
KelObj KelLinArrayGetStrong(KelObj array, int32_t index);

}  // namespace tovk
