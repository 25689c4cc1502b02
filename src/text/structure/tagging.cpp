/* Adds marked-content containers as kids of structure elements, and removes them. The tree is changed
 * first, since that step may fail; the container's MCID is changed afterwards. */
#include "document/structure/kid_edits.h"
#include "document/structure/parent_tree.h"
#include "text/structure/containers.h"
#include "tovk/pds/kids.h"
#include "tovk/pds/marked_content.h"

namespace tovk {
namespace {

// A container can hold only one MCID, and -1 means that it has none. One that is already tagged is
// refused with duplicateEntry, so callers run this before they edit the tree.
void requireUntagged(PDSMC container) {
  require(PDSContainerGetMCID(container) == -1, err::duplicateEntry);
  requireTaggable(container);
}

// The container's current MCID is the search key, so this must run before that MCID is removed. A
// negative result means that the element has no such kid.
int32_t kidIndexOf(PDSElement element, KelObj pageOrStream, PDSMC container) {
  return findMarkedContentKid(element, pageOrStream, PDSContainerGetMCID(container));
}

/* Content can still have MCIDs from a structure tree that was removed. While no element owns any of the
 * content, this function chooses the MCID, so that it follows those old ones; after that, the next free MCID
 * of the ParentTree does. */
MarkedContent withUnusedMCID(MarkedContent content) {
  const bool inPage = isNull(content.stream);
  // A stream is looked up by its own StructParents, not the page's. If the highest MCID left in
  // the content is 6, the new one is 7.
  if (lengthOf(findInParentTree(inPage ? content.page : content.stream, atoms::StructParents)) == 0)
    content.mcid = highestMCID(content.page, content.stream) + 1;
  return content;
}

}  // namespace

void PDSElementRemoveStmMCKid(KelObj element, KelObj stream, PDEContainer container) {
  edge([&] {
    PDSElementCheck(element);
    const int32_t index = kidIndexOf(element, stream, container);
    // A container that is no kid of the element is ignored here, whereas PDSElementRemoveKidMC
    // raises missingField for it.
    if (index < 0) return;
    removeKidAt(element, index);
    PDSContainerRemoveMCID(container);
  });
}

}  // namespace tovk

using namespace tovk;

void PDSElementInsertMCAsKid(PDSElement element, KelObj page, PDSMC container, int32_t insertAfter) {
  PDSElementInsertMCAsKidEx(element, page, container, insertAfter, kelNullObj, kelNullObj);
}

void PDSElementInsertStmMCAsKid(PDSElement element, KelObj page, KelObj stream, KelObj streamOwner,
                                PDSMC container, int32_t insertAfter) {
  PDSElementInsertMCAsKidEx(element, page, container, insertAfter, stream, streamOwner);
}

void PDSElementInsertMCAsKidEx(PDSElement element, KelObj page, PDSMC container, int32_t insertAfter,
                               KelObj stream, KelObj streamOwner) {
  edge([&] {
    PDSElementCheck(element);
    PDSPageCheck(page);
    // A stream equal to the page counts as page content, and streamOwner is then dropped too.
    const bool inPage = isNull(stream) || KelObjEqual(stream, page);
    requireArgument(inPage || isStream(stream));
    requireUntagged(container);
    const MarkedContent content = inPage ? MarkedContent{page} : MarkedContent{page, stream, streamOwner};
    // The kid is inserted while the arguments are evaluated, so if that throws, the container is
    // still untagged.
    setMCID(container, KelObjGetDoc(page),
            insertMarkedContentKid(element, withUnusedMCID(content), insertAfter));
  });
}

void PDSElementRemoveKidMC(PDSElement element, KelObj pageOrStream, PDSMC container) {
  edge([&] {
    const int32_t count = PDSElementGetNumKids(element);
    PDSCheckDictOrStream(pageOrStream);
    if (count == 0 || PDSContainerGetMCID(container) == -1) return;
    const int32_t index = kidIndexOf(element, pageOrStream, container);
    require(index >= 0, err::missingField);
    removeKidAt(element, index);
    // This follows removeKidAt, so that the removed kid no longer counts as a use.
    removeStructParentsIfUnused(pageOrStream);
    PDSContainerRemoveMCID(container);
  });
}

void PDSElementReplaceKidMC(PDSElement element, KelObj oldPage, PDSMC oldContainer, KelObj newPage,
                            PDSMC newContainer) {
  edge([&] {
    const int32_t count = PDSElementGetNumKids(element);
    PDSPageCheck(oldPage);
    PDSPageCheck(newPage);
    if (count == 0) return;
    const int32_t index = kidIndexOf(element, oldPage, oldContainer);
    // Passing the same container twice gives missingField; without this test, requireUntagged
    // would report duplicateEntry.
    require(index >= 0 && newContainer != oldContainer, err::missingField);
    requireUntagged(newContainer);
    setMCID(newContainer, KelObjGetDoc(newPage),
            replaceByMarkedContentKid(element, index, withUnusedMCID({newPage})));
    PDSContainerRemoveMCID(oldContainer);
  });
}

void PDSElementReplaceKid(PDSElement element, KelObj oldKid, KelObj newKid) {
  edge([&] {
    PDSElementCheck(element);
    // The old kid is read before the swap, because its kind, content and MCID are needed
    // afterwards.
    const StructKid old = readKid(oldKid, PDSElementGetPage(element));
    PDSNodeReplaceKid(element, oldKid, newKid);
    if (old.kind != KidKind::markedContent) return;
    // If newKid refers to the same content and MCID, say 3, the slot still has an owner and the
    // container must keep its MCID.
    if (isDict(ownerInSlot(findInParentTree(old.content(), atoms::StructParents), old.mcid))) return;
    PDSFindMCContainer(old, [](PDEContainer container) { PDSContainerRemoveMCID(container); });
  });
}
