#include "document/structure/kid_edits.h"

#include "document/structure/parent_tree.h"
#include "document/structure/values.h"
#include "objects/entries.h"
#include "tovk/pds/kids.h"

namespace tovk {
namespace {

/* Returns whether two kids refer to the same marked content or the same object. */
bool sameTarget(const StructKid& a, const StructKid& b) {
  if (a.kind != b.kind) return false;
  if (a.kind == KidKind::markedContent) return a.mcid == b.mcid && KelObjEqual(a.content(), b.content());
  return a.kind == KidKind::object && KelObjEqual(a.object, b.object);
}

StructKid kidAt(KelObj parent, int32_t index) {
  return readKid(PDSDictGetNthValue(parent, atoms::K, index), PDSElementGetPage(parent));
}

/* Whether some content below the element would inherit a Pg set on the element. */
bool passesPageOn(KelObj element) {
  return !walkKids(element, [](const StructKid& kid, const KidPlace&) {
    if (isDict(entryOf(kid.value, atoms::Pg))) return WalkStep::skip;
    return kid.isLeaf() ? WalkStep::stop : WalkStep::enter;
  });
}

/* Raises for a direct parent: a kid's link back to its parent (P, or a ParentTree entry) must be an
 * indirect reference. */
void requireLinkable(KelObj parent) { require(parent.indirect, err::hasContainer); }

/* Validates the new kid `value` and creates its link back to `parent`. `replaced` is the kid that it
 * replaces, if any. */
void link(KelObj parent, KelObj value, const StructKid& replaced = {}) {
  requireArgument(isDict(value) && !isStructTreeRoot(value));
  requireLinkable(parent);
  requireStorable(parent, value);
  const StructKid kid = readKid(value, PDSElementGetPage(parent));
  switch (kid.kind) {
    case KidKind::unreadable: BXRaise(err::badStructure);
    case KidKind::markedContent:
      require(isDict(kid.page), err::badStructure);
      return PDSRegisterMCParent(kid.content(), kid.mcid, parent);
    case KidKind::object:
      if (!sameTarget(kid, replaced)) PDSRegisterOBJParent(kid.object, parent);
      return;
    case KidKind::element:
      PDSElementCheck(value);
      requireArgument(!KelDictKnown(value, atoms::P));
      requireArgument(isNull(findUpward(parent, [&](KelObj node) { return KelObjEqual(node, value); })));
      return KelDictPut(value, atoms::P, parent);
  }
}

/* Removes the back link (P or ParentTree entry) of a kid that was removed from K, unless another kid still
 * needs that link. A kid that inherited its page gets its own Pg, so that it can be inserted elsewhere. */
void unlink(KelObj parent, const StructKid& kid) {
  if (kid.kind == KidKind::unreadable) return;
  if (isDict(kid.value) && isDict(kid.page) && (kid.isLeaf() || passesPageOn(kid.value)))
    KelDictPut(kid.value, atoms::Pg, kid.page);
  if (kid.kind == KidKind::element) {
    if (KelObjEqual(entryOf(kid.value, atoms::P), parent)) KelDictRemove(kid.value, atoms::P);
    return;
  }
  if (findKid(parent, [&](const StructKid& other) { return sameTarget(kid, other); }) >= 0) return;
  if (kid.kind == KidKind::object) return PDSUnregisterOBJParent(kid.object, parent);
  PDSUnregisterMC(kid.content(), kid.mcid, parent);
}

/* Stores `value` in place of the kid `old` at `index`, and removes the back link of `old`. */
void overwriteKid(KelObj parent, int32_t index, const StructKid& old, KelObj value) {
  PDSDictPutNthValue(parent, atoms::K, index, value);
  unlink(parent, old);
  if (old.kind == KidKind::markedContent) removeStructParentsIfUnused(old.content());
}

/* Returns a new direct MCR or OBJR dictionary. It has no Pg if `page` is the null object. */
KelObj newReference(KelObj element, BXAtom type, KelObj page) {
  const KelDoc doc = KelObjGetDoc(element);
  const KelObj reference = KelNewDict(doc, false, 0);
  putName(reference, atoms::Type, type);
  KelDictPut(reference, atoms::Pg, page);
  return reference;
}

/* Returns a marked-content reference with the page and MCID of `content`. */
KelObj PDSMakePageMCR(KelObj element, const MarkedContent& content) {
  const KelObj reference = newReference(element, atoms::MCR, content.page);
  putInteger(reference, atoms::MCID, content.mcid);
  return reference;
}

/* Like PDSMakePageMCR, for content in a stream other than the page's own. */
KelObj PDSMakeStmMCR(KelObj element, const MarkedContent& content) {
  const KelObj reference = PDSMakePageMCR(element, content);
  KelDictPut(reference, atoms::Stm, content.stream);
  KelDictPut(reference, atoms::StmOwn, content.streamOwner);
  return reference;
}

KelObj PDSMakeOBJR(KelObj element, KelObj page, KelObj object) {
  PDSCheckDictOrStream(object);
  const bool onElementsPage = KelObjEqual(page, entryOf(element, atoms::Pg));
  const KelObj reference = newReference(element, atoms::OBJR, onElementsPage ? kelNullObj : page);
  KelDictPut(reference, atoms::Obj, object);
  return reference;
}

int32_t PDSElementFindOBJKid(KelObj element, KelObj object) {
  PDSElementCheck(element);
  PDSCheckDictOrStream(object);
  return findKid(element, [&](const StructKid& kid) {
    return kid.kind == KidKind::object && KelObjEqual(kid.object, object);
  });
}

/* Whether the element's Pg can be set to `page` without changing the page of any other kid. */
bool canTakePage(KelObj element, KelObj page, bool hasOtherKids) {
  if (!hasOtherKids || KelObjEqual(PDSElementGetPage(element), page)) return true;
  return !isDict(entryOf(element, atoms::Pg)) && !passesPageOn(element);
}

/* Registers the element in the ParentTree as the content's owner, assigns an MCID if the content has none,
 * and returns the value for K. */
KelObj linkMarkedContent(KelObj element, MarkedContent& content, bool hasOtherKids) {
  requireLinkable(element);
  for (KelObj obj : {content.page, content.stream, content.streamOwner}) requireStorable(element, obj);
  const bool inPage = isNull(content.stream);
  const KelObj holder = inPage ? content.page : content.stream;
  if (content.mcid == MarkedContent::nextFree)
    content.mcid = PDSAllocMCID(holder, element);
  else
    PDSRegisterMCParent(holder, content.mcid, element);

  if (!inPage) return PDSMakeStmMCR(element, content);
  if (!canTakePage(element, content.page, hasOtherKids)) return PDSMakePageMCR(element, content);
  KelDictPut(element, atoms::Pg, content.page);
  return KelNewInteger(KelObjGetDoc(element), false, content.mcid);
}

}  // namespace

void PDSNodeInsertKid(KelObj parent, KelObj kid, int32_t insertAfter) {
  requireArgument(isDict(parent) && insertAfter >= kPDSBeforeFirst);
  link(parent, kid);
  PDSDictInsertValue(parent, atoms::K, kid, insertAfter);
}

void removeKidAt(KelObj parent, int32_t index) {
  const StructKid kid = kidAt(parent, index);
  PDSDictRemoveNthValue(parent, atoms::K, index);
  unlink(parent, kid);
  if (PDSNodeGetNumKids(parent) == 0) KelDictRemove(parent, atoms::Pg);
}

void PDSNodeRemoveKid(KelObj parent, KelObj kid) {
  if (PDSNodeGetNumKids(parent) == 0) return;
  const int32_t index = PDSDictFindValue(parent, atoms::K, kid);
  require(index >= 0, err::missingField);
  removeKidAt(parent, index);
}

void PDSNodeReplaceKid(KelObj parent, KelObj oldKid, KelObj newKid) {
  const int32_t index = PDSDictFindValue(parent, atoms::K, oldKid);
  require(index >= 0, err::missingField);
  if (KelObjEqual(oldKid, newKid)) return;
  const StructKid old = kidAt(parent, index);
  link(parent, newKid, old);
  overwriteKid(parent, index, old, newKid);
}

int32_t insertMarkedContentKid(KelObj element, MarkedContent content, int32_t insertAfter) {
  requireArgument(insertAfter >= kPDSBeforeFirst);
  const KelObj kid = linkMarkedContent(element, content, PDSNodeGetNumKids(element) > 0);
  PDSDictInsertValue(element, atoms::K, kid, insertAfter);
  return content.mcid;
}

int32_t replaceByMarkedContentKid(KelObj element, int32_t index, MarkedContent content) {
  const StructKid old = kidAt(element, index);
  overwriteKid(element, index, old, linkMarkedContent(element, content, PDSNodeGetNumKids(element) > 1));
  return content.mcid;
}

int32_t findMarkedContentKid(KelObj element, KelObj pageOrStream, int32_t mcid) {
  return findKid(element, [&](const StructKid& kid) {
    return kid.kind == KidKind::markedContent && kid.mcid == mcid && KelObjEqual(kid.content(), pageOrStream);
  });
}

}  // namespace tovk

using namespace tovk;

int32_t PDSElementGetNumKids(PDSElement element) {
  return edge([&] {
    PDSElementCheck(element);
    return PDSNodeGetNumKids(element);
  });
}

void PDSElementInsertKid(PDSElement element, KelObj kid, int32_t insertAfter) {
  edge([&] {
    PDSElementCheck(element);
    PDSNodeInsertKid(element, kid, insertAfter);
  });
}

void PDSElementRemoveKid(PDSElement element, KelObj kid) {
  edge([&] {
    PDSElementCheck(element);
    PDSNodeRemoveKid(element, kid);
  });
}

void PDSElementInsertOBJAsKid(PDSElement element, KelObj page, KelObj object, int32_t insertAfter) {
  edge([&] {
    PDSElementCheck(element);
    PDSPageCheck(page);
    PDSNodeInsertKid(element, PDSMakeOBJR(element, page, object), insertAfter);
  });
}

void PDSElementRemoveKidOBJ(PDSElement element, KelObj object) {
  edge([&] {
    const int32_t index = PDSElementFindOBJKid(element, object);
    if (index < 0) return;
    const StructKid kid = kidAt(element, index);
    PDSDictRemoveNthValue(element, atoms::K, index);
    unlink(element, kid);
  });
}

void PDSElementReplaceKidOBJ(PDSElement element, KelObj oldObject, KelObj newObject, KelObj newPage) {
  edge([&] {
    const int32_t index = PDSElementFindOBJKid(element, oldObject);
    PDSCheckDictOrStream(newObject);
    if (!isNull(newPage)) PDSPageCheck(newPage);
    if (index < 0) return;
    PDSNodeReplaceKid(element, PDSDictGetNthValue(element, atoms::K, index),
                      PDSMakeOBJR(element, newPage, newObject));
  });
}
