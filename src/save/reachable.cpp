/* Finds the objects that a full save must write.
 *
 * Most objects of a large file are not loaded, and need not be: their text is parsed only for its
 * references. Objects are visited in rounds, each in the order of the numbers, so that the file is read
 * sequentially as far as possible. */
#include <algorithm>

#include "objects/array.h"
#include "objects/dictionary.h"
#include "objects/streams/stream.h"
#include "objects/syntax/peek.h"
#include "save/error_codes.h"
#include "save/saver.h"

namespace tovk {
namespace {

class Search {
 public:
  Search(KelDoc doc, const KelFollowed& followed, BXProgressMonitorC& monitor)
      : doc_(doc), monitor_(monitor), marks_(followed.marks) {
    marks_.resize(doc->indirect.size);
    for (uint32_t number = 0; number < marks_.size(); ++number)
      if (marks_[number] == KelFollowed::inPart) next_.push_back(number);
    for (KelObj parent : followed.parents) add(parent);
  }

  void add(KelObj obj) {
    if (obj.indirect) {
      if (KelObjEntry* entry = KelObjGetEntryAny(obj)) mark(entry->number());
    } else if (KelObjIsDirectTableHeld(obj)) {
      inside_.push_back(obj);
    }
  }

  void run() {
    for (followInside(); !next_.empty();) {
      Vector<uint32_t> round = std::exchange(next_, {});
      std::sort(round.begin(), round.end());
      for (uint32_t number : round) {
        look(KelDocGetLoadedEntry(doc_, number));
        monitor_.IncrementValue();
      }
    }
  }

  Vector<uint8_t> result() { return std::move(marks_); }

 private:
  void mark(uint32_t number) {
    if (number < marks_.size() && !std::exchange(marks_[number], uint8_t{1})) next_.push_back(number);
  }

  /* Marks what an object refers to, by parsing it without loading. An object that is loaded already or
   * cannot be parsed is read the usual way, which repairs it or raises. */
  void look(KelIndirectEntry* entry) {
    if (KelObjEntryPeek(entry, tree_)) return markParsedReferences();
    lookInside(KelObjFromEntry(entry));
    followInside();
  }

  void markParsedReferences() {
    for (const ObjNode& node : tree_.nodes) {
      if (node.type != kelReference || node.count == 0) continue;
      if (node.count >= std::min(doc_->indirect.size, doc_->firstNewNumber)) continue;
      KelIndirectEntry* target = KelDocGetLoadedEntry(doc_, KelDocTranslateObjNum(doc_, node.count));
      if (target->state != kelFree && target->saveGeneration == node.generation)
        mark(target->number());
      else
        add({kelAny, true, node.generation, target->id}); /* the table may be wrong */
    }
  }

  void lookInside(KelObj obj) {
    KelObjView view = KelObjResolve(obj, kelAny);
    auto take = [](KelObj value, KelObj, void* search) -> BXBool {
      static_cast<Search*>(search)->add(value);
      return true;
    };
    if (view.type == kelDict) KelDictEnum(obj, take, this);
    if (view.type == kelArray) KelArrayEnum(obj, take, this);
    if (view.type == kelStream) add(KelStreamDict(obj));
  }

  /* Follows the direct objects, to any depth. */
  void followInside() {
    while (!inside_.empty()) {
      KelObj obj = inside_.back();
      inside_.pop_back();
      lookInside(obj);
    }
  }

  KelDoc doc_;
  BXProgressMonitorC& monitor_;
  Vector<uint8_t> marks_;
  Vector<uint32_t> next_;
  Vector<KelObj> inside_;
  ObjTree tree_;
};

}  // namespace

Vector<uint8_t> KelDocFindReachable(KelDoc doc, const Vector<KelObj>& roots, const KelFollowed& followed,
                                    BXProgressMonitorC& monitor) {
  ProgressMonitorScope scope(monitor);
  monitor.SetDuration(static_cast<int32_t>(doc->indirect.size));
  monitor.ReportError(err::removingUnused);
  Search search(doc, followed, monitor);
  for (KelObj root : roots) search.add(root);
  search.run();
  return search.result();
}

Vector<KelObj> acquiredObjects(KelDoc doc) {
  Vector<uint32_t> ids;
  for (const auto& item : doc->acquired) ids.push_back(item.first);
  std::sort(ids.begin(), ids.end()); /* so that the order in a linearized file does not depend on hashing */
  Vector<KelObj> objects;
  for (uint32_t id : ids) objects.push_back(KelObjFromEntry(KelObjGetEntry(id)));
  return objects;
}

}  // namespace tovk
