/* Article threads, and the document's list of them. */
#include <algorithm>

#include "document/document.h"
#include "document/host_text.h"
#include "interactive/object_lists.h"
#include "interactive/threads/beads.h"
#include "objects/accessors.h"
#include "objects/array.h"
#include "support/notifications.h"
#include "tovk/pd/annotations.h"

using namespace tovk;

KelObj tovk::threadsOf(PDDoc doc) { return arrayOf(checked(doc).catalog, atoms::Threads); }

// The former first bead loses its T before the new one gets it, so a bead that stays first still
// ends up with a T. A null bead leaves the thread without a first bead.
void tovk::startThreadAt(PDThread thread, PDBead bead) {
  const PDBead former = PDThreadGetFirstBead(thread);
  KelDictPut(thread, atoms::F, bead);
  if (PDBeadIsValid(former)) KelDictRemove(former, atoms::T);
  if (PDBeadIsValid(bead)) KelDictPut(bead, atoms::T, thread);
}

int32_t PDDocGetNumThreads(PDDoc doc) {
  return edge([&] { return lengthOf(threadsOf(doc)); });
}

PDThread PDDocGetThread(PDDoc doc, int32_t index) {
  return edge([&] {
    require(index >= 0 && index < PDDocGetNumThreads(doc), err::badThread);
    return PDThreadFromKelObj(KelArrayGet(threadsOf(doc), index));
  });
}

int32_t PDDocGetThreadIndex(PDDoc doc, PDThread thread) {
  return edge([&] {
    require(isDict(thread), err::badThread);
    const KelObj threads = threadsOf(doc);
    return isNull(threads) ? -1 : KelArrayIndexOf(threads, thread);
  });
}

void PDDocAddThread(PDDoc doc, int32_t addAfter, PDThread thread) {
  edge([&] {
    PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprModify);
    require(isDict(thread), err::badThread);
    insertIntoArray(checked(doc).catalog, atoms::Threads, addAfter, thread);
    BXNotifyDocDidAddThread(doc, thread);
  });
}

void PDDocRemoveThread(PDDoc doc, int32_t index) {
  edge([&] {
    BXNotifyDocWillRemoveThread(&checked(doc), index);
    PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprModify);
    const KelObj threads = threadsOf(doc);
    require(index >= 0 && index < lengthOf(threads), err::badThread);
    /* The null object if the client has called PDThreadDestroy. */
    const PDThread thread = KelArrayGet(threads, index);
    /* A damaged file may list a thread twice, or a page in place of one. */
    const bool isDestroyed = !isPageOrCatalog(thread) && KelArrayIndicesOf(threads, thread).size() == 1;
    // When the thread is listed twice, the beads stay for the entry that remains. beadsOf gathers
    // the whole ring before the first bead is destroyed, because the way to the next bead is an
    // entry of the bead itself.
    if (isDestroyed)
      for (PDBead bead : beadsOf(thread)) destroyWithoutUnlinking(bead);
    KelArrayRemoveNth(threads, index);
    if (isDestroyed && isDict(thread)) KelObjDestroy(thread);
    // An empty array is not kept in the catalog; threadsOf then gives the null object.
    if (KelArrayLength(threads) == 0) KelDictRemove(checked(doc).catalog, atoms::Threads);
    BXNotifyDocDidRemoveThread(doc, index);
  });
}

// The thread has no first bead and is not in the document's list until PDThreadSetFirstBead and
// PDDocAddThread are called.
PDThread PDThreadNew(PDDoc doc) {
  return edge([&] {
    PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprModify);
    return KelNewDict(checked(doc).kel, true, 4);
  });
}

// Destroys the dictionary alone: the beads are not destroyed, and the place in the Threads array
// stays until PDDocRemoveThread clears it.
void PDThreadDestroy(PDThread thread) { KelObjDestroy(thread); }

BXBool PDThreadIsValid(PDThread thread) { return KelObjGetType(thread) == KelTypeDict; }

KelObj PDThreadGetKelObj(PDThread thread) { return PDThreadIsValid(thread) ? thread : kelNullObj; }

PDThread PDThreadFromKelObj(KelObj obj) {
  edge([&] { require(isDict(obj), err::badThread); });
  return obj;
}

PDBead PDThreadGetFirstBead(PDThread thread) { return KelDictGet(PDThreadFromKelObj(thread), atoms::F); }

void PDThreadSetFirstBead(PDThread thread, PDBead bead) {
  edge([&] {
    require(isNull(bead) || isDict(bead), err::badBead);
    // This and the former beads are read before startThreadAt, which gives the bead a T that names
    // this thread and replaces F, the way to the former beads.
    const PDThread formerThread = PDBeadGetThread(bead);
    const Vector<PDBead> formerBeads = beadsOf(thread);
    startThreadAt(thread, bead);
    /* More beads than the first can name their thread, and must not go on doing so when they leave it. */
    if (std::ranges::none_of(formerBeads, [&](PDBead former) { return KelObjEqual(former, bead); }))
      for (PDBead former : formerBeads)
        if (KelObjEqual(entryOf(former, atoms::T), thread)) KelDictRemove(former, atoms::T);
    if (!isDict(formerThread) || KelObjEqual(formerThread, thread)) return;
    /* The former thread must not keep the ring, since removing that thread would destroy the beads. */
    for (PDBead member : beadsOf(thread)) {
      // If thread S starts at A in a ring A, B and this thread is given B, the walk meets B and A.
      // S loses its F, and the T of A is turned from S to this thread.
      if (KelObjEqual(entryOf(formerThread, atoms::F), member)) KelDictRemove(formerThread, atoms::F);
      // Beads without a T need none, since PDBeadGetThread finds the thread along the ring.
      if (KelDictKnown(member, atoms::T)) KelDictPut(member, atoms::T, thread);
    }
  });
}

int32_t PDThreadGetInfo(PDThread thread, const char* key, char* buffer, int32_t size) {
  return edge([&] {
    require(key);
    const KelObj info = dictOf(thread, atoms::I);
    // Without an info dictionary the result is 0 and the buffer is not written.
    return isNull(info) ? 0 : PDDictCopyStringValue(info, key, buffer, size);
  });
}

void PDThreadSetInfo(PDThread thread, const char* key, const char* value, int32_t length) {
  edge([&] {
    require(key);
    const std::string_view bytes = clientBytes(value, length);
    // An entry that is missing or of another type is replaced with a new dictionary, so that the
    // string below has a place to go.
    if (!isDict(KelDictGet(PDThreadFromKelObj(thread), atoms::I)))
      KelDictPut(thread, atoms::I, KelNewDict(KelObjGetDoc(thread), true, 4));
    KelDictPutStringByName(KelDictGet(thread, atoms::I), key, bytes.data(), length);
    BXNotifyThreadDidChangeInfo(thread);
  });
}
