#include "editing/merge/context.h"

#include "document/trees.h"
#include "editing/error_codes.h"
#include "objects/copy.h"
#include "optional_content/copy.h"

namespace tovk {
namespace {

bool isBead(KelObj dict) {
  return KelDictKnown(dict, atoms::N) && KelDictKnown(dict, atoms::V) && KelDictKnown(dict, atoms::R);
}

BXBool collectEntry(KelObj key, KelObj value, void* entries) {
  static_cast<Vector<DictEntry>*>(entries)->push_back({key, value});
  return true;
}

}  // namespace

PDMergeCtx::PDMergeCtx(PDDoc targetDoc, PDDoc sourceDoc)
    : target(targetDoc), source(sourceDoc), targetWasEmpty(PDDocGetNumPages(targetDoc) == 0) {}

int32_t PDMergeCtx::filter(KelObj obj, KelObj container, KelObj* replacement) const {
  *replacement = copyOf(obj);
  if (replacement->indirect) return kelCopyReplace;
  if (!isDict(obj)) return kelCopyObject;
  const BXAtom type = nameOf(obj, atoms::Type);
  if (type == atoms::Page || type == atoms::Pages) return kelCopyRemember;
  /* These lead to the whole document. Structure and threads have merges of their own. */
  if (type == atoms::Catalog || type == atoms::StructElem || type == atoms::StructTreeRoot)
    return kelCopyNull;
  return isArray(container) && isBead(obj) ? kelCopyNull : kelCopyObject;
}

KelObj PDMergeCtx::copyAnew(KelObj obj) {
  KelCopyOptions procs = {};
  procs.decide = [](void* self, KelObj child, KelObj parent, KelObj, int32_t, KelDoc, KelObj* replacement) {
    return static_cast<PDMergeCtx*>(self)->filter(child, parent, replacement);
  };
  procs.copied = [](void* self, KelObj original, KelObj made) {
    auto& context = *static_cast<PDMergeCtx*>(self);
    context.copyMap_.emplace(KelObjIdentity(original), made);
    context.copies_.push_back({original, made});
  };
  procs.remembered = [](void* self, KelObj parentCopy, KelObj parent, KelObj key, int32_t index) {
    const KelObj page = isArray(parent) ? KelArrayGet(parent, index) : KelDictGetKey(parent, key);
    static_cast<PDMergeCtx*>(self)->pendingRefs_.push_back({page, parentCopy, key, index});
  };
  return KelObjCopyToDoc(obj, target->kel, &procs, this);
}

KelObj PDMergeCtx::copy(KelObj obj) {
  KelObj known = kelNullObj;
  if (isNull(obj) || (obj.indirect && filter(obj, kelNullObj, &known) != kelCopyObject)) return known;
  return copyAnew(obj);
}

void PDMergeCtx::copyEntry(KelObj from, KelObj to, BXAtom key) {
  if (KelDictKnown(from, key)) KelDictPut(to, key, copy(KelDictGet(from, key)));
}

KelObj PDMergeCtx::copyPage(KelObj page) {
  require(nameOf(page, atoms::Type) == atoms::Page, err::noPage);
  const KelObj made = page.indirect ? copyAnew(page) : KelNewDict(target->kel, true, 0);
  if (!page.indirect) { /* damaged trees hold pages directly */
    for (const DictEntry& entry : dictEntries(page)) KelDictPutKey(made, entry.key, copy(entry.value));
  }
  require(isDict(made), err::pageCopyFailed);
  if (!KelDictKnown(page, atoms::Resources))
    KelDictPut(made, atoms::Resources, copy(PDPageGetInheritedAttr(page, atoms::Resources)));
  return made;
}

KelObj PDMergeCtx::copyOf(KelObj obj) const {
  if (!obj.indirect) return kelNullObj;
  const auto found = copyMap_.find(KelObjIdentity(obj));
  return found == copyMap_.end() ? kelNullObj : found->second;
}

void PDMergeCtx::redirect(KelObj obj, KelObj replacement) { copyMap_[KelObjIdentity(obj)] = replacement; }

void PDMergeCtx::resolvePageRefs() {
  for (const PendingRef& ref : std::exchange(pendingRefs_, {})) {
    const KelObj page = copyOf(ref.page);
    if (isNull(page)) continue;
    if (isArray(ref.container))
      KelArrayPut(ref.container, ref.index, page);
    else
      KelDictPutKey(ref.container, ref.key, page);
  }
}

void PDMergeCtx::copyOptionalContent(bool groupByDocument) {
  const OCMapProc lookUp = [](KelObj obj, KelObj* made, void* self) -> BXBool {
    *made = static_cast<PDMergeCtx*>(self)->copyOf(obj);
    return !isNull(*made);
  };
  PDDocCopyOCFromDoc(target, source, lookUp, this, groupByDocument);
}

void PDMergeCtx::dropStructureKeys() {
  for (const ObjectPair& pair : copies_) {
    for (BXAtom key : {atoms::StructParent, atoms::StructParents})
      if (isInteger(entryOf(pair.copy, key))) KelDictRemove(pair.copy, key);
  }
}

Vector<DictEntry> dictEntries(KelObj dict) {
  Vector<DictEntry> entries;
  if (isDict(dict)) KelObjEnum(dict, collectEntry, &entries);
  return entries;
}

Vector<DictEntry> treeEntries(KelObj nameOrNumberTree) {
  Vector<DictEntry> entries;
  if (isDict(nameOrNumberTree)) PDTreeEnum(nameOrNumberTree, collectEntry, &entries);
  return entries;
}

KelObj ensureDictEntry(KelObj dict, BXAtom key) {
  if (!isDict(KelDictGet(dict, key))) KelDictPut(dict, key, KelNewDict(KelObjGetDoc(dict), false, 0));
  return KelDictGet(dict, key);
}

KelObj shareable(KelDoc doc, KelObj value) { return value.indirect ? value : KelObjCopy(value, doc, false); }

}  // namespace tovk
