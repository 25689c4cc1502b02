/* Merges the structure tree of inserted pages into the target document's. The structure elements are
 * copied first, and linked into the target's tree only after all copying has succeeded. */
#include "editing/merge/structure.h"

#include "document/structure/kids.h"
#include "document/structure/parent_tree.h"
#include "document/trees.h"
#include "document/until_change.h"
#include "editing/merge/structure_names.h"
#include "support/limits.h"
#include "tovk/pds/elements.h"
#include "tovk/pds/tree_root.h"

namespace tovk {
namespace {

/* Returns the entry, or the null object if it is missing. Raises badStructure if it has another type. */
KelObj typedEntry(KelObj dict, BXAtom key, KelType type) {
  const KelObj value = KelDictGet(dict, key);
  require(isNull(value) || KelObjGetType(value) == type, err::badStructure);
  return value;
}

/* Returns the dictionary's Pg, or else `inherited`, the Pg of its nearest ancestor that has one. */
KelObj pageOf(KelObj dict, KelObj inherited) {
  const KelObj own = typedEntry(dict, atoms::Pg, KelTypeDict);
  return isNull(own) ? inherited : own;
}

/* Stores a single item directly and several as an array. Stores nothing for an empty list. */
void putItems(KelObj dict, BXAtom key, const Vector<KelObj>& items) {
  if (items.size() == 1) return KelDictPut(dict, key, items[0]);
  if (items.empty()) return;
  const KelObj array = ensureArray(dict, key);
  for (KelObj item : items) append(array, item);
}

/* Where the kids in a K array are. */
struct KidPlaces {
  HashMap<uint64_t, int32_t> elements; /* by identity */
  Vector<int32_t> others;
};
/* For the elements of the source with a long K, by identity. A book can have all its paragraphs in one
 * element, and a client may copy its pages one by one. */
struct SourceKids {
  HashMap<uint64_t, KidPlaces> places;
};
constexpr size_t manyKids = 1000;

/* The ParentTree of the source, for the same reason. */
struct SourceOwners {
  bool areKnown = false;
  HashMap<int32_t, KelObj> byKey;
};

const HashMap<int32_t, KelObj>& ownersByKey(PDDoc source, KelObj root) {
  SourceOwners& owners = UntilChange<SourceOwners>::of(source);
  if (std::exchange(owners.areKnown, true)) return owners.byKey;
  const auto forget = onFailure([&] { owners = {}; });
  for (const DictEntry& entry : treeEntries(dictOf(root, atoms::ParentTree)))
    if (isInteger(entry.key)) owners.byKey.emplace(KelIntegerValue(entry.key), entry.value);
  return owners.byKey;
}

KidPlaces findKidPlaces(KelObj kids) {
  KidPlaces places;
  for (int32_t index = 0; index < lengthOf(kids); ++index) {
    const KelObj kid = KelArrayGet(kids, index);
    if (isNull(kid)) continue;
    const BXAtom type = isDict(kid) ? nameOf(kid, atoms::Type) : BXAtomNull;
    if (kid.indirect && isDict(kid) && (type == BXAtomNull || type == atoms::StructElem))
      places.elements.try_emplace(KelObjIdentity(kid), index);
    else
      places.others.push_back(index);
  }
  return places;
}

class StructureMerge {
 public:
  StructureMerge(PDMergeCtx& context, KelObj sourceRoot, KelObj targetRoot)
      : context_(context),
        doc_(context.target->kel),
        sourceRoot_(sourceRoot),
        targetRoot_(targetRoot),
        names_(context.target, sourceRoot, targetRoot) {}

  void PDStructMergeIntoExisting() {
    findOwners();
    for (KelObj copy : PDStructMergeCopyKids()) PDSTreeRootInsertKid(targetRoot_, copy, kPDSAfterLast);
    for (const OwnedObject& owned : owned_) PDStructMergePageParents(owned);
    for (KelObj element : withIds_) enterInIdTree(element);
    names_.PDStructMergeCopyRoleMap();
    names_.PDStructMergeCopyClassMap();
    for (const ObjectPair& bookmark : context_.bookmarkElements)
      KelDictPut(bookmark.copy, atoms::SE, copyOfElement(bookmark.source));
  }

 private:
  struct Element {
    KelObj source, copy;
    KelObj page; /* the source element's Pg, or that of its nearest ancestor */
  };
  /* A copied page, XObject or annotation, and what the source's ParentTree holds for it. */
  struct OwnedObject {
    KelObj copy;
    BXAtom key;
    KelObj owners;
  };

  /* Raises tooComplex beyond a work limit. Elements can share one long array or string, so the file size
   * does not bound the work. */
  void countWork(size_t items) {
    work_ += items;
    require(work_ <= limits::mergedStructure, err::tooComplex);
  }

  Vector<KelObj> countedItems(KelObj value) {
    countWork(static_cast<size_t>(lengthOf(value)));
    return itemsOf(value);
  }

  /* ---- Finding the elements that are needed ---- */

  /* Marks the elements that own content of the copied objects as needed. A key missing from the ParentTree
   * is common, and means untagged content. */
  void findOwners() {
    const HashMap<int32_t, KelObj>& parentTree = ownersByKey(context_.source, sourceRoot_);
    for (const ObjectPair& pair : context_.copies()) {
      for (BXAtom key : {atoms::StructParents, atoms::StructParent}) {
        const std::optional<int32_t> number = asInteger(entryOf(pair.source, key));
        const auto found = number ? parentTree.find(*number) : parentTree.end();
        if (found == parentTree.end()) continue;
        owned_.push_back({pair.copy, key, found->second});
        for (KelObj owner : countedItems(found->second)) PDStructMergeMarkNeeded(owner);
      }
    }
  }

  void PDStructMergeMarkNeeded(KelObj element) {
    for (; isDict(element) && neededElements.first(element); element = KelDictGet(element, atoms::P))
      needed_.push_back(KelObjIdentity(element));
  }

  /* Marks the elements without content among the kids, such as the blank cells of a table row, if all other
   * kids are needed. A blank kid must not name a page that is not copied. */
  void markBlankKids(const Vector<KelObj>& kids) {
    Vector<KelObj> blank;
    const auto visit = [&](const StructKid& kid, const KidPlace&) {
      const KelObj page = entryOf(kid.value, atoms::Pg);
      const bool isElsewhere = !isNull(page) && isNull(context_.PDMergeLookupCopy(page));
      if (kid.kind != KidKind::element || isElsewhere) return WalkStep::stop;
      blank.push_back(kid.value);
      return WalkStep::enter;
    };
    for (KelObj value : kids) {
      if (!isDict(value) || neededElements.contains(value)) continue;
      const StructKid kid = readKid(value, kelNullObj);
      if (kid.isLeaf()) continue;
      if (visit(kid, {}) == WalkStep::stop || !walkKids(value, kelNullObj, visit)) return;
    }
    for (KelObj element : blank) neededElements.first(element);
  }

  bool PDStructMergeIsKept(KelObj element) const {
    return context_.wholeDocument || neededElements.contains(element);
  }

  /* ---- Copying the elements ---- */

  /* Returns the copies of the root's kids. */
  Vector<KelObj> PDStructMergeCopyKids() {
    Vector<KelObj> topLevel;
    for (KelObj kid : itemsOf(KelDictGet(sourceRoot_, atoms::K))) {
      const KelObj copy = startElement(kid, kelNullObj, kelNullObj);
      if (!isNull(copy)) topLevel.push_back(copy);
    }
    while (!unfilled_.empty()) {
      const Element element = unfilled_.back();
      unfilled_.pop_back();
      PDStructMergeCopyElement(element);
    }
    for (KelObj copy : topLevel)
      if (!KelDictKnown(copy, atoms::Lang)) KelDictPut(copy, atoms::Lang, defaultLanguage());
    return topLevel;
  }

  /* Returns the language that the source's catalog gives to elements without Lang; the null object if the
   * target's catalog gives them the same. */
  KelObj defaultLanguage() {
    const KelObj language = entryOf(context_.source->catalog, atoms::Lang, KelTypeString);
    const String inTarget(stringBytes(entryOf(context_.target->catalog, atoms::Lang)));
    return stringBytes(language) == inTarget ? kelNullObj : context_.copy(language);
  }

  KelObj copyOfElement(KelObj element) const {
    if (!isDict(element)) return kelNullObj;
    const auto found = elementMap.find(KelObjIdentity(element));
    return found == elementMap.end() ? kelNullObj : found->second;
  }

  /* Returns an empty copy, queued to be filled later; the null object for an element that is not needed or
   * was already copied. */
  KelObj startElement(KelObj element, KelObj parentCopy, KelObj page) {
    require(isDict(element), err::badStructure);
    if (!PDStructMergeIsKept(element) || !isNull(copyOfElement(element))) return kelNullObj;
    const KelObj copy = KelNewDict(doc_, true, 0);
    putName(copy, atoms::Type, atoms::StructElem);
    KelDictPut(copy, atoms::P, parentCopy);
    elementMap.emplace(KelObjIdentity(element), copy);
    unfilled_.push_back({element, copy, pageOf(element, page)});
    return copy;
  }

  void PDStructMergeCopyElement(const Element& element) {
    copyAttributesAndClasses(element);
    const BXAtom type = nameOf(element.source, atoms::S);
    if (type != BXAtomNull) putName(element.copy, atoms::S, names_.role(type));
    for (BXAtom key : {atoms::T, atoms::Alt, atoms::ActualText})
      KelDictPut(element.copy, key, context_.copy(typedEntry(element.source, key, KelTypeString)));
    for (BXAtom key : {atoms::Lang, atoms::E})
      KelDictPut(element.copy, key, context_.copy(entryOf(element.source, key, KelTypeString)));
    copyId(element);
    KelDictPut(element.copy, atoms::Pg, context_.PDMergeLookupCopy(KelDictGet(element.source, atoms::Pg)));
    const Vector<KelObj> candidates = candidatesIn(element.source);
    if (!context_.wholeDocument) markBlankKids(candidates);
    Vector<KelObj> kids;
    for (KelObj kid : candidates) {
      const KelObj copy = PDStructMergeCopyKid(kid, element);
      if (!isNull(copy)) kids.push_back(copy);
    }
    putItems(element.copy, atoms::K, kids);
  }

  /* Returns the kids of an element. Where few elements are needed of a long K, leaves out most others. */
  Vector<KelObj> candidatesIn(KelObj element) {
    const KelObj kids = KelDictGet(element, atoms::K);
    const size_t count = static_cast<size_t>(lengthOf(kids));
    if (context_.wholeDocument || !isArray(kids) || count < std::max(manyKids, needed_.size()))
      return countedItems(kids);
    auto& known = UntilChange<SourceKids>::of(context_.source).places;
    const uint64_t key = KelObjIdentity(kids.indirect ? kids : element);
    auto found = known.find(key);
    if (found == known.end()) {
      countWork(count);
      found = known.emplace(key, findKidPlaces(kids)).first;
    }
    const KidPlaces& places = found->second;
    countWork(places.others.size() + needed_.size());
    Vector<int32_t> indexes = places.others;
    for (const uint64_t needed : needed_)
      if (const auto place = places.elements.find(needed); place != places.elements.end())
        indexes.push_back(place->second);
    std::ranges::sort(indexes);
    Vector<KelObj> candidates;
    for (const int32_t index : indexes) candidates.push_back(KelArrayGet(kids, index));
    return candidates;
  }

  /* Returns the attribute objects or class names under `key` whose revision number equals the element's R.
   * In an array, each item may be followed by its revision number. */
  Vector<KelObj> PDStructMergeEachRevision(KelObj element, BXAtom key) {
    const KelObj value = KelDictGet(element, key);
    const Vector<KelObj> items = countedItems(value);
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

  void copyAttributesAndClasses(const Element& element) {
    Vector<KelObj> attributes;
    for (KelObj item : PDStructMergeEachRevision(element.source, atoms::A))
      attributes.push_back(names_.PDStructMergeCopyAttrObj(item));
    putItems(element.copy, atoms::A, attributes);
    Vector<KelObj> classes;
    for (KelObj item : PDStructMergeEachRevision(element.source, atoms::C)) {
      require(isName(item), err::badStructure);
      classes.push_back(KelNewName(doc_, false, names_.className(KelNameValue(item))));
    }
    putItems(element.copy, atoms::C, classes);
  }

  void copyId(const Element& element) {
    constexpr size_t bytesPerItem = 16;
    const KelObj id = typedEntry(element.source, atoms::ID, KelTypeString);
    if (isNull(id)) return;
    const String bytes(stringBytes(id));
    countWork(bytes.size() / bytesPerItem);
    putString(element.copy, atoms::ID, names_.PDStructMergeNewId(bytes));
    withIds_.push_back(element.copy);
  }

  /* Returns the null object for a kid that is not copied. */
  KelObj PDStructMergeCopyKid(KelObj kid, const Element& parent) {
    if (isInteger(kid)) {
      const bool inserted = context_.wholeDocument || !isNull(context_.PDMergeLookupCopy(parent.page));
      return inserted ? KelNewInteger(doc_, false, KelIntegerValue(kid)) : kelNullObj;
    }
    require(isDict(kid), err::badStructure);
    const BXAtom type = nameOf(kid, atoms::Type);
    if (type == atoms::MCR) return PDStructMergeCopyMCR(kid, pageOf(kid, parent.page));
    if (type == atoms::OBJR) return PDStructMergeCopyOBJR(kid, pageOf(kid, parent.page));
    require(type == BXAtomNull || type == atoms::StructElem, err::badStructure);
    return startElement(kid, parent.copy, parent.page);
  }

  KelObj newReference(BXAtom type, KelObj page) {
    const KelObj reference = KelNewDict(doc_, false, 0);
    putName(reference, atoms::Type, type);
    KelDictPut(reference, atoms::Pg, context_.PDMergeLookupCopy(page));
    return reference;
  }

  /* Returns the null object unless the page and Stm were copied: without its Stm the reference would point
   * into the page's own content. */
  KelObj PDStructMergeCopyMCR(KelObj reference, KelObj page) {
    if (isNull(context_.PDMergeLookupCopy(page))) return kelNullObj;
    const KelObj stream = typedEntry(reference, atoms::Stm, KelTypeStream);
    const KelObj streamCopy = context_.PDMergeLookupCopy(stream);
    const std::optional<int32_t> mcid = asInteger(KelDictGet(reference, atoms::MCID));
    require(mcid.has_value(), err::badStructure);
    if (!isNull(stream) && isNull(streamCopy)) return kelNullObj;
    const KelObj copy = newReference(atoms::MCR, page);
    KelDictPut(copy, atoms::Stm, streamCopy);
    KelDictPut(copy, atoms::StmOwn, context_.PDMergeLookupCopy(KelDictGet(reference, atoms::StmOwn)));
    putInteger(copy, atoms::MCID, *mcid);
    return copy;
  }

  /* Returns the null object unless Obj was copied. An XObject also needs `page` to be copied, since it may
   * have come with a different page. */
  KelObj PDStructMergeCopyOBJR(KelObj reference, KelObj page) {
    const KelObj object = context_.PDMergeLookupCopy(KelDictGet(reference, atoms::Obj));
    if (!isDictOrStream(object) || (isStream(object) && isNull(context_.PDMergeLookupCopy(page))))
      return kelNullObj;
    const KelObj copy = newReference(atoms::OBJR, page);
    KelDictPut(copy, atoms::Obj, object);
    return copy;
  }

  /* ---- Linking the copies into the target ---- */

  /* Enters the owners of a copied page, XObject or annotation in the target's ParentTree, under a new key. */
  void PDStructMergePageParents(const OwnedObject& owned) {
    const KelObj value = isArray(owned.owners) ? KelNewArray(doc_, true, 0) : copyOfElement(owned.owners);
    for (KelObj owner : elementsOf(owned.owners)) append(value, copyOfElement(owner));
    if (!isNull(value)) putInteger(owned.copy, owned.key, PDSParentTreeAdd(owned.copy, value));
  }

  void enterInIdTree(KelObj element) {
    if (isNull(dictOf(targetRoot_, atoms::IDTree)))
      KelDictPut(targetRoot_, atoms::IDTree, PDNameTreeNew(context_.target));
    PDNameTreePut(KelDictGet(targetRoot_, atoms::IDTree), storable(KelDictGet(element, atoms::ID)), element);
  }

  PDMergeCtx& context_;
  KelDoc doc_;
  KelObj sourceRoot_, targetRoot_;
  StructureNames names_;
  Visited neededElements;
  Vector<uint64_t> needed_;             /* their identities */
  HashMap<uint64_t, KelObj> elementMap; /* the copies, keyed by the identity of the source element */
  Vector<Element> unfilled_;
  Vector<OwnedObject> owned_;
  Vector<KelObj> withIds_;
  uint64_t work_ = 0;
};

/* Gives the target a structure tree and merges into it. On failure the target is left without a tree. */
void PDStructMergeIntoNew(PDMergeCtx& context, KelObj sourceRoot) {
  KelObj targetRoot = kelNullObj;
  PDDocCreateStructTreeRoot(context.target, &targetRoot);
  const auto undo = onFailure([&] { KelDictRemove(context.target->catalog, atoms::StructTreeRoot); });
  StructureMerge(context, sourceRoot, targetRoot).PDStructMergeIntoExisting();
}

}  // namespace

void PDStructMergeTrees(PDMergeCtx& context) {
  const KelObj sourceRoot = dictOf(context.source->catalog, atoms::StructTreeRoot);
  if (isNull(sourceRoot)) return;
  const KelObj targetRoot = PDSKelDocGetStructTreeRoot(context.target->kel);
  if (isNull(targetRoot)) return PDStructMergeIntoNew(context, sourceRoot);
  StructureMerge(context, sourceRoot, targetRoot).PDStructMergeIntoExisting();
}

}  // namespace tovk
