#include "editing/merge/structure.h"

#include "document/structure/parent_tree.h"
#include "editing/merge/structure_names.h"
#include "tovk/pds/elements.h"
#include "tovk/pds/tree_root.h"

namespace tovk {
namespace {

/* An entry that holds one item or an array of them. */
Vector<KelObj> itemsOf(KelObj value) {
  Vector<KelObj> items;
  if (!isArray(value) && !isNull(value)) items.push_back(value);
  for (KelObj item : elementsOf(value))
    if (!isNull(item)) items.push_back(item);
  return items;
}

/* The attribute objects or classes that belong to the element's revision. */
Vector<KelObj> currentItems(KelObj element, BXAtom key) {
  const KelObj value = KelDictGet(element, key);
  const Vector<KelObj> items = itemsOf(value);
  if (!isArray(value)) return items;
  const int32_t revision = asInteger(KelDictGet(element, atoms::R)).value_or(0);
  Vector<KelObj> current;
  for (size_t i = 0; i < items.size(); ++i) {
    const KelObj item = items[i];
    const bool hasRevision = i + 1 < items.size() && isInteger(items[i + 1]);
    if ((hasRevision ? KelIntegerValue(items[++i]) : 0) == revision) current.push_back(item);
  }
  return current;
}

class StructureMerge {
 public:
  StructureMerge(PDMergeCtx& context, KelObj sourceRoot, KelObj targetRoot)
      : context_(context),
        doc_(context.target->kel),
        sourceRoot_(sourceRoot),
        targetRoot_(targetRoot),
        names_(sourceRoot, targetRoot) {}

  void run() {
    findOwners();
    Vector<KelObj> topLevel;
    for (KelObj kid : itemsOf(KelDictGet(sourceRoot_, atoms::K))) {
      const KelObj copy = startElement(kid, kelNullObj, kelNullObj);
      if (!isNull(copy)) topLevel.push_back(copy);
    }
    for (size_t i = 0; i < elements_.size(); ++i) fillElement(elements_[i]);
    for (KelObj copy : topLevel) PDSTreeRootInsertKid(targetRoot_, copy, kPDSAfterLast);
    for (const OwnedObject& owned : owned_) enterInParentTree(owned);
    names_.copyMaps();
    for (const ObjectPair& bookmark : context_.bookmarkElements)
      KelDictPut(bookmark.copy, atoms::SE, copyOfElement(bookmark.source));
  }

 private:
  struct Element {
    KelObj source, copy;
    KelObj page; /* of the source: its own Pg, or that of the nearest ancestor */
  };
  /* A copied page, XObject or annotation, and what the source's ParentTree holds for it. */
  struct OwnedObject {
    KelObj copy;
    BXAtom key;
    KelObj owners;
  };

  void findOwners() {
    HashMap<int32_t, KelObj> parentTree;
    for (const DictEntry& entry : treeEntries(dictOf(sourceRoot_, atoms::ParentTree)))
      if (isInteger(entry.key)) parentTree.emplace(KelIntegerValue(entry.key), entry.value);
    for (const ObjectPair& pair : context_.copies()) {
      for (BXAtom key : {atoms::StructParents, atoms::StructParent}) {
        const auto found = parentTree.find(asInteger(entryOf(pair.source, key)).value_or(-1));
        if (found == parentTree.end()) continue;
        owned_.push_back({pair.copy, key, found->second});
        for (KelObj owner : itemsOf(found->second)) markNeeded(owner);
      }
    }
  }

  void markNeeded(KelObj element) {
    while (isDict(element) && needed_.first(element)) element = KelDictGet(element, atoms::P);
  }

  KelObj copyOfElement(KelObj element) const {
    if (!isDict(element)) return kelNullObj;
    const auto found = context_.elementMap.find(KelObjIdentity(element));
    return found == context_.elementMap.end() ? kelNullObj : found->second;
  }

  /* An empty copy that is filled later; null for an element that is not needed or was met before. */
  KelObj startElement(KelObj element, KelObj parentCopy, KelObj page) {
    require(isDict(element), err::badStructure);
    if (!(context_.wholeDocument || needed_.contains(element)) || !isNull(copyOfElement(element)))
      return kelNullObj;
    const KelObj copy = KelNewDict(doc_, true, 0);
    putName(copy, atoms::Type, atoms::StructElem);
    KelDictPut(copy, atoms::P, parentCopy);
    context_.elementMap.emplace(KelObjIdentity(element), copy);
    elements_.push_back({element, copy, pageOf(element, page)});
    return copy;
  }

  static KelObj pageOf(KelObj dict, KelObj inherited) {
    const KelObj own = dictOf(dict, atoms::Pg);
    return isNull(own) ? inherited : own;
  }

  /* One item stands alone, several in an array. */
  void putItems(KelObj dict, BXAtom key, const Vector<KelObj>& items) {
    if (items.size() == 1) return KelDictPut(dict, key, items[0]);
    for (KelObj item : items) append(ensureArray(dict, key, false), item);
  }

  void copyAttributes(const Element& element) {
    Vector<KelObj> attributes;
    for (KelObj item : currentItems(element.source, atoms::A)) {
      require(isDictOrStream(item), err::badStructure);
      attributes.push_back(PDStructMergeCopyAttrObj(item, doc_));
    }
    putItems(element.copy, atoms::A, attributes);
    Vector<KelObj> classes;
    for (KelObj item : currentItems(element.source, atoms::C)) {
      require(isName(item), err::badStructure);
      classes.push_back(KelNewName(doc_, false, names_.className(KelNameValue(item))));
    }
    putItems(element.copy, atoms::C, classes);
  }

  /* By value: it adds to the list of elements. */
  void fillElement(const Element element) {
    copyAttributes(element);
    const BXAtom type = nameOf(element.source, atoms::S);
    if (type != BXAtomNull) putName(element.copy, atoms::S, names_.role(type));
    for (BXAtom key : {atoms::T, atoms::Alt, atoms::ActualText, atoms::Lang, atoms::E})
      if (isString(KelDictGet(element.source, key))) context_.copyEntry(element.source, element.copy, key);
    const KelObj id = KelDictGet(element.source, atoms::ID);
    if (isString(id)) names_.assignId(element.copy, String(stringBytes(id)));
    KelDictPut(element.copy, atoms::Pg, context_.copyOf(KelDictGet(element.source, atoms::Pg)));
    Vector<KelObj> kids;
    for (KelObj kid : itemsOf(KelDictGet(element.source, atoms::K))) {
      const KelObj copy = copyKid(kid, element);
      if (!isNull(copy)) kids.push_back(copy);
    }
    putItems(element.copy, atoms::K, kids);
  }

  KelObj copyKid(KelObj kid, const Element& parent) {
    if (isInteger(kid)) {
      const bool inserted = context_.wholeDocument || !isNull(context_.copyOf(parent.page));
      return inserted ? KelNewInteger(doc_, false, KelIntegerValue(kid)) : kelNullObj;
    }
    const BXAtom type = nameOf(kid, atoms::Type);
    if (type == atoms::MCR || type == atoms::OBJR) return copyReference(kid, type, pageOf(kid, parent.page));
    require(type == BXAtomNull || type == atoms::StructElem, err::badStructure);
    return startElement(kid, parent.copy, parent.page);
  }

  /* A marked-content or object reference; null when what it refers to was not copied. */
  KelObj copyReference(KelObj reference, BXAtom type, KelObj page) {
    const KelObj pageCopy = context_.copyOf(page);
    if (isNull(type == atoms::OBJR ? context_.copyOf(KelDictGet(reference, atoms::Obj)) : pageCopy))
      return kelNullObj;
    const KelObj copy = KelNewDict(doc_, false, 0);
    putName(copy, atoms::Type, type);
    KelDictPut(copy, atoms::Pg, pageCopy);
    for (BXAtom key : {atoms::Obj, atoms::Stm, atoms::StmOwn})
      KelDictPut(copy, key, context_.copyOf(KelDictGet(reference, key)));
    context_.copyEntry(reference, copy, atoms::MCID);
    return copy;
  }

  void enterInParentTree(const OwnedObject& owned) {
    const KelObj value = isArray(owned.owners) ? KelNewArray(doc_, true, 0) : copyOfElement(owned.owners);
    for (KelObj owner : elementsOf(owned.owners)) append(value, copyOfElement(owner));
    if (!isNull(value)) putInteger(owned.copy, owned.key, PDSParentTreeAdd(owned.copy, value));
  }

  PDMergeCtx& context_;
  KelDoc doc_;
  KelObj sourceRoot_, targetRoot_;
  StructureNames names_;
  Visited needed_;
  Vector<Element> elements_;
  Vector<OwnedObject> owned_;
};

}  // namespace

void PDStructMergeTrees(PDMergeCtx& context) {
  const KelObj sourceRoot = dictOf(context.source->catalog, atoms::StructTreeRoot);
  if (isNull(sourceRoot)) return;
  KelObj targetRoot = PDSKelDocGetStructTreeRoot(context.target->kel);
  if (isNull(targetRoot)) PDDocCreateStructTreeRoot(context.target, &targetRoot);
  StructureMerge(context, sourceRoot, targetRoot).run();
}

}  // namespace tovk
