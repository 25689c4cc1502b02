/*
 * Drives callbacks through an object graph, using `path` as an explicit stack. visit() reports an
 * object and, for a container, pushes a level with a snapshot of its items; leave() pops the level
 * and reports its end. walk() alternates between the two until the path is back to the length it
 * had at its own base level, which lets a callback start another walk on the same walker. Nested
 * and later walks share `visited`, so an indirect object is expanded only once in the walker's
 * lifetime. The exported functions run their work inside `edge`.
 */
#include "objects/walks/walker.h"

#include "objects/dictionary.h"
#include "objects/document.h"
#include "objects/type_tests.h"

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
    // Already advanced when a child is visited, so the path functions find the current item at
    // `next - 1`.
    size_t next;
    bool repeated;
    bool isArray;
  };

  void call(List list, KelObj obj, bool repeated);
  void walk(KelObj obj);
  void visit(KelObj obj);
  void leave();

  Vector<Handler> lists[listCount];
  Vector<Level> path; /* element 0 stands for the start of the walk */
  HashSet<uint64_t> visited;
  BXStm stream = nullptr;
};

void KelObjWalkerRec::call(List list, KelObj obj, bool repeated) {
  // Runs from the last index down to 0: with three handlers the order is 2, 1, 0. A handler that
  // is added during the loop isn't called for this event.
  for (size_t n = lists[list].size(); n-- > 0;)
    if (lists[list][n].procedure(obj, repeated, stream, lists[list][n].clientData)) return;
}

/* Calls the `leaf` callbacks for a simple object. For a container, calls the `begin` callbacks and pushes
 * the container on `path`. */
void KelObjWalkerRec::visit(KelObj obj) {
  // Only indirect objects are recorded. insert() reports false in `second` for a known identity,
  // and marking the object before its contents are read is what ends cycles.
  bool repeated = obj.indirect && !visited.insert(KelObjIdentity(obj)).second;
  KelType type = KelObjGetType(obj);
  if (type < KelTypeDict) return call(leaf, obj, repeated);
  call(begin, obj, repeated);
  Level level = {obj, {}, 0, repeated, type == KelTypeArray};
  if (repeated) {
    // The empty level still matters: walk() closes it through leave(), so a repeated container
    // also gets its `end` event.
    path.push_back(std::move(level)); /* without items: its contents are not walked again */
    return;
  }
  if (type == KelTypeArray) {
    // The index is stored as the key, which KelObjWalkerGetPathKey returns unchanged for an array.
    for (int32_t index = 0, length = KelArrayLength(obj); index < length; ++index)
      level.items.push_back({static_cast<KelKey>(index), 0, KelArrayGet(obj, index)});
  } else {
    for (const KelDictItem& item : KelDictItems(obj))
      if (!isNull(item.value)) level.items.push_back(item);
  }
  path.push_back(std::move(level));
}

void KelObjWalkerRec::leave() {
  // Moved out before the pop, because the callbacks below still need the container while the path
  // already ends at its parent.
  Level level = std::move(path.back());
  path.pop_back();
  // Left out for a repeated stream, whose data was reported at its first visit.
  if (!level.repeated && isStream(level.container)) call(streamData, level.container, false);
  call(end, level.container, level.repeated);
}

namespace {

/* Pops what a walk has pushed on the path, also after an error. */
class PathScope : NotCopied {
 public:
  explicit PathScope(Vector<KelObjWalkerRec::Level>& path) : path_(path), length_(path.size()) {}
  // After a complete walk only the base level is left to pop; after an exception there can be
  // several levels.
  ~PathScope() {
    while (path_.size() > length_) path_.pop_back();
  }

 private:
  Vector<KelObjWalkerRec::Level>& path_;
  size_t length_;
};

}  // namespace

/* A callback may begin a nested walk, which continues the current path. */
void KelObjWalkerRec::walk(KelObj obj) {
  // Runs before the base level is pushed, so a `start` callback of an outermost walk sees depth
  // -1.
  call(start, obj, false);
  PathScope scope(path);
  path.push_back({kelNullObj, {}, 0, false, false});
  // Counts the base level. An outermost walk gets 1; one begun at path length 3 gets 4, stops when
  // the length is 4 again, and leaves 3 behind.
  size_t outside = path.size();
  visit(obj);
  while (path.size() > outside) {
    // Fetched again in each round, since a visit can push levels and move the vector's storage.
    Level& level = path.back();
    if (level.next == level.items.size())
      leave();
    else
      visit(level.items[level.next++].value);
  }
}

KelObjWalker KelObjWalkerNew() {
  return edge([&] {
    // Owned until release(), so the walker is freed if adding the XML callbacks throws.
    auto walker = std::make_unique<KelObjWalkerRec>();
    XMLDumpAddProcs(walker.get());
    return walker.release();
  });
}

void KelObjWalkerDestroy(KelObjWalker walker) {
  if (!walker) return;
  edge([&] {
    // Deletes the walker after the `finish` callbacks, also when one of them throws.
    std::unique_ptr<KelObjWalkerRec> owned(walker);
    walker->call(KelObjWalkerRec::finish, kelNullObj, false);
  });
}

void KelObjWalkerSetStream(KelObjWalker walker, BXStm stream) {
  edge([&] { required(walker).stream = stream; });
}

BXStm KelObjWalkerGetStream(KelObjWalker walker) {
  return edge([&] { return required(walker).stream; });
}

void KelObjWalkerWalk(KelObjWalker walker, KelObj obj) {
  edge([&] { required(walker).walk(obj); });
}

/* ---- Lists ---- */

static void addCallback(KelObjWalker walker, KelObjWalkerRec::List list, KelObjWalkerProc procedure,
                        void* clientData) {
  edge([&] {
    // A null procedure is refused here because call() invokes the handlers without a check.
    require(walker && procedure);
    walker->lists[list].push_back({procedure, clientData});
  });
}

void KelObjWalkerAddStartProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData) {
  addCallback(walker, KelObjWalkerRec::start, procedure, clientData);
}
void KelObjWalkerAddBeginProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData) {
  addCallback(walker, KelObjWalkerRec::begin, procedure, clientData);
}
void KelObjWalkerAddEndProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData) {
  addCallback(walker, KelObjWalkerRec::end, procedure, clientData);
}
void KelObjWalkerAddLeafProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData) {
  addCallback(walker, KelObjWalkerRec::leaf, procedure, clientData);
}
void KelObjWalkerAddStreamDataProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData) {
  addCallback(walker, KelObjWalkerRec::streamData, procedure, clientData);
}
void KelObjWalkerAddFinishProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData) {
  addCallback(walker, KelObjWalkerRec::finish, procedure, clientData);
}

/* ---- The path ---- */

namespace {

const KelObjWalkerRec::Level& levelAt(KelObjWalker walker, int32_t depth) {
  require(walker);
  require(depth >= 0 && static_cast<size_t>(depth) < walker->path.size(), err::arrayBounds);
  return walker->path[static_cast<size_t>(depth)];
}

}  // namespace

int32_t KelObjWalkerGetDepth(KelObjWalker walker) {
  // Levels of enclosing walks count too, so the depth in a nested walk continues from the outer
  // one.
  return edge([&] { return static_cast<int32_t>(required(walker).path.size()) - 1; });
}

int32_t KelObjWalkerGetPathKey(KelObjWalker walker, int32_t depth) {
  return edge([&] {
    const KelObjWalkerRec::Level& level = levelAt(walker, depth);
    // While callbacks run, only base levels still have `next` at 0, including those of nested
    // walks at a depth above 0.
    if (level.next == 0) return -1;
    KelKey key = level.items[level.next - 1].key;
    // A dictionary key has meaning only in its document, whose name table turns it into an atom.
    return static_cast<int32_t>(level.isArray ? key : KelObjGetDoc(level.container)->names.atom(key));
  });
}

KelObj KelObjWalkerGetPathContainer(KelObjWalker walker, int32_t depth) {
  return edge([&] { return levelAt(walker, depth).container; });
}

}  // namespace tovk
