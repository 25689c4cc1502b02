/*
 * Copies an annotation by making an empty dictionary for it, and one for its pop-up, and then
 * filling these entry by entry. CopyToFDF and CopyToDoc share this work in CopyAnnot; for indirect
 * values and objects nested in them, decide says whether to copy, replace or drop. The map copies_
 * outlives a call, so a later annotation finds the shared objects that an earlier one brought
 * over, while lastMade_ and roots_ describe the current annotation alone. The names must be chosen
 * before the first copy, because a reply stores the name that its parent's copy will have.
 */
#include "interactive/fdf/annot_copier.h"

#include <algorithm>

#include "document/document.h"
#include "document/metadata/xmp_values.h"
#include "document/text_strings.h"
#include "interactive/actions/action.h"
#include "interactive/annotations/annotation.h"
#include "interactive/object_lists.h"
#include "interactive/replies/page_info.h"
#include "interactive/rich_text/rich_text.h"
#include "objects/dictionary.h"
#include "objects/names.h"
#include "support/cabinets/cabinet.h"

namespace tovk {
namespace {

/* Entries that refer back into the source: to its pages, its structure tree or its other annotations. */
constexpr BXAtom sourceKeys[] = {atoms::P, atoms::Page, atoms::Parent, atoms::IRT, atoms::StructParent};

bool isAnnotation(KelObj obj) {
  return isDict(obj) && KelDictKnown(obj, atoms::Rect) && KelDictKnown(obj, atoms::Subtype);
}

/* Gives an annotation with only RC a Contents entry, for viewers that cannot show rich text. */
void deriveContents(PDAnnot annot) {
  if (!KelDictKnown(annot, atoms::RC) || KelDictKnown(annot, atoms::Contents)) return;
  unlessDamaged([&] {
    const CabHolder runs(PDAnnotGetRichContents(annot));
    if (!runs) return;
    const TextHolder plain(PDRichTextToPlainText(runs.get()));
    KelDictPut(annot, atoms::Contents, stringFromText(KelObjGetDoc(annot), plain.get()));
  });
}

String nameOfLayer(KelObj layer) {
  return BXTextToUnicodeString(TextHolder(textFromString(KelDictGet(layer, atoms::Name))).get());
}

// Changes only a first element that is an integer in range. In a document of 5 pages, 4 becomes
// the last page, and 5 or -1 stays a number.
void resolvePageIndex(KelObj dest, PDDoc doc) {
  const auto index = lengthOf(dest) > 0 ? asInteger(KelArrayGet(dest, 0)) : std::nullopt;
  if (index && *index >= 0 && *index < PDDocGetNumPages(doc))
    KelArrayPut(dest, 0, PDDocGetPageObjByNum(doc, *index));
}

}  // namespace

// An empty result means that the annotation has no NM and none was chosen for it.
String CPDAnnotCopier::nameOfCopy(PDAnnot annot) const {
  const auto chosen = chosenNames_.find(KelObjIdentity(annot));
  return chosen == chosenNames_.end() ? String(PDAnnotGetNMString(annot)) : chosen->second;
}

void CPDAnnotCopier::chooseNames(std::span<const PDAnnot> annots) {
  Set<String> used;
  for (PDAnnot annot : annots) {
    if (!isDict(annot) || PDAnnotIsPopupWithParent(annot)) continue;
    const String name(PDAnnotGetNMString(annot));
    // The first holder of a name keeps it and later ones get a new name. The annotations of an FDF
    // document come in one list for all pages, where equal names may belong to different pages, so
    // they are not compared.
    if (source_ && !name.empty() && !used.insert(name).second)
      chosenNames_[KelObjIdentity(annot)] = newAnnotName();
    // Asking nameOfCopy, not NM, keeps the name that an earlier reply to the same parent already
    // caused to be chosen.
    const PDAnnot parent = dictOf(annot, atoms::IRT);
    if (!isNull(parent) && nameOfCopy(parent).empty()) chosenNames_[KelObjIdentity(parent)] = newAnnotName();
  }
}

bool CPDAnnotCopier::leadsToOtherPages(KelObj obj) const {
  if (isPageOrCatalog(obj)) return true;
  // A page or page tree root may lack its Type. It is then recognised by its place in the source's
  // page tree, which an FDF document does not have.
  if (!source_ || !isDict(obj) || nameOf(obj, atoms::Type) != BXAtomNull) return false;
  return KelObjEqual(obj, source_->pagesRoot) ||
         (KelDictKnown(obj, atoms::Parent) && PDPageNumFromKelObj(obj) >= 0);
}

KelObj CPDAnnotCopier::layerOfSameName(KelObj layer) {
  // The map is built when the first layer is met and then serves all later copies.
  if (!layers_) {
    layers_.emplace();
    const KelObj properties = entryOf(KelDocGetRoot(destination_), atoms::OCProperties);
    for (KelObj known : elementsOf(entryOf(properties, atoms::OCGs))) {
      if (!isDict(known)) continue;
      const auto [entry, isFirst] = layers_->emplace(nameOfLayer(known), known);
      // A name that occurs twice maps to null and stays null for further layers of that name. The
      // caller then copies the source's layer, as it does for an unknown name.
      if (!isFirst) entry->second = kelNullObj;
    }
  }
  const auto found = layers_->find(nameOfLayer(layer));
  return found == layers_->end() ? kelNullObj : found->second;
}

KelCopyAnswer CPDAnnotCopier::decide(KelObj obj, KelObj container, int32_t index, KelObj* replacement) {
  // The roots come first because they are annotations themselves, and the test for annotations
  // below would turn a reference to them into null.
  for (const Made& root : roots_) {
    *replacement = root.copy;
    if (KelObjEqual(obj, root.source)) return kelCopyReplace;
  }
  if (const auto known = copies_.find(KelObjIdentity(obj)); known != copies_.end()) {
    *replacement = known->second;
    return kelCopyReplace;
  }
  if (isAnnotation(obj)) return kelCopyNull;
  if (isDict(obj) && nameOf(obj, atoms::Type) == atoms::OCG) {
    *replacement = layerOfSameName(obj);
    return isNull(*replacement) ? kelCopyObject : kelCopyReplace;
  }
  if (!leadsToOtherPages(obj)) return kelCopyObject;

  // Only the first element of an array whose second element is a name counts as a destination's
  // page: [page /Fit] for the third page becomes [2 /Fit]. A page found anywhere else becomes
  // null.
  const bool inDestination = index == 0 && lengthOf(container) > 1 && isName(KelArrayGet(container, 1));
  const int32_t page = source_ && inDestination ? PDPageNumFromKelObj(obj) : -1;
  *replacement = KelNewInteger(nullptr, false, page);
  return page < 0 ? kelCopyNull : kelCopyReplace;
}

KelObj CPDAnnotCopier::copyValue(KelObj value, KelObj container) {
  static constexpr KelCopyOptions options = {
      .decide = [](void* self, KelObj obj, KelObj parent, KelObj, int32_t index, KelDoc, KelObj* replacement)
          -> int32_t { return static_cast<CPDAnnotCopier*>(self)->decide(obj, parent, index, replacement); },
      .copied =
          [](void* self, KelObj source, KelObj copy) {
            auto& copier = *static_cast<CPDAnnotCopier*>(self);
            copier.lastMade_.push_back({source, copy});
            copier.copies_.emplace(KelObjIdentity(source), copy);
          },
  };
  KelObj replacement = kelNullObj;
  // An indirect value is judged here before its copying starts. The index -1 says that it is no
  // array element, so a page stored directly under a key becomes null.
  switch (value.indirect ? decide(value, container, -1, &replacement) : kelCopyObject) {
    case kelCopyObject: return KelObjCopyToDoc(value, destination_, &options, this);
    case kelCopyReplace: return replacement;
    default: return kelNullObj;
  }
}

/* Makes the empty dictionary that becomes the copy of `source`. It is indirect even when `source` is not,
 * so that pop-ups and replies can refer to it. */
KelObj CPDAnnotCopier::newCopyOf(KelObj source) {
  // The pair goes into roots_ but not into copies_, so annotations copied later get null, not this
  // copy, when they refer to `source`.
  const Made made = {source, KelNewDict(destination_, true, 0)};
  lastMade_.push_back(made);
  roots_.push_back(made);
  return made.copy;
}

void CPDAnnotCopier::copyEntries(PDAnnot from, PDAnnot to, bool withAppearance) {
  for (const KelDictItem& item : KelDictItems(from)) {
    const bool leadsBack =
        std::find(std::begin(sourceKeys), std::end(sourceKeys), item.key) != std::end(sourceKeys);
    // CopyAnnot sets Popup, and IRT where there is a parent name, once the entries are copied.
    if (leadsBack || item.key == atoms::Popup || (item.key == atoms::AP && !withAppearance)) continue;
    KelDictPutKey(to, KelNameFromKey(KelObjGetDoc(from), item.key), copyValue(item.value, from));
  }
}

AnnotCopy CPDAnnotCopier::CopyAnnot(PDAnnot annot, int32_t page) {
  lastMade_.clear();
  roots_.clear();
  // An error halfway destroys what was made so far, including the dictionaries of the annotation
  // and its pop-up.
  auto undo = onFailure([&] { discardLastCopy(); });
  const PDAnnot popup = KelDictGet(annot, atoms::Popup);
  // Both dictionaries must exist before any entry is copied, so that references between the
  // annotation and its pop-up lead to the copies.
  AnnotCopy copy = {newCopyOf(annot), kelNullObj, page};
  if (isDict(popup) && nameOf(popup, atoms::Subtype) == atoms::Popup) copy.popup = newCopyOf(popup);

  /* An appearance is copied only from an FDF document (no source_) or for a stamp; viewers can regenerate
   * the others. */
  copyEntries(annot, copy.annot, !source_ || nameOf(annot, atoms::Subtype) == atoms::Stamp);
  // This overwrites the NM that copyEntries took from the source.
  if (chosenNames_.contains(KelObjIdentity(annot))) putString(copy.annot, atoms::NM, nameOfCopy(annot));
  const KelObj parent = PDAnnotGetIRT(annot);
  // A parent given as a string is accepted only from an FDF document; in a page's annotation it is
  // ignored.
  const String parentName =
      isDict(parent) ? nameOfCopy(parent) : String(stringBytes(source_ ? kelNullObj : parent));
  if (!parentName.empty()) putString(copy.annot, atoms::IRT, parentName);
  deriveContents(copy.annot);

  if (!isNull(copy.popup)) {
    copyEntries(popup, copy.popup, false);
    KelDictPut(copy.popup, atoms::Parent, copy.annot);
    KelDictPut(copy.annot, atoms::Popup, copy.popup);
  }
  return copy;
}

AnnotCopy CPDAnnotCopier::CopyToFDF(PDAnnot annot, int32_t page) {
  const AnnotCopy copy = CopyAnnot(annot, page);
  for (PDAnnot made : {copy.annot, copy.popup})
    if (!isNull(made)) putInteger(made, atoms::Page, page);
  return copy;
}

AnnotCopy CPDAnnotCopier::CopyToDoc(PDDoc doc, PDAnnot annot, int32_t page) {
  const AnnotCopy copy = CopyAnnot(annot, page);
  resolvePageIndex(KelDictGet(copy.annot, atoms::Dest), doc);
  for (KelObj first : actionsOfAnnot(copy.annot)) {
    // The visited set is kept between calls because several annotations may share one copied
    // action.
    walkActionObjects(first, resolvedActions_, [&](PDAction action) {
      if (PDActionGetSubtype(action) == atoms::GoTo) resolvePageIndex(PDActionGetDest(action), doc);
      return true;
    });
  }
  return copy;
}

void CPDAnnotCopier::discardLastCopy() {
  // The list is emptied first, so a second call does nothing. Objects that an earlier annotation
  // brought over are not in it and survive.
  for (const Made& made : std::exchange(lastMade_, {})) {
    // The copy must be forgotten before it is destroyed, or a later annotation with the same
    // source object would be given a dead one.
    copies_.erase(KelObjIdentity(made.source));
    resolvedActions_.forget(made.copy);
    KelObjDestroy(made.copy);
  }
}

}  // namespace tovk
