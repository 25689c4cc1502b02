/*
 * Follows references through the document and gives each indirect object it meets a record and a
 * place in a collection. LinClassify makes the decision, from category_, page_ and the pass flags
 * as they stand at that moment, so these must be set before a walk starts. LinWalk mostly stops at
 * objects that already have a record, while LinWalkResources goes through them again, so that what
 * lies below them can become shared as well. classifyRest finally walks from records that are not
 * yet marked as followed. On the way, noteRead lists the entries that were loaded, and forgetRead
 * unloads them.
 */
#include "save/linearized/classifier.h"

#include <initializer_list>

#include "objects/array.h"
#include "objects/dictionary.h"
#include "objects/lifetime.h"
#include "objects/streams/stream.h"
#include "objects/type_tests.h"
#include "objects/weak_references.h"
#include "support/atoms.h"
#include "support/limits.h"

namespace tovk {
namespace {

// A Type that is not a name matches nothing; the check must come before KelNameValue.
bool hasType(KelObj dict, std::initializer_list<BXAtom> types) {
  KelObj type = KelDictGet(dict, atoms::Type);
  return isName(type) && std::find(types.begin(), types.end(), KelNameValue(type)) != types.end();
}

// Objects recorded under one of these categories can become shared objects when something else
// uses them. Thumbnails are not included, as LinClassify has a separate collection for shared
// ones.
bool isUsedByPages(LinCategory category) {
  return category == LinCategory::page || category == LinCategory::appearance ||
         category == LinCategory::firstPageContent;
}

}  // namespace

// The document-wide test comes first, so a document without weak references is spared the name and
// key lookups.
KelObj KelLinDictGetStrong(KelObj dict, BXAtom key) {
  KelDoc doc = KelObjGetDoc(dict);
  const bool isWeak =
      KelDocHasWeakReferences(doc) && KelDictIsWeakReferenceKey(dict, KelNewName(doc, false, key));
  return isWeak ? kelNullObj : KelDictGet(dict, key);
}

KelObj KelLinArrayGetStrong(KelObj array, int32_t index) {
  return KelArrayIsWeakReference(array, index) ? kelNullObj : KelArrayGet(array, index);
}

void KelLinEnumStrong(KelObj obj, const std::function<void(KelKey key, KelObj value)>& take) {
  KelObjView view = KelObjResolve(obj, kelAny);
  // Returns the marks by value. An object that has no marks gets an empty set, so nothing is
  // skipped for it.
  auto marksOf = [&](auto& marks) {
    auto found = marks.find(view.entry->id);
    return found == marks.end() ? typename std::remove_reference_t<decltype(marks)>::mapped_type()
                                : found->second;
  };
  if (view.type == kelDict) {
    auto weak = marksOf(view.doc->weakKeys);
    for (const KelDictItem& item : KelDictItems(obj))
      if (!weak.count(item.key)) take(item.key, item.value);
  } else if (view.type == kelArray) {
    auto weak = marksOf(view.doc->weakIndices);
    // The elements are copied, so the loop stays valid even if `take` changes the array.
    Vector<KelObj> elements = static_cast<KelArrayValue*>(view.entry->record)->elements;
    for (uint32_t index = 0; index < elements.size(); ++index)
      if (!weak.count(index)) take(kelNoKey, elements[index]);
  } else if (view.type == kelStream) {
    // A stream is enumerated through its dictionary by a second call of this function, so weak
    // keys are left out there by the same test.
    KelKey length = view.doc->names.find(atoms::Length);
    KelLinEnumStrong(KelStreamDict(obj), [&](KelKey key, KelObj value) {
      if (key != length) take(key, value);
    });
  }
}

/* ---- Records ---- */

LinCollection& PDLinStateRec::collectionFor(const ObjInfoRec& record) {
  // The document pass takes precedence over the page. Otherwise an object met for page_ 2 in the
  // page pass goes to pages[2], but one met there within an image's Alternates is not eligible and
  // goes to `elsewhere`.
  auto onPage = [&](LinOrdering::Index elsewhere) -> LinCollection& {
    if (inDocumentPass_) return ordering_.document;
    return record.firstPageEligible ? *ordering_.pages[record.page] : ordering_.at(elsewhere);
  };
  switch (record.category) {
    case LinCategory::page:
    case LinCategory::appearance: return onPage(LinOrdering::other);
    case LinCategory::firstPageContent: return ordering_.firstPage();
    case LinCategory::pageTree: return ordering_.at(LinOrdering::other);
    case LinCategory::thumbnail: return ordering_.at(LinOrdering::thumbnails);
    case LinCategory::threadInfo: return ordering_.at(LinOrdering::threads);
    case LinCategory::thread: return onPage(LinOrdering::threads);
    case LinCategory::outline: return ordering_.at(LinOrdering::outlines);
    case LinCategory::form: return ordering_.at(LinOrdering::forms);
    case LinCategory::structure: return ordering_.at(LinOrdering::structure);
    case LinCategory::dest: return ordering_.at(LinOrdering::dests);
    case LinCategory::pageLabel: return ordering_.at(LinOrdering::pageLabels);
    case LinCategory::rendition: return ordering_.at(LinOrdering::renditions);
    case LinCategory::mediaClip: return ordering_.at(LinOrdering::mediaClips);
    // This is the newest collection, so LinWalkEmbeddedFiles has to add one before it makes the
    // record of the file.
    case LinCategory::embeddedFile: return *ordering_.embeddedFiles.back();
    case LinCategory::document: return ordering_.document;
    case LinCategory::info: return ordering_.at(LinOrdering::info);
  }
  return ordering_.at(LinOrdering::other);
}

void PDLinStateRec::move(uint32_t number, LinCollection& target) {
  ObjInfoRec& record = ordering_.records[number];
  // The old slot is set to 0 rather than erased, because erasing it would shift the objects behind
  // it and make the `place` in their records wrong.
  if (record.collection) record.collection->objects[record.place] = 0;
  record.collection = &target;
  record.place = static_cast<uint32_t>(target.objects.size());
  target.objects.push_back(number);
}

void PDLinStateRec::LinNewRecord(uint32_t number, LinCategory category) {
  monitor_.Step();
  ObjInfoRec& record = ordering_.records[number];
  // These fields have to be set before collectionFor reads them. `page` stays the page of the
  // first meeting, and LinClassify compares it with page_ to notice a second page.
  record.category = category;
  record.inPagePass = inPagePass_;
  record.page = page_;
  bool suits = category == LinCategory::page || category == LinCategory::thread ||
               category == LinCategory::outline || category == LinCategory::appearance ||
               category == LinCategory::document;
  // In spite of its name this holds for any page, not just the first: it tells whether the object
  // may be stored with the page that met it.
  record.firstPageEligible = inPagePass_ && !inAlternates_ && suits;
  move(number, collectionFor(record));
}

void PDLinStateRec::LinAddRef(Vector<LinSORefRec>& list, uint32_t number, uint8_t position) {
  ObjInfoRec& record = ordering_.records[number];
  /* Lists are filled one at a time, so comparing with the last list is enough to avoid duplicates. */
  if (record.lastList == &list) return;
  require(++references_ <= limits::sharedReferences, err::tooComplex);
  record.lastList = &list;
  list.push_back({number, position});
}

/* Marks an object as shared and moves it to the shared objects, unless it belongs to the first page. */
void PDLinStateRec::share(uint32_t number) {
  ObjInfoRec& record = ordering_.records[number];
  record.shared = true;
  LinCollection& shared = ordering_.at(LinOrdering::sharedObjects);
  // Objects of the first page can stay where they are, since the shared object hint table lists
  // them too, ahead of the shared objects.
  if (record.collection != &ordering_.firstPage() && record.collection != &shared) move(number, shared);
}

void PDLinStateRec::noteRead(KelObj obj) {
  uint32_t number = numberOf(obj);
  // Such a number lies past the end of the object table, so there is no entry to load.
  if (number >= kel_->indirect.size) return;
  KelIndirectEntry* entry = KelDocGetLoadedEntry(kel_, number);
  // Both the entry and its place are kept, since forgetRead needs the place to put the entry back
  // into the state kelAtOffset.
  if (entry->state == kelAtOffset) read_.push_back({entry, entry->place});
}

void PDLinStateRec::forgetRead() {
  // A modified entry has to stay loaded, because reading it again from its old place would lose
  // the change.
  for (const Read& read : read_)
    if (!read.entry->isModified()) KelObjEntryForget(read.entry, kelAtOffset, read.place);
  read_.clear();
}

void PDLinStateRec::LinClassify(KelObj obj, LinCategory category) {
  if (obj.indirect) noteRead(obj);
  /* Object streams and cross-reference streams are not carried over; the save makes new ones. */
  if (!obj.indirect || isNull(obj) || isFileStructure(obj)) return;
  const uint32_t number = numberOf(obj);
  // The object table may have grown since the records were sized. The reference to the record is
  // taken only after this.
  if (number >= ordering_.records.size()) ordering_.records.resize(kel_->indirect.size);
  ObjInfoRec& record = ordering_.records[number];
  if (!record.collection) {
    LinNewRecord(number, category);
    return LinWalkEmbeddedFiles(obj);
  }
  // An object first met outside the page pass keeps its collection, whatever uses it later. So
  // does one in an embedded file, which has to stay with that file.
  if (record.category == LinCategory::embeddedFile || !record.inPagePass) return;
  if (record.collection == &ordering_.document && record.category != LinCategory::document &&
      !inDocumentPass_ && inPagePass_ && page_ == 0) {
    /* First met among the document-level objects, but the first page uses it. */
    return move(number, ordering_.firstPage());
  }
  // Say an object is first met on page 1 and then on page 4. Both pages get a reference to it and
  // it moves to the shared objects. When page 6 meets it, `shared` is already set, so only the
  // reference of page 6 is added.
  const bool otherPage = inPagePass_ && record.page != page_;
  if (otherPage && isUsedByPages(record.category)) {
    if (!record.shared) LinAddPageRef(number, record.page);
    LinAddPageRef(number, page_);
    share(number);
  } else if (otherPage && record.category == LinCategory::thumbnail) {
    LinCollection& shared = ordering_.at(LinOrdering::sharedThumbnails);
    record.shared = true;
    if (record.collection != &shared) move(number, shared);
  }
  Vector<LinSORefRec>* list = ordering_.referencesOf(category);
  // From here on a feature with a reference list of its own, such as the form, meets an object
  // that a page has placed. The feature gets a reference, and so does the page if the object was
  // not shared before.
  if (!list || (inPagePass_ && !otherPage) || !isUsedByPages(record.category)) return;
  // The target of the catalog's OpenAction stays where it is and is not listed as a reference of
  // the feature.
  if (KelObjEqual(obj, KelDictGet(doc_.catalog, atoms::OpenAction))) return;
  if (!record.shared) LinAddPageRef(number, record.page);
  LinAddRef(*list, number, 0);
  share(number);
}

/* ---- Walks ---- */

bool PDLinStateRec::isInPageTree(KelObj obj) const {
  if (!obj.indirect) return false;
  const uint32_t number = numberOf(obj);
  // pages_ identifies a page even before it has a record; the other nodes of the tree are
  // recognized by the category of their record.
  return pages_.count(number) || (number < ordering_.records.size() && ordering_.records[number].collection &&
                                  ordering_.records[number].category == LinCategory::pageTree);
}

bool PDLinStateRec::LinFollow(KelObj value) {
  if (!KelObjHasEntry(value)) return false;
  // A direct dictionary, array or the like has no record, so it is walked as part of the object
  // that holds it.
  if (!value.indirect) return true;
  noteRead(value);
  if (isInPageTree(value)) return false;
  if (category_ == LinCategory::outline) LinCheckGoToAction(value);
  uint32_t number = numberOf(value);
  bool isKnown = number < ordering_.records.size() && ordering_.records[number].collection;
  // These categories need to see known objects too: appearances to find what pages share, the
  // others to fill their reference lists. For them only visited_ prevents a second walk of the
  // same object.
  bool always = category_ == LinCategory::appearance || ordering_.referencesOf(category_);
  if (isKnown && (!always || number == structureRoot_)) {
    /* What several pages refer to is shared, even if it was walked before. */
    if (inPagePass_ && category_ == LinCategory::page && ordering_.records[number].page != page_)
      LinClassify(value, category_);
    return false;
  }
  LinClassify(value, category_);
  return visited_.visit(value);
}

void PDLinStateRec::LinWalk(KelObj root, LinCategory category, BXAtom except) {
  if (isNull(root)) return;
  TraverseList::Scope scope(visited_);
  // LinFollow and LinWalkEmbeddedFiles read category_, and walks can be nested, so the previous
  // value is put back at the end.
  LinCategory before = std::exchange(category_, category);
  KelKey left = except == BXAtomNull ? kelNoKey : kel_->names.find(except);
  Vector<KelKey> hidden; /* keys not to follow: structure elements, unless the outlines show on opening */
  if (category == LinCategory::outline && !ordering_.outlinesFirst)
    hidden = {kel_->names.find(atoms::SE), kel_->names.find(atoms::StructElem)};
  // The root itself is not classified here; the caller does that if needed. An object is
  // classified when its holder is enumerated, but expanded when it is popped: for a root with A
  // and B, both are classified first, and then B is expanded before A.
  for (Vector<KelObj> open = {root}; !open.empty();) {
    KelObj obj = open.back();
    open.pop_back();
    bool complete = true;
    KelLinEnumStrong(obj, [&](KelKey key, KelObj value) {
      // Array elements have kelNoKey, and so has `left` when there is no exception. Without the
      // first test, a root that is an array would lose all its elements.
      bool skip = key != kelNoKey && ((key == left && sameBits(obj, root)) ||
                                      std::find(hidden.begin(), hidden.end(), key) != hidden.end());
      complete = complete && !skip;
      if (!skip && LinFollow(value)) open.push_back(value);
    });
    // An object with a skipped key is not marked as followed, so classifyRest walks it again and
    // reaches what the key leads to.
    if (obj.indirect) noteFollowed(obj, complete);
  }
  category_ = before;
}

void PDLinStateRec::noteFollowed(KelObj obj, bool complete) {
  uint32_t number = numberOf(obj);
  if (complete && number < ordering_.records.size()) ordering_.records[number].followed = true;
}

void PDLinStateRec::LinWalkResources(KelObj root) {
  TraverseList::Scope scope(visited_);
  if (!KelObjHasEntry(root) || (root.indirect && !visited_.visit(root))) return;
  struct Level {
    KelObj obj;
    Vector<KelObj> inside;
    size_t next = 0;
  };
  Vector<Level> levels;
  auto enter = [&](KelObj obj) {
    // Alternates go first, because the first meeting decides the place of an object. If the
    // image's own items were entered before them, the alternates would be recorded as objects of
    // the page.
    if (!inAlternates_) walkAlternates(obj);
    levels.push_back({obj, {}});
    KelLinEnumStrong(obj, [&](KelKey, KelObj value) {
      if (KelObjHasEntry(value)) levels.back().inside.push_back(value);
    });
  };
  for (enter(root); !levels.empty();) {
    Level& level = levels.back();
    if (level.next < level.inside.size()) {
      // Copied from the level, since enter() adds to `levels` and may thereby invalidate `level`.
      KelObj obj = level.inside[level.next++];
      if (isInPageTree(obj)) continue;
      if (!obj.indirect || visited_.visit(obj)) {
        enter(obj);
      } else {
        // Already entered in this walk, by another path or a cycle: it is classified for this use
        // but not entered again.
        LinClassify(obj, category_);
      }
    } else {
      KelObj obj = level.obj;
      levels.pop_back();
      // The last level is the root, which the caller has classified already.
      if (levels.empty()) break;
      LinClassify(obj, category_);
      if (obj.indirect) noteFollowed(obj, true);
    }
  }
}

/* Classifies the Alternates of an image. They are not needed to show the page, so inAlternates_ keeps them
 * out of the page's own objects. */
void PDLinStateRec::walkAlternates(KelObj image) {
  if (!isStream(image)) return;
  KelObj alternates = KelLinDictGetStrong(image, atoms::Alternates);
  if (!isArray(alternates)) return;
  inAlternates_ = true;
  LinClassify(alternates, category_);
  LinWalkResources(alternates);
  inAlternates_ = false;
}

/* Each embedded file gets a LinCollection of its own, so that a reader can fetch it alone. Files that are
 * embedded in such a file go into the same one. */
void PDLinStateRec::LinWalkEmbeddedFiles(KelObj obj) {
  if (category_ == LinCategory::embeddedFile) return;
  if (!isDict(obj) || !hasType(obj, {atoms::Filespec, atoms::FileSpec, atoms::F})) return;
  KelObj files = KelLinDictGetStrong(obj, atoms::EF);
  if (!isDict(files)) return;
  for (BXAtom key : {atoms::F, atoms::Mac, atoms::DOS, atoms::Unix}) {
    KelObj file = KelLinDictGetStrong(files, key);
    // Several keys often name the same stream. If F and Unix both lead to object 12, F creates the
    // collection and Unix finds the record and is skipped.
    if (!isStream(file) || ordering_.records[numberOf(file)].collection) continue;
    ordering_.embeddedFiles.push_back(std::make_unique<LinCollection>(false));
    LinCategory before = std::exchange(category_, LinCategory::embeddedFile);
    LinNewRecord(numberOf(file), category_);
    LinWalkResources(file);
    category_ = before;
  }
}

/* Classifies the reachable objects that none of the passes has met. */
void PDLinStateRec::classifyRest() {
  // One round is enough, because LinWalk also expands the new objects it finds. The size is read
  // again each time, since a walk can enlarge the records. Unloading after each walk limits what
  // is held in memory to the objects of one walk.
  for (uint32_t number = 1; number < ordering_.records.size(); number = ordering_.records.nextUsed(number)) {
    const ObjInfoRec& record = ordering_.records[number];
    if (!record.collection || record.followed) continue;
    KelObj obj = KelObjFromEntry(KelDocGetLoadedEntry(kel_, number));
    noteRead(obj);
    LinWalk(obj, LinCategory::page);
    forgetRead();
  }
}

}  // namespace tovk
