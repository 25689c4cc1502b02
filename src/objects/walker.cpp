/*
 * Walks an object graph depth first without recursion and reports what it meets to lists of
 * callbacks. Each container becomes a level on `path`, holding a snapshot of its entries and the
 * position of the next one. The loop in KelObjWalkerWalk either visits that next entry or, when
 * none is left, closes the level. `visited` belongs to the walker and is not cleared between
 * walks, so a later walk reports indirect objects of an earlier one as repeated. The path
 * functions read the same levels while a callback runs.
 */
#include "objects/walker.h"

#include "objects/dictionary.h"
#include "objects/document.h"

namespace tovk {

struct KelObjWalkerRec : BXAlloc {
  enum List { start, begin, end, leaf, streamData, finish, listCount };

  struct Handler {
    KelObjWalkerProc procedure;
    void* clientData;
  };

  /* A container that is being walked, and its contents as they were when it was entered. */
  struct Level {
    KelObj container;
    Vector<KelDictItem> items;
    // Index of the item to visit next. While a child is being reported, the item it came from is
    // therefore at `next - 1`.
    size_t next;
    bool repeated;
    bool isArray;
  };

  void call(List list, KelObj obj, bool repeated);
  void visit(KelObj obj);
  void leave();

  Vector<Handler> lists[listCount];
  Vector<Level> path; /* the first one stands for the beginning */
  HashSet<uint32_t> visited;
  BXStm stream = nullptr;
};

void KelObjWalkerRec::call(List list, KelObj obj, bool repeated) {
  // The size is read once and the list is indexed afresh each round, so a callback that is added
  // meanwhile first runs at the next event of its kind.
  for (size_t n = lists[list].size(); n-- > 0;)
    if (lists[list][n].procedure(obj, repeated, stream, lists[list][n].clientData)) return;
}

/* Leaves are reported at once; a container becomes the innermost level. */
void KelObjWalkerRec::visit(KelObj obj) {
  // The object is marked before its contents are walked, so a cycle that leads back to it finds it
  // repeated.
  bool repeated = obj.indirect && !visited.insert(obj.value).second;
  KelType type = KelObjGetType(obj);
  // Relies on the order of KelType: the container types are those from KelTypeDict on.
  if (type < KelTypeDict) return call(leaf, obj, repeated);
  call(begin, obj, repeated);
  Level level = {obj, {}, 0, repeated, type == KelTypeArray};
  if (repeated) {
    /* nothing inside */
  } else if (type == KelTypeArray) {
    // An array keeps its null elements, which are reported as leaves, and stores the index in
    // place of a key.
    for (int32_t index = 0, length = KelArrayLength(obj); index < length; ++index)
      level.items.push_back({static_cast<KelKey>(index), 0, KelArrayGet(obj, index)});
  } else {
    for (const KelDictItem& item : KelDictItems(obj))
      if (!KelObjIsNull(item.value)) level.items.push_back(item);
  }
  // Pushed only after the `begin` callbacks, so they still see the path of the parent. leave()
  // pops before it calls `end`, which gives both events the same path.
  path.push_back(std::move(level));
}

void KelObjWalkerRec::leave() {
  Level level = std::move(path.back());
  path.pop_back();
  // The data of a stream is reported after its dictionary entries, and only at the first visit.
  if (!level.repeated && KelObjGetType(level.container) == KelTypeStream)
    call(streamData, level.container, false);
  call(end, level.container, level.repeated);
}

KelObjWalker KelObjWalkerNew() {
  auto* walker = new KelObjWalkerRec;
  XMLDumpAddProcs(walker);
  return walker;
}

void KelObjWalkerDestroy(KelObjWalker walker) {
  std::unique_ptr<KelObjWalkerRec> owned(walker);
  walker->call(KelObjWalkerRec::finish, kelNullObj, false);
}

void KelObjWalkerSetStream(KelObjWalker walker, BXStm stream) { walker->stream = stream; }
BXStm KelObjWalkerGetStream(KelObjWalker walker) { return walker->stream; }

void KelObjWalkerWalk(KelObjWalker walker, KelObj obj) {
  walker->call(KelObjWalkerRec::start, obj, false);
  walker->path.clear();
  // The base level has no items and its `next` stays 0, so its key is -1 and its container null.
  // The loop ends when only this level is left.
  walker->path.push_back({kelNullObj, {}, 0, false, false});
  walker->visit(obj);
  while (walker->path.size() > 1) {
    KelObjWalkerRec::Level& level = walker->path.back();
    if (level.next == level.items.size())
      walker->leave();
    else
      walker->visit(level.items[level.next++].value);
  }
  walker->path.clear();
}

/* ---- Lists ---- */

void KelObjWalkerAddStartProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData) {
  walker->lists[KelObjWalkerRec::start].push_back({procedure, clientData});
}
void KelObjWalkerAddBeginProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData) {
  walker->lists[KelObjWalkerRec::begin].push_back({procedure, clientData});
}
void KelObjWalkerAddEndProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData) {
  walker->lists[KelObjWalkerRec::end].push_back({procedure, clientData});
}
void KelObjWalkerAddLeafProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData) {
  walker->lists[KelObjWalkerRec::leaf].push_back({procedure, clientData});
}
void KelObjWalkerAddStreamDataProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData) {
  walker->lists[KelObjWalkerRec::streamData].push_back({procedure, clientData});
}
void KelObjWalkerAddFinishProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData) {
  walker->lists[KelObjWalkerRec::finish].push_back({procedure, clientData});
}

/* ---- The path ---- */

namespace {

const KelObjWalkerRec::Level& levelAt(KelObjWalker walker, int32_t depth) {
  require(depth >= 0 && static_cast<size_t>(depth) < walker->path.size(), err::arrayBounds);
  return walker->path[static_cast<size_t>(depth)];
}

}  // namespace

// Gives -1 when no walk is running, since the path is then empty.
int32_t KelObjWalkerGetDepth(KelObjWalker walker) { return static_cast<int32_t>(walker->path.size()) - 1; }

int32_t KelObjWalkerGetPathKey(KelObjWalker walker, int32_t depth) {
  const KelObjWalkerRec::Level& level = levelAt(walker, depth);
  if (level.next == 0) return -1;
  KelKey key = level.items[level.next - 1].key;
  return static_cast<int32_t>(level.isArray ? key : KelObjGetDoc(level.container)->names.atom(key));
}

KelObj KelObjWalkerGetPathContainer(KelObjWalker walker, int32_t depth) {
  return levelAt(walker, depth).container;
}

}  // namespace tovk
