#include "editing/merge/threads.h"

#include "interactive/threads/beads.h"
#include "support/notifications.h"

namespace tovk {
namespace {

class ThreadCopier {
 public:
  explicit ThreadCopier(PDMergeCtx& context) : context_(context) {}

  void PDMergeCopyThread(KelObj thread) {
    const Vector<KelObj> beads = copyBeads(thread);
    if (beads.empty()) return;
    const KelObj copy = KelNewDict(context_.target->kel, true, 0);
    context_.copyEntry(thread, copy, atoms::I);
    context_.redirect(thread, copy);
    linkInRing(copy, beads);
    context_.createdThreads |= !isArray(threadsOf(context_.target));
    append(ensureArray(context_.target->catalog, atoms::Threads, true), copy);
    ++context_.addedThreads;
    for (KelObj bead : beads) listOnPage(bead);
    BXNotifyDocDidAddThread(context_.target, copy);
  }

 private:
  /* Copies the thread's beads that lie on copied pages. Stops at a bead already seen in this or an earlier
   * thread. */
  Vector<KelObj> copyBeads(KelObj thread) {
    Vector<KelObj> copies;
    for (KelObj bead = dictOf(thread, atoms::F); isDict(bead) && seen_.first(bead);
         bead = dictOf(bead, atoms::N)) {
      const KelObj page = context_.PDMergeLookupCopy(KelDictGet(bead, atoms::P));
      if (nameOf(page, atoms::Type) == atoms::Page) copies.push_back(PDMergeCopyBead(bead, page));
    }
    return copies;
  }

  KelObj PDMergeCopyBead(KelObj bead, KelObj page) {
    const KelObj copy = KelNewDict(context_.target->kel, true, 0);
    KelDictPut(copy, atoms::P, page);
    context_.copyEntry(bead, copy, atoms::R);
    context_.redirect(bead, copy);
    return copy;
  }

  static void linkInRing(KelObj thread, const Vector<KelObj>& beads) {
    KelDictPut(thread, atoms::F, beads.front());
    KelObj previous = beads.back();
    for (KelObj bead : beads) {
      KelDictPut(bead, atoms::T, thread);
      KelDictPut(bead, atoms::V, previous);
      KelDictPut(previous, atoms::N, bead);
      previous = bead;
    }
  }

  /* Enters the bead in its page's B array, in the first of the null slots that copying the page left
   * there. */
  void listOnPage(KelObj bead) {
    const KelObj beads = ensureArray(KelDictGet(bead, atoms::P), atoms::B);
    int32_t& slot = firstFreeSlots_[KelObjIdentity(beads)];
    while (slot < lengthOf(beads) && !isNull(KelArrayGet(beads, slot))) ++slot;
    KelArrayPut(beads, slot, bead);
  }

  PDMergeCtx& context_;
  Visited seen_;
  /* For each B array, keyed by its identity: where to look for a null slot. */
  HashMap<uint64_t, int32_t> firstFreeSlots_;
};

}  // namespace

void PDMergeThreads(PDMergeCtx& context) {
  ThreadCopier copier(context);
  for (KelObj thread : elementsOf(threadsOf(context.source))) copier.PDMergeCopyThread(thread);
}

void removeMergedThreads(PDMergeCtx& context) {
  const KelObj threads = threadsOf(context.target);
  for (; context.addedThreads > 0 && lengthOf(threads) > 0; --context.addedThreads)
    KelArrayRemoveNth(threads, lengthOf(threads) - 1);
  if (context.createdThreads) KelDictRemove(context.target->catalog, atoms::Threads);
}

}  // namespace tovk
