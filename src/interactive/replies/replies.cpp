#include "interactive/replies/replies.h"

#include "document/until_change.h"
#include "interactive/annotations/annotation.h"
#include "interactive/replies/page_info_cache.h"

namespace tovk {
namespace {

/* False for a reply that only sets a review state, and for a member of a group. */
bool PDAnnotIsCountedReply(PDAnnot annot) {
  const BXAtom kind = nameOf(annot, atoms::RT);
  return isNull(entryOf(annot, atoms::State)) && (kind == BXAtomNull || kind == atoms::R);
}

PDAnnot threadRoot(const CPDPageAnnotInfo& info, PDAnnot annot) {
  for (PDAnnot parent = info.GetParent(annot); PDAnnotIsValid(parent); parent = info.GetParent(parent))
    annot = parent;
  return annot;
}

/* Returns the reply `delta` places after `annot` among its parent's replies; the null object if there is
 * none. */
PDAnnot PDPageAnnotInfoGetSibling(CPDPageAnnotInfo& info, PDAnnot annot, int32_t delta) {
  return info.GetReply(info.GetParent(annot), info.GetReplyIndex(annot) + delta);
}

/* Returns the annotation that follows `annot` in a depth-first walk of its thread; the null object after
 * the last one. */
PDAnnot PDPageAnnotInfoGetNextInThread(CPDPageAnnotInfo& info, PDAnnot annot) {
  if (info.GetNumReplies(annot) > 0) return info.GetReply(annot, 0);
  for (; !KelObjIsNullValue(annot); annot = info.GetParent(annot)) {
    const PDAnnot sibling = PDPageAnnotInfoGetSibling(info, annot, 1);
    if (!KelObjIsNullValue(sibling)) return sibling;
  }
  return kelNullObj;
}

/* The threads of replies whose positions were asked for. */
struct ThreadPositions {
  struct Place {
    size_t thread;
    int32_t countedBefore;
  };

  void add(CPDPageAnnotInfo& info, PDAnnot root) {
    const auto forgetUnfinished = onFailure([&] { *this = {}; });
    int32_t count = 0;
    for (PDAnnot annot = root;;) {
      places.insert_or_assign(KelObjIdentity(annot), Place{counts.size(), count});
      count += PDAnnotIsCountedReply(annot);
      annot = PDPageAnnotInfoGetNextInThread(info, annot);
      if (KelObjIsNullValue(annot)) break;
    }
    counts.push_back(count);
  }

  HashMap<uint64_t, Place> places; /* by the annotation's identity */
  Vector<int32_t> counts;          /* the counted annotations of each thread */
};

struct ThreadPosition {
  int32_t index;
  int32_t count;
};

ThreadPosition threadPosition(PDPage page, PDAnnot annot) {
  const auto info = CPDPageAnnotInfoCache::AcquireInfo(page);
  auto& known = UntilChange<ThreadPositions>::of(PDPageGetDoc(page));
  auto place = known.places.find(KelObjIdentity(annot));
  if (place == known.places.end()) {
    known.add(*info, threadRoot(*info, annot));
    const ThreadPositions::Place first = {known.counts.size() - 1, 0}; /* of a note that no reply index has */
    place = known.places.try_emplace(KelObjIdentity(annot), first).first;
  }
  /* The root of the thread, when it is `annot` itself, counts even if PDAnnotIsCountedReply rejects it. */
  const auto [thread, index] = place->second;
  const bool countsAsRoot = index == 0 && !PDAnnotIsCountedReply(annot);
  return {index, known.counts[thread] + countsAsRoot};
}

}  // namespace

int32_t PDPageAnnotInfoGetNumReplies(PDPage page, PDAnnot annot) {
  return edge([&] { return CPDPageAnnotInfoCache::AcquireInfo(page)->GetNumReplies(annot); });
}

PDAnnot PDPageAnnotInfoGetReply(PDPage page, PDAnnot annot, int32_t index) {
  return edge([&] { return CPDPageAnnotInfoCache::AcquireInfo(page)->GetReply(annot, index); });
}

PDAnnot PDPageAnnotInfoGetParent(PDPage page, PDAnnot annot) {
  return edge([&] { return CPDPageAnnotInfoCache::AcquireInfo(page)->GetParent(annot); });
}

int32_t PDPageAnnotInfoGetReplyIndex(PDPage page, PDAnnot annot) {
  return edge([&] { return CPDPageAnnotInfoCache::AcquireInfo(page)->GetReplyIndex(annot); });
}

void PDPageAnnotInfoSetParent(PDPage page, PDAnnot annot, PDAnnot parent) {
  edge([&] { CPDPageAnnotInfoCache::AcquireInfo(page)->SetParent(annot, parent); });
}

void PDPageAnnotInfoAddReply(PDPage page, PDAnnot parent, PDAnnot reply) {
  PDPageAnnotInfoSetParent(page, reply, parent);
}

void PDPageAnnotInfoRemoveReply(PDPage page, PDAnnot annot, int32_t index) {
  PDPageAnnotInfoSetParent(page, PDPageAnnotInfoGetReply(page, annot, index), kelNullObj);
}

void PDPageAnnotInfoSetParentByName(PDPage page, PDAnnot annot, const char* name, int32_t length) {
  edge([&] {
    const String bytes(clientBytes(name, length));
    CPDPageAnnotInfoCache::AcquireInfo(page)->SetParentByName(annot, bytes);
  });
}

PDAnnot PDPageAnnotInfoGetThreadRoot(PDPage page, PDAnnot annot) {
  return edge([&] { return threadRoot(*CPDPageAnnotInfoCache::AcquireInfo(page), annot); });
}

void PDPageAnnotInfoGetThreadPosition(PDPage page, PDAnnot annot, int32_t* index, int32_t* count) {
  edge([&] {
    const ThreadPosition position = threadPosition(page, annot);
    if (index) *index = position.index;
    if (count) *count = position.count;
  });
}

char* PDPageAnnotInfoGetName(PDPage page, PDAnnot annot, int32_t* length) {
  return edge([&]() -> char* {
    CPDPageAnnotInfoCache::AcquireInfo(page); /* building the page's reply index makes names unique */
    int32_t size = 0;
    char* name =
        PDAnnotGetNMString(annot).empty() ? nullptr : KelCopyStringValue(KelDictGet(annot, atoms::NM), &size);
    if (length) *length = size;
    return name;
  });
}

void PDPageAnnotInfoSetName(PDPage page, PDAnnot annot, const char* name, int32_t length) {
  edge([&] {
    const String bytes(clientBytes(name, length));
    CPDPageAnnotInfoCache::AcquireInfo(page); /* the page's reply index must exist to be notified */
    PDAnnotSetNM(annot, bytes);
  });
}

BXBool PDPageAnnotInfoIsNameUsed(PDPage page, const char* name, int32_t length) {
  return !KelObjIsNullValue(PDPageAnnotInfoGetAnnotByName(page, name, length));
}

PDAnnot PDPageAnnotInfoGetAnnotByName(PDPage page, const char* name, int32_t length) {
  return edge([&] {
    const String bytes(clientBytes(name, length));
    return CPDPageAnnotInfoCache::AcquireInfo(page)->GetAnnotByName(bytes);
  });
}

}  // namespace tovk
