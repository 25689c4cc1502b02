/*
 * Builds, reads, attaches and walks PDF actions held as plain Kel objects. An action is either a
 * dictionary with an S entry or a bare destination, which stands for going to a place in the same
 * document, and most functions branch on that difference. The creating functions start from
 * PDActionNew, which sets the subtype, and then store the entries that belong to it. Reading and
 * attaching run under a wrapper that reports errors as badAction.
 */
#include "interactive/actions/action.h"

#include "document/document.h"
#include "interactive/entries.h"
#include "objects/dictionary.h"

namespace tovk {
namespace {

bool isDestination(KelObj obj) { return isArray(obj) || isName(obj) || isString(obj); }

// The dictionary test only asks whether S is present, not what it holds. So an array such as [page
// /Fit] passes and a dictionary without S fails.
bool isAction(KelObj obj) { return isDestination(obj) || (isDict(obj) && KelDictKnown(obj, atoms::S)); }

/* Whether `obj` is an array that holds only dictionaries. Under Next, such an array is a list of actions,
 * and any other array is a destination. */
bool isActionList(KelObj obj) {
  if (!isArray(obj)) return false;
  for (KelObj element : elementsOf(obj)) {
    if (!isDict(element)) return false;
  }
  // An empty array also ends up here, so it counts as a list without actions and not as a
  // destination.
  return true;
}

template <class F>
auto readAction(F read) {
  decltype(read()) result = {};
  reportErrorsAs(err::badAction, [&] { result = read(); });
  return result;
}

/* A file specification for the file of `target`; relative to the file of `doc` when both are on one file
 * system. */
PDFileSpec fileSpecOf(PDDoc target, PDDoc doc) {
  const BXFile targetFile = PDDocGetFile(target);
  require(targetFile);
  const BXFileSys fileSys = BXFileGetFileSys(targetFile);
  BXPathName path = nullptr;
  BXPathName base = nullptr;
  // The guard is set up before either path is acquired, so a path already held is released when a
  // later call fails. The null checks skip whatever was not acquired.
  auto release = onExit([&] {
    if (path) BXFileSysReleasePathName(fileSys, path);
    if (base) BXFileSysReleasePathName(fileSys, base);
  });
  path = BXFileAcquirePathName(targetFile);
  const BXFile ownFile = PDDocGetFile(doc);
  // Otherwise `base` stays null and the specification is made without a path to be relative to.
  if (ownFile && BXFileGetFileSys(ownFile) == fileSys) base = BXFileAcquirePathName(ownFile);
  return PDFileSpecNewFromBXPath(doc, fileSys, path, base);
}

/* A new action with one entry. The action is destroyed again when the entry cannot be stored. */
PDAction newActionWith(PDDoc doc, BXAtom subtype, BXAtom key, KelObj value) {
  const PDAction action = PDActionNew(doc, subtype);
  auto undo = onFailure([&] { KelObjDestroy(action); });
  KelDictPut(action, key, value);
  return action;
}

/* Copies a destination of another document into `doc`. Its page becomes an index, since an object cannot
 * refer into another file. */
KelObj remoteDestination(PDViewDest dest, PDDoc doc) {
  const KelObj page = lengthOf(dest) > 0 ? KelArrayGet(dest, 0) : kelNullObj;
  const KelObj copy = KelObjCopy(dest, PDDocGetKelDoc(doc), false);
  if (isDict(page)) {
    const int32_t index = PDPageNumFromKelObj(page);
    // A page that yields no index is refused here, so a negative page number is never stored.
    require(index >= 0);
    KelArrayPut(copy, 0, KelNewInteger(nullptr, false, index));
  }
  return copy;
}

}  // namespace

void PDDictSetAction(KelObj dict, PDAction action) {
  reportErrorsAs(err::badAction, [&] {
    if (isNull(action)) return PDDictRemoveAction(dict);
    const bool bare = isDestination(action);
    require(bare || isDict(action), err::badAction);
    // The new entry is stored before the other key is removed, so a failing store leaves the old
    // target in place.
    KelDictPut(dict, bare ? atoms::Dest : atoms::A, action);
    KelDictRemove(dict, bare ? atoms::A : atoms::Dest);
  });
}

KelObj PDDictGetActionOrDest(KelObj dict) {
  return readAction([&] {
    if (!isDict(dict)) return kelNullObj;
    const KelObj dest = KelDictGet(dict, atoms::Dest);
    return isNull(dest) ? KelDictGet(dict, atoms::A) : dest;
  });
}

void PDDictRemoveAction(KelObj dict) {
  reportErrorsAs(err::badAction, [&] {
    KelDictRemove(dict, atoms::A);
    KelDictRemove(dict, atoms::Dest);
  });
}

Vector<KelObj> actionsOfAnnot(PDAnnot annot) {
  Vector<KelObj> actions{entryOf(annot, atoms::A)};
  if (const KelObj additional = dictOf(annot, atoms::AA); !isNull(additional)) {
    for (const KelDictItem& item : KelDictItems(additional)) actions.push_back(item.value);
  }
  return actions;
}

void PDActionSetNext(PDAction previous, PDAction next) {
  if (isAction(previous) && isAction(next)) KelDictPut(previous, atoms::Next, next);
}

// Uses a stack of its own instead of recursion, so a long Next chain cannot exhaust the call
// stack. If A has Next [B C] and B has Next D, the order is A, B, D, C.
bool walkActionObjects(KelObj first, Visited& visited, const ActionVisitor& visit) {
  Vector<KelObj> pending{first};
  while (!pending.empty()) {
    const KelObj current = pending.back();
    pending.pop_back();
    // This also ends cycles, in which a Next entry leads back to an earlier action.
    if (isNull(current) || !visited.first(current)) continue;
    if (isActionList(current)) {
      // Pushed from last to first, because the stack hands back the last one pushed.
      for (int32_t i = KelArrayLength(current); i-- > 0;) pending.push_back(KelArrayGet(current, i));
      continue;
    }
    if (!visit(current)) return false;
    // Next is read after the visit, so a visitor that changes it redirects the walk, and it must
    // not destroy the action.
    if (isDict(current)) pending.push_back(KelDictGet(current, atoms::Next));
  }
  return true;
}

bool PDActionWalkChain(PDAction action, const ActionVisitor& visit) {
  if (!isAction(action) || !visit) return false;
  Visited visited;
  return walkActionObjects(action, visited, [&](KelObj obj) { return visit(PDActionFromKelObj(obj)); });
}

}  // namespace tovk

using namespace tovk;

PDAction PDActionNew(PDDoc doc, BXAtom subtype) {
  return edge([&] {
    const PDAction action = KelNewDict(checked(doc).kel, true, 4);
    putName(action, atoms::S, subtype);
    return action;
  });
}

PDAction PDActionNewFromDest(PDDoc doc, PDViewDest dest, PDDoc destDoc) {
  return edge([&] {
    PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprModify);
    if (destDoc == doc) return newActionWith(doc, atoms::GoTo, atoms::D, dest);
    return readAction([&] {
      // Only a destination that belongs to another document needs converting; one that already
      // belongs to `doc` is stored as it is.
      const bool foreign = KelObjHasEntry(dest) && KelObjGetDoc(dest) != checked(doc).kel;
      const KelObj place = foreign ? remoteDestination(dest, doc) : dest;
      const PDAction action = newActionWith(doc, atoms::GoToR, atoms::F, fileSpecOf(destDoc, doc));
      // The guard in newActionWith ended with that call, so storing D needs its own.
      auto undo = onFailure([&] { KelObjDestroy(action); });
      KelDictPut(action, atoms::D, place);
      return action;
    });
  });
}

PDAction PDActionNewFromFileSpec(PDDoc doc, BXAtom subtype, PDFileSpec file) {
  return edge([&] {
    return readAction([&] { return newActionWith(doc, subtype, atoms::F, PDFileSpecFromKelObj(file)); });
  });
}

void PDActionDestroy(PDAction action) { KelObjDestroy(PDActionGetKelObj(action)); }

BXBool PDActionIsValid(PDAction action) {
  return edge([&] { return BXBool{isAction(action)}; });
}

BXBool PDActionEqual(PDAction action, PDAction other) { return KelObjEqual(action, other); }

// Gives the null object for anything that is not a valid action, whereas PDActionFromKelObj raises
// badAction.
KelObj PDActionGetKelObj(PDAction action) { return PDActionIsValid(action) ? action : kelNullObj; }

PDAction PDActionFromKelObj(KelObj obj) {
  edge([&] { require(isAction(obj), err::badAction); });
  return obj;
}

// A bare destination has no S entry and is reported as GoTo. Anything else that is not a
// dictionary gives the null atom.
BXAtom PDActionGetSubtype(PDAction action) {
  return edge([&] {
    return readAction([&] {
      if (isDestination(action)) return atoms::GoTo;
      return isDict(action) ? nameOf(action, atoms::S) : BXAtom{BXAtomNull};
    });
  });
}

PDViewDest PDActionGetDest(PDAction action) {
  return edge([&] {
    return readAction([&] { return isDestination(action) ? action : KelDictGet(action, atoms::D); });
  });
}

PDFileSpec PDActionGetFileSpec(PDAction action) { return KelDictGet(action, atoms::F); }
