#include "editing/merge/context.h"

#include "document/pages/page_tree.h"
#include "editing/error_codes.h"
#include "objects/walks/copy.h"
#include "optional_content/copy.h"
#include "support/limits.h"

namespace tovk {
namespace {

/* Type is optional in most of these dictionaries, so the following tests recognize them by their required
 * entries. */

bool PDMergeIsPageNode(PDDoc doc, KelObj dict, BXAtom type) {
  return type == atoms::Page || type == atoms::Pages || PDPageTreeCountUses(doc, dict) > 0;
}

bool isAnnotation(KelObj dict) {
  return isArray(KelDictGet(dict, atoms::Rect)) && isName(KelDictGet(dict, atoms::Subtype));
}

bool isFormField(KelObj dict) {
  return isName(KelDictGet(dict, atoms::FT)) || isDict(KelDictGet(dict, atoms::Parent)) ||
         (isString(KelDictGet(dict, atoms::T)) && KelDictKnown(dict, atoms::Kids));
}

bool isBead(KelObj dict) {
  return isArray(entryOf(dict, atoms::R)) && isDict(entryOf(dict, atoms::N)) &&
         isDict(entryOf(dict, atoms::V));
}

bool isStructure(KelObj dict, BXAtom type) {
  if (type != BXAtomNull) return type == atoms::StructElem || type == atoms::StructTreeRoot;
  return isName(KelDictGet(dict, atoms::S)) && isDict(KelDictGet(dict, atoms::P)) &&
         (KelDictKnown(dict, atoms::K) || KelDictKnown(dict, atoms::Pg));
}

void dropStructureKeysOf(KelObj copy) {
  for (BXAtom key : {atoms::StructParent, atoms::StructParents})
    if (isInteger(entryOf(copy, key))) KelDictRemove(copy, key);
}

BXBool PDMergeMapLookupProc(KelObj obj, KelObj* copy, void* context) {
  *copy = static_cast<PDMergeCtx*>(context)->PDMergeLookupCopy(obj);
  return !isNull(*copy);
}

}  // namespace

PDMergeCtx::PDMergeCtx(PDDoc targetDoc, PDDoc sourceDoc)
    : target(targetDoc), source(sourceDoc), targetWasEmpty(PDDocGetNumPages(targetDoc) == 0) {}

int32_t PDMergeCtx::PDMergeCopyFilter(KelObj obj, KelObj container, KelObj key, KelObj* replacement) const {
  *replacement = PDMergeLookupCopy(obj);
  if (replacement->indirect) return kelCopyReplace;
  if (!isDict(obj)) return kelCopyObject;
  const BXAtom type = nameOf(obj, atoms::Type);
  if (type == atoms::Font || type == atoms::FontDescriptor) return kelCopyObject;
  /* Most references lead from a page to its annotations, so these are spared the tests below. */
  if (type == atoms::Annot && arrivingAnnots_.contains(obj)) return kelCopyObject;
  if (PDMergeIsPageNode(source, obj, type)) return kelCopyRemember;
  /* References to the catalog and to structure elements become null, since copying those would pull in the
   * whole document. The structure tree is merged separately. */
  if (KelObjEqual(obj, source->catalog) || isStructure(obj, type)) return kelCopyNull;
  if (isBead(obj)) return isArray(container) ? kelCopyNull : kelCopyRemember;
  /* `obj` is an article thread if its F is a bead. */
  if (isBead(dictOf(obj, atoms::F))) return kelCopyRemember;
  if (arrivingAnnots_.contains(obj) || isName(key, atoms::Parent) || isName(key, atoms::Popup))
    return kelCopyObject;
  return isAnnotation(obj) || isFormField(obj) ? kelCopyRemember : kelCopyObject;
}

void PDMergeCtx::PDMergeNoteCopied(KelObj original, KelObj made) {
  copies_.push_back({original, made});
  copyMap.emplace(KelObjIdentity(original), made);
}

void PDMergeCtx::PDMergeAddPendingRef(KelObj containerCopy, KelObj container, KelObj key, int32_t index) {
  const KelObj wanted = isArray(container) ? KelArrayGet(container, index) : KelDictGetKey(container, key);
  pendingRefs.push_back({wanted, containerCopy, key, index});
}

KelObj PDMergeCtx::copyAnew(KelObj obj) {
  static constexpr KelCopyOptions PDMergeCopyProcs = {
      [](void* self, KelObj child, KelObj container, KelObj key, int32_t, KelDoc, KelObj* replacement) {
        return static_cast<PDMergeCtx*>(self)->PDMergeCopyFilter(child, container, key, replacement);
      },
      [](void* self, KelObj original, KelObj made) {
        static_cast<PDMergeCtx*>(self)->PDMergeNoteCopied(original, made);
      },
      [](void* self, KelObj containerCopy, KelObj container, KelObj key, int32_t index) {
        static_cast<PDMergeCtx*>(self)->PDMergeAddPendingRef(containerCopy, container, key, index);
      }};
  const size_t before = copies_.size();
  /* On failure, forget the copies made here: they may be incomplete, and the merge may continue. */
  const auto forgetUnfinished = onFailure([&] {
    for (; copies_.size() > before; copies_.pop_back()) copyMap.erase(KelObjIdentity(copies_.back().source));
  });
  return KelObjCopyToDoc(obj, target->kel, &PDMergeCopyProcs, this);
}

KelObj PDMergeCtx::copy(KelObj obj) {
  if (KelObjIsDirectScalar(obj)) return obj;
  KelObj known = kelNullObj;
  if (isNull(obj)) return known;
  if (obj.indirect && PDMergeCopyFilter(obj, kelNullObj, kelNullObj, &known) != kelCopyObject) return known;
  return copyAnew(obj);
}

KelObj PDMergeCtx::copyShared(KelObj obj) {
  if (obj.indirect || !(isDict(obj) || isArray(obj))) return copy(obj);
  if (const auto known = copyMap.find(KelObjIdentity(obj)); known != copyMap.end()) return known->second;
  const KelObj made = isDict(obj) ? KelNewDict(target->kel, true, 0) : KelNewArray(target->kel, true, 0);
  for (const DictEntry& entry : dictEntries(obj)) KelDictPutKey(made, entry.key, copy(entry.value));
  for (KelObj element : elementsOf(obj)) append(made, copy(element));
  copyMap.emplace(KelObjIdentity(obj), made);
  return made;
}

void PDMergeCtx::copyEntry(KelObj from, KelObj to, BXAtom key) {
  if (KelDictKnown(from, key)) KelDictPut(to, key, copy(KelDictGet(from, key)));
}

KelObj PDMergeCtx::copyAnnot(KelObj annot) {
  arrivingAnnots_.first(annot);
  const KelObj made = copy(annot);
  if (!made.indirect) dropStructureKeysOf(made);
  return made;
}

KelObj PDMergeCtx::copyResourcesOf(KelObj page) {
  const KelObj own = KelDictGet(page, atoms::Resources);
  return isNull(own) ? copyShared(PDPageGetInheritedAttr(page, atoms::Resources)) : copy(own);
}

/* A damaged page tree can list one large page many times, and each time the page's direct objects are
 * copied again. Raises tooComplex when these add up to too much. */
void PDMergeCtx::countRepeatedPage(KelObj page) {
  constexpr size_t stringBytesPerItem = 16;
  walkTree(page, [&](KelObj item, Vector<KelObj>& nested) {
    if (item.indirect && !KelObjEqual(item, page)) return true;
    for (KelObj element : elementsOf(item)) nested.push_back(element);
    for (const DictEntry& entry : dictEntries(item)) nested.push_back(entry.value);
    repeatedPageItems_ += nested.size() + stringBytes(item).size() / stringBytesPerItem;
    return true;
  });
  require(repeatedPageItems_ <= limits::repeatedPageItems, err::tooComplex);
}

KelObj PDMergeCtx::copyPage(KelObj page) {
  require(nameOf(page, atoms::Type) == atoms::Page, err::noPage);
  if (!isNull(PDMergeLookupCopy(page))) countRepeatedPage(page);
  const KelObj annots = arrayOf(page, atoms::Annots);
  /* False if an earlier page has the same Annots array, which is then already copied. */
  const bool annotsAreNew = isNull(PDMergeLookupCopy(annots));
  if (annotsAreNew)
    for (KelObj annot : elementsOf(annots)) arrivingAnnots_.first(annot);
  /* A page is a direct object only in a damaged page tree. */
  const KelObj made = page.indirect ? copyAnew(page) : copyShared(page);
  require(isDict(made), err::pageCopyFailed);
  if (!page.indirect) dropStructureKeysOf(made);
  if (!KelDictKnown(page, atoms::Resources)) KelDictPut(made, atoms::Resources, copyResourcesOf(page));
  for (KelObj annot : elementsOf(annotsAreNew ? entryOf(made, atoms::Annots) : kelNullObj))
    if (!annot.indirect) dropStructureKeysOf(annot);
  return made;
}

KelObj PDMergeCtx::PDMergeLookupCopy(KelObj obj) const {
  if (!obj.indirect) return kelNullObj;
  const auto found = copyMap.find(KelObjIdentity(obj));
  return found == copyMap.end() ? kelNullObj : found->second;
}

void PDMergeCtx::redirect(KelObj obj, KelObj replacement) {
  if (obj.indirect) copyMap[KelObjIdentity(obj)] = replacement;
}

void PDMergeCtx::PDMergeResolvePageRefs() {
  for (const PendingRef& ref : std::exchange(pendingRefs, {})) {
    const KelObj made = PDMergeLookupCopy(ref.wanted);
    if (isNull(made)) continue;
    if (isArray(ref.container)) KelArrayPut(ref.container, ref.index, made);
    /* Keep an entry that is already set, such as the new Parent of a copied page. */
    else if (!KelDictKnownKey(ref.container, ref.key))
      KelDictPutKey(ref.container, ref.key, made);
  }
}

void PDMergeCtx::copyOptionalContent(bool appendAtEnd) {
  PDDocCopyOCFromDoc(target, source, PDMergeMapLookupProc, this, appendAtEnd);
}

void PDMergeCtx::dropStructureKeys() {
  for (const ObjectPair& pair : copies_) dropStructureKeysOf(pair.copy);
}

}  // namespace tovk
