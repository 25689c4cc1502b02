/*
 * Keeps the beads of an article thread in a ring: N leads to the next bead, V to the previous one,
 * and P to the page, whose B array lists the bead in turn. The thread's F names the first bead,
 * and T leads back from a bead to its thread. Insertion and removal rewrite several of these links
 * together, so old links must be read before they are changed. When a bead has no T, its thread is
 * found by walking the ring, and the result is remembered per document.
 */
#include "interactive/threads/beads.h"

#include "document/document.h"
#include "document/pages/page_tree.h"
#include "document/until_change.h"
#include "interactive/entries.h"
#include "objects/accessors.h"
#include "objects/walks/guarded_walks.h"

namespace tovk {
namespace {

void PDBeadAddToPageBeadArray(PDBead bead) {
  append(ensureArray(KelDictGet(bead, atoms::P), atoms::B), bead);
}

void removeFromBeadArray(KelObj page, PDBead bead) {
  const KelObj beads = arrayOf(page, atoms::B);
  if (!isNull(beads)) KelArrayRemove(beads, bead);
}

// A side that is not a dictionary is skipped. Passing one bead twice makes it a ring of its own.
void linkBeads(PDBead first, PDBead second) {
  if (isDict(first)) KelDictPut(first, atoms::N, second);
  if (isDict(second)) KelDictPut(second, atoms::V, first);
}

/* Returns the bead whose N is `bead`. V is verified before use, because relinking with a wrong or missing
 * V would break the ring of beads. */
PDBead previousBead(PDBead bead) {
  auto precedesBead = [&](PDBead other) { return KelObjEqual(entryOf(other, atoms::N), bead) != 0; };
  const PDBead stated = KelDictGet(bead, atoms::V);
  return precedesBead(stated) ? stated : findAlong(bead, atoms::N, precedesBead);
}

/* The null object for a bead that is alone in its ring. */
PDBead nextOtherBead(PDBead bead) {
  const PDBead next = KelDictGet(bead, atoms::N);
  return KelObjEqual(next, bead) || !PDBeadIsValid(next) ? kelNullObj : next;
}

void unlinkFromRing(PDBead bead) {
  const PDBead next = nextOtherBead(bead);
  const PDThread thread = PDBeadGetThread(bead);
  // The thread moves on to the next bead, which gets a T, so the ring can still be traced to its
  // thread. If the bead was alone, the thread is left without a first bead.
  if (KelObjEqual(entryOf(thread, atoms::F), bead)) startThreadAt(thread, next);
  // When B leaves a ring A, B, C, A and C are linked to each other. This must precede the link of
  // the bead to itself, after which previousBead would find only the bead.
  if (!isNull(next)) linkBeads(previousBead(bead), next);
  linkBeads(bead, bead);
  KelDictRemove(bead, atoms::T);
}

/* Whether `bead` must leave its ring before it joins that of `place`: other beads are in its ring, or it is
 * the only bead of another thread, which would then start in the middle of this one. */
bool mustLeaveRing(PDBead bead, PDBead place) {
  if (KelObjEqual(entryOf(nextOtherBead(bead), atoms::V), bead)) return true;
  const PDThread thread = PDBeadGetThread(bead);
  return isDict(thread) && isDict(PDBeadGetThread(place)) && !KelObjEqual(thread, PDBeadGetThread(place));
}

PDBead neighbor(PDBead bead, BXAtom key) {
  return edge([&] { return isNull(bead) ? kelNullObj : KelDictGet(bead, key); });
}

/* In most files only the first bead has a T. So what was found for one bead is remembered for those on the
 * way. By KelObjIdentity. */
struct ThreadsOfBeads : HashMap<uint64_t, PDThread> {};

}  // namespace

Vector<PDBead> beadsOf(PDThread thread) {
  Vector<PDBead> beads;
  Visited visited;
  // In a sound ring the walk ends when N returns to the first bead, in a damaged one when it meets
  // a later bead again.
  for (PDBead bead = entryOf(thread, atoms::F); PDBeadIsValid(bead) && visited.first(bead);
       bead = KelDictGet(bead, atoms::N))
    beads.push_back(bead);
  return beads;
}

void destroyWithoutUnlinking(PDBead bead) {
  removeFromBeadArray(KelDictGet(bead, atoms::P), bead);
  KelObjDestroy(bead);
}

void removeBeadsOfDeletedPages(PDDoc doc) {
  const KelObj threads = threadsOf(doc);
  // Counts down because removing thread i moves the later ones forward.
  for (int32_t i = lengthOf(threads); i-- > 0;) {
    const PDThread thread = KelArrayGet(threads, i);
    Vector<PDBead> kept = beadsOf(thread), lost;
    std::erase_if(kept, [&](PDBead bead) {
      // The P of a bead whose page was deleted reads as null.
      const bool isLost = isNull(entryOf(bead, atoms::P));
      if (isLost) lost.push_back(bead);
      return isLost;
    });
    if (lost.empty()) continue;
    if (kept.empty()) {
      PDDocRemoveThread(doc, i);
      continue;
    }
    // Done while the lost beads still exist, since the former first bead may be one of them and
    // its T is removed here.
    startThreadAt(thread, kept.front());
    // The remainder closes the ring: with two beads kept, the second links to index 2 % 2 = 0, and
    // a single one links to itself.
    for (size_t n = 0; n < kept.size(); ++n) linkBeads(kept[n], kept[(n + 1) % kept.size()]);
    for (PDBead bead : lost) KelObjDestroy(bead);
  }
}

void PDDocFixBeadThreadLinks(PDDoc doc) {
  for (PDThread thread : elementsOf(threadsOf(doc))) {
    if (!thread.indirect) continue; /* a bead cannot refer to a direct object */
    for (PDBead bead : beadsOf(thread)) {
      if (!KelDictKnown(bead, atoms::T)) KelDictPut(bead, atoms::T, thread);
    }
  }
}

bool PDDocBeadArraysMissing(PDDoc doc) {
  if ((PDDocGetFlags(doc) & kPDDocLinearized) || PDDocGetNumThreads(doc) == 0) return false;
  const PDBead first = entryOf(KelArrayGet(threadsOf(doc), 0), atoms::F);
  return isNull(entryOf(entryOf(first, atoms::P), atoms::B));
}

void PDDocBuildBeadArrays(PDDoc doc) {
  struct PageBeads {
    bool inDocument = false;
    Visited listed;
  };
  HashMap<uint64_t, PageBeads> pages;
  for (PDThread thread : elementsOf(threadsOf(doc))) {
    for (PDBead bead : beadsOf(thread)) {
      const KelObj page = dictOf(bead, atoms::P);
      const auto [entry, isNew] = pages.try_emplace(KelObjIdentity(page));
      PageBeads& beads = entry->second;
      if (isNew) {
        beads.inDocument = PDPageNumFromKelObj(page) >= 0;
        // Beads that the page lists already count as met, so a second run adds nothing.
        for (PDBead listed : elementsOf(entryOf(page, atoms::B))) beads.listed.first(listed);
      }
      if (beads.inDocument && bead.indirect && beads.listed.first(bead)) PDBeadAddToPageBeadArray(bead);
    }
  }
}

}  // namespace tovk

using namespace tovk;

PDBead PDBeadNew(PDPage page, const BXFixedRect* rect) {
  return edge([&] {
    const PDDoc doc = PDPageGetDoc(page);
    PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprModify);
    require(rect);
    const PDBead bead = KelNewDict(doc->kel, true, 4);
    PDBeadSetPage(bead, page);
    PDBeadSetRect(bead, rect);
    // A new bead has no T; it comes to a thread through PDThreadSetFirstBead or PDBeadInsert.
    linkBeads(bead, bead);
    return bead;
  });
}

void PDBeadDestroy(PDBead bead) {
  edge([&] {
    unlinkFromRing(bead);
    destroyWithoutUnlinking(bead);
  });
}

void PDBeadInsert(PDBead bead, PDBead newBead) {
  edge([&] {
    require(isDict(bead) && isDict(newBead) && !KelObjEqual(bead, newBead), err::badBead);
    require(KelObjGetDoc(bead) == KelObjGetDoc(newBead), err::badBead);
    if (mustLeaveRing(newBead, bead)) unlinkFromRing(newBead);
    // Read after the new bead has left its ring. To put B behind A in a ring A, B, C, B is
    // unlinked first, so next is C; read earlier, it would be B, which would then link to itself.
    const PDBead next = KelDictGet(bead, atoms::N);
    linkBeads(bead, newBead);
    linkBeads(newBead, next);
  });
}

BXBool PDBeadIsValid(PDBead bead) {
  return edge([&] { return BXBool{isDict(bead) && KelDictKnown(bead, atoms::R)}; });
}

BXBool PDBeadEqual(PDBead bead, PDBead other) { return KelObjEqual(bead, other); }

KelObj PDBeadGetKelObj(PDBead bead) { return PDBeadIsValid(bead) ? bead : kelNullObj; }

PDBead PDBeadFromKelObj(KelObj obj) {
  edge([&] { require(PDBeadIsValid(obj), err::badBead); });
  return obj;
}

PDBead PDBeadGetNext(PDBead bead) { return neighbor(bead, atoms::N); }

PDBead PDBeadGetPrev(PDBead bead) { return neighbor(bead, atoms::V); }

// Walks along N until a bead has a T or a remembered answer, then remembers the result for the
// beads passed. In a ring A, B, C where only A has a T, a call for C passes C and A, and a later
// call for B stops at C. A null result is remembered as well.
PDThread PDBeadGetThread(PDBead bead) {
  return edge([&] {
    const PDDoc doc = isDict(bead) ? PDDocFromKelDoc(KelObjGetDoc(bead)) : nullptr;
    ThreadsOfBeads none;
    ThreadsOfBeads& known = doc ? UntilChange<ThreadsOfBeads>::of(doc) : none;
    PDThread thread = kelNullObj;
    Vector<uint64_t> passed;
    findAlong(bead, atoms::N, [&](PDBead other) {
      const auto found = known.find(KelObjIdentity(other));
      if (found == known.end()) passed.push_back(KelObjIdentity(other));
      thread = found == known.end() ? KelDictGet(other, atoms::T) : found->second;
      return found != known.end() || !isNull(thread);
    });
    for (const uint64_t other : passed) known.emplace(other, thread);
    return thread;
  });
}

int32_t PDBeadGetIndex(PDBead bead) {
  return edge([&] {
    const Vector<PDBead> beads = beadsOf(PDBeadGetThread(bead));
    const auto found =
        std::find_if(beads.begin(), beads.end(), [&](PDBead other) { return KelObjEqual(other, bead); });
    // The first bead has index 0; a bead whose thread is not found gives -1.
    return found == beads.end() ? -1 : static_cast<int32_t>(found - beads.begin());
  });
}

PDPage PDBeadAcquirePage(PDBead bead, PDDoc doc) {
  return edge([&] {
    const int32_t index = PDPageNumFromKelObjInternal(dictOf(bead, atoms::P));
    return index < 0 ? nullptr : PDDocAcquirePage(doc, index);
  });
}

void PDBeadSetPage(PDBead bead, PDPage page) {
  edge([&] {
    const KelObj formerPage = KelDictGet(bead, atoms::P);
    /* P is stored before the bead leaves its former page, because storing a page of another document
     * raises. */
    KelDictPut(bead, atoms::P, PDPageGetKelObj(page));
    // Taking the bead off before adding it keeps it listed once when the page stays the same.
    removeFromBeadArray(formerPage, bead);
    PDBeadAddToPageBeadArray(bead);
  });
}

void PDBeadGetRect(PDBead bead, BXFixedRect* rect) {
  edge([&] {
    require(rect);
    KelDictGetRect(bead, atoms::R, rect);
  });
}

void PDBeadSetRect(PDBead bead, const BXFixedRect* rect) {
  edge([&] {
    require(rect);
    KelDictPutRect(KelObjGetDoc(bead), bead, atoms::R, rect);
  });
}
