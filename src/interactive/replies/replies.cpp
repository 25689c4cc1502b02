#include "interactive/replies/replies.h"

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

struct ThreadPosition {
  int32_t index = 0;
  int32_t count = 0;
};

ThreadPosition threadPosition(CPDPageAnnotInfo& info, PDAnnot annot) {
  ThreadPosition position;
  PDAnnot current = threadRoot(info, annot);
  do {
    const bool isWanted = KelObjEqual(current, annot);
    if (isWanted) position.index = position.count;
    /* The root of the thread, when it is `annot` itself, counts even if PDAnnotIsCountedReply rejects it. */
    if (PDAnnotIsCountedReply(current) || (isWanted && position.count == 0)) ++position.count;
    current = PDPageAnnotInfoGetNextInThread(info, current);
  } while (!KelObjIsNullValue(current));
  return position;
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
    const ThreadPosition position = threadPosition(*CPDPageAnnotInfoCache::AcquireInfo(page), annot);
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
