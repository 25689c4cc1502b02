/* The passes of the classification: in which order they visit a document, and in which category. */
#include "document/pages/page_tree.h"
#include "interactive/threads/beads.h"
#include "objects/accessors.h"
#include "objects/array.h"
#include "objects/dictionary.h"
#include "objects/document.h"
#include "objects/entries.h"
#include "objects/lifetime.h"
#include "objects/type_tests.h"
#include "save/change_watch.h"
#include "save/linearized/classifier.h"
#include "save/saver.h"
#include "support/atoms.h"

namespace tovk {

PDLinStateRec::PDLinStateRec(PDDocRec& doc, LinOrdering& ordering, KelObj encrypt, uint32_t compression,
                             BXProgressMonitorC& monitor)
    : doc_(doc),
      kel_(doc.kel),
      ordering_(ordering),
      encrypt_(encrypt),
      compression_(compression),
      monitor_(kel_, monitor) {
  ordering.records.resize(kel_->indirect.size);
  ordering.outlinesFirst = PDDocGetPageMode(&doc) == kPDPageModeUseOutlines;
  constexpr int32_t objectWeight = 4, pageWeight = 8;
  monitor_.AddPhase(static_cast<int32_t>(kel_->indirect.size), objectWeight);
  monitor_.AddPhase(PDDocGetNumPages(&doc), pageWeight);
}

void PDLinStateRec::classifyAndWalk(KelObj obj, LinCategory category) {
  LinClassify(obj, category);
  LinWalk(obj, category);
}

void PDLinStateRec::LinRun() {
  const uint32_t pages = static_cast<uint32_t>(PDDocGetNumPages(&doc_));
  inPagePass_ = true;
  inDocumentPass_ = true;
  LinWalkDocument();
  inDocumentPass_ = false;
  for (page_ = 0; page_ < pages; ++page_) {
    LinWalkPage(page_);
    forgetRead();
  }
  inPagePass_ = false;
  page_ = 0;

  KelObj catalog = doc_.catalog, names = KelLinDictGetStrong(catalog, atoms::Names);
  bool hasNames = isDict(names);
  classifyAndWalk(KelLinDictGetStrong(catalog, atoms::Outlines), LinCategory::outline);
  LinWalk(KelLinDictGetStrong(catalog, atoms::AcroForm), LinCategory::form);
  LinWalk(KelLinDictGetStrong(catalog, atoms::StructTreeRoot), LinCategory::structure);
  if (hasNames) {
    classifyAndWalk(KelLinDictGetStrong(names, atoms::Renditions), LinCategory::rendition);
    classifyAndWalk(KelLinDictGetStrong(names, atoms::MediaClips), LinCategory::mediaClip);
  }
  classifyAndWalk(KelLinDictGetStrong(hasNames ? names : catalog, atoms::Dests), LinCategory::dest);
  LinWalk(names, LinCategory::page);
  classifyAndWalk(KelLinDictGetStrong(catalog, atoms::PageLabels), LinCategory::pageLabel);
  LinWalk(catalog, LinCategory::page);
  classifyAndWalk(kel_->info, LinCategory::page);
  for (KelObj obj : acquiredObjects(kel_)) classifyAndWalk(obj, LinCategory::page);
  classifyRest();
  LinSequence();
  monitor_.NextPhase();
  for (uint32_t page = 0; page < pages; ++page) {
    LinScanPage(kel_, *ordering_.pages[page]);
    monitor_.Step();
  }
}

/* Classifies the document-level objects, which a reader needs before the first page. */
void PDLinStateRec::LinWalkDocument() {
  LinNormalizePageTree();
  KelObj catalog = doc_.catalog;
  LinCheckGoToAction(catalog);
  KelObj openAction = KelLinDictGetStrong(catalog, atoms::OpenAction);
  LinClassify(encrypt_, LinCategory::document);
  LinClassify(catalog, LinCategory::document);
  if (openAction.indirect) classifyAndWalk(openAction, LinCategory::document);
  PDDocFixBeadThreadLinks(&doc_);
  if (PDDocBeadArraysMissing(&doc_)) PDDocBuildBeadArrays(&doc_);
  LinWalkThreads(KelLinDictGetStrong(catalog, atoms::Threads));
  LinClassify(KelLinDictGetStrong(catalog, atoms::AcroForm), LinCategory::page);
  KelObj structure = KelLinDictGetStrong(catalog, atoms::StructTreeRoot);
  if (structure.indirect) {
    LinClassify(structure, LinCategory::structure);
    structureRoot_ = numberOf(structure);
  }
  classifyAndWalk(KelLinDictGetStrong(catalog, atoms::MarkInfo), LinCategory::page);
  KelObj names = KelLinDictGetStrong(catalog, atoms::Names);
  if (names.indirect && isDict(names)) {
    LinClassify(names, LinCategory::page);
    classifyAndWalk(KelLinDictGetStrong(names, atoms::JavaScript), LinCategory::page);
  }
  classifyAndWalk(KelLinDictGetStrong(catalog, atoms::ViewerPreferences), LinCategory::page);
  classifyAndWalk(KelLinDictGetStrong(catalog, atoms::OCProperties), LinCategory::page);
  LinClassify(kel_->info, LinCategory::info);
}

namespace {

constexpr BXAtom inherited[] = {atoms::MediaBox, atoms::CropBox, atoms::Resources, atoms::Rotate};

void setType(KelObj node, BXAtom type) {
  if (!isName(KelDictGet(node, atoms::Type), type)) putName(node, atoms::Type, type);
}

/* Prepares a value that the pages below a node inherit. Only a number or a rectangle is copied into each
 * page; other arrays and dictionaries are made indirect, and a string, which is never valid here, is dropped.
 */
KelObj heritable(KelDoc doc, KelObj value) {
  if (!KelObjIsDirectTableHeld(value)) return value;
  if (isDict(value)) {
    KelObj shared = KelNewDict(doc, true, 0);
    for (const KelDictItem& item : KelDictItems(value))
      KelDictPutKey(shared, KelNameFromKey(doc, item.key), storable(item.value));
    return shared;
  }
  if (!isArray(value)) return isString(value) ? kelNullObj : value;
  const int32_t length = KelArrayLength(value);
  bool isSmall = length <= 4;
  for (int32_t n = 0; isSmall && n < length; ++n) isSmall = !KelObjIsDirectTableHeld(KelArrayGet(value, n));
  if (isSmall) return value;
  KelObj shared = KelNewArray(doc, true, length);
  for (int32_t n = 0; n < length; ++n) KelArrayPut(shared, n, storable(KelArrayGet(value, n)));
  return shared;
}

using InheritedValues = std::array<KelObj, std::size(inherited)>;

/* `values` holds what `node` inherits. A page gets those that it lacks; another node replaces them with its
 * own, for its kids. */
void LinPushDownAttributes(KelDoc doc, KelObj node, bool isPage, InheritedValues& values) {
  for (size_t n = 0; n < values.size(); ++n) {
    KelObj own = KelDictGet(node, inherited[n]);
    if (!isPage && !isNull(own)) values[n] = heritable(doc, own);
    if (isPage && isNull(own) && !isNull(values[n])) KelDictPut(node, inherited[n], storable(values[n]));
  }
}

}  // namespace

/* Copies inherited attributes into each page: a reader of the first page does not have the nodes above it. */
void PDLinStateRec::LinNormalizePageTree() {
  KelObj root = KelDictGet(doc_.catalog, atoms::Pages);
  if (!isDict(root)) return;
  const UncountedChanges uncounted(doc_);
  TraverseList::Scope scope(visited_);
  struct Node {
    KelObj obj;
    InheritedValues values;
  };
  Vector<KelObj> above;
  for (Vector<Node> open = {{root, {}}}; !open.empty();) {
    Node node = open.back();
    open.pop_back();
    if (!isDict(node.obj) || (node.obj.indirect && !visited_.visit(node.obj))) continue;
    KelObj kids = KelDictGet(node.obj, atoms::Kids);
    bool isPage = !isArray(kids);
    setType(node.obj, isPage ? atoms::Page : atoms::Pages);
    LinPushDownAttributes(kel_, node.obj, isPage, node.values);
    if (isPage) {
      if (node.obj.indirect) pages_.insert(numberOf(node.obj));
      addMissingAttributes(node.obj);
      continue;
    }
    above.push_back(node.obj);
    for (KelObj obj : {node.obj, kids, KelDictGet(node.obj, atoms::Count)})
      LinClassify(obj, LinCategory::pageTree);
    for (int32_t n = KelArrayLength(kids); n-- > 0;) open.push_back({KelArrayGet(kids, n), node.values});
  }
  for (KelObj node : above) {
    for (BXAtom key : inherited) KelDictRemove(node, key);
  }
}

/* Gives a page the attributes that it lacks: a MediaBox of letter size, a CropBox equal to the MediaBox,
 * empty Resources, and Rotate 0. */
void PDLinStateRec::addMissingAttributes(KelObj page) {
  if (isNull(KelDictGet(page, atoms::MediaBox))) {
    const BXFixedRect letter = {0, 792 << 16, 612 << 16, 0};
    KelDictPutRect(kel_, page, atoms::MediaBox, &letter);
  }
  if (isNull(KelDictGet(page, atoms::CropBox)))
    KelDictPut(page, atoms::CropBox, storable(KelDictGet(page, atoms::MediaBox)));
  if (isNull(KelDictGet(page, atoms::Resources)))
    KelDictPut(page, atoms::Resources, KelNewDict(kel_, false, 0));
  if (isNull(KelDictGet(page, atoms::Rotate))) putInteger(page, atoms::Rotate, 0);
}

void PDLinStateRec::LinWalkThreads(KelObj threads) {
  LinClassify(threads, LinCategory::thread);
  if (!isArray(threads)) return;
  for (int32_t n = 0; n < KelArrayLength(threads); ++n) {
    KelObj thread = KelLinArrayGetStrong(threads, n);
    LinClassify(thread, LinCategory::thread);
    if (isDict(thread)) classifyAndWalk(KelLinDictGetStrong(thread, atoms::I), LinCategory::threadInfo);
  }
}

void PDLinStateRec::LinWalkPage(uint32_t index) {
  KelObj page = PDPageTreeFindPageObj(doc_.pagesRoot, static_cast<int32_t>(index));
  if (!isDict(page)) return;
  LinClassify(page, LinCategory::page);
  ordering_.pages[index]->page = numberOf(page);

  KelObj annots = KelLinDictGetStrong(page, atoms::Annots);
  LinWalkAppearances(annots);
  LinWalkAnnots(KelLinDictGetStrong(page, atoms::B), BXAtomNull);

  KelObj resources = KelLinDictGetStrong(page, atoms::Resources),
         contents = KelLinDictGetStrong(page, atoms::Contents);
  LinClassify(resources, LinCategory::page);
  if (index == 0 && !doc_.guardFlag && !PDPageLastAnnotIsTrapNet(AcquiredPDPage(&doc_, 0))) {
    LinSplitFirstPageContent(page, contents);
  } else {
    LinClassify(contents, LinCategory::page);
    LinWalkResources(contents);
  }
  LinWalkResources(resources);
  /* The group's color space may be shared, like a resource. */
  KelObj group = KelLinDictGetStrong(page, atoms::Group);
  LinClassify(group, LinCategory::page);
  LinWalkResources(group);
  LinWalkAnnots(annots, atoms::Parent); /* a widget's parent field does not belong to the page */

  /* The thumbnail comes after the resources, so that an object that both use belongs to the page. */
  KelObj thumb = KelLinDictGetStrong(page, atoms::Thumb);
  if (isStream(thumb)) {
    LinClassify(thumb, LinCategory::thumbnail);
    category_ = LinCategory::thumbnail;
    LinWalkResources(thumb);
    category_ = LinCategory::page;
  }
  LinWalk(page, LinCategory::page);
}

void PDLinStateRec::LinWalkAppearances(KelObj annots) {
  if (!isArray(annots)) return;
  LinClassify(annots, LinCategory::page);
  for (int32_t n = 0; n < KelArrayLength(annots); ++n) {
    KelObj annot = KelLinArrayGetStrong(annots, n);
    LinClassify(annot, LinCategory::page);
    if (!isDict(annot)) continue;
    classifyAndWalk(KelLinDictGetStrong(annot, atoms::AP), LinCategory::appearance);
    if (isName(KelLinDictGetStrong(annot, atoms::Subtype), atoms::Link)) LinCheckGoToAction(annot);
  }
}

/* Whether `action`, a destination or a GoTo action, points to a page that the document no longer has. */
bool PDLinStateRec::isDangling(KelObj action) {
  if (isDict(action)) {
    if (!isName(KelDictGet(action, atoms::S), atoms::GoTo)) return false;
    if (KelDictKnown(action, atoms::Next)) return false; /* further actions follow, so the action is kept */
    action = KelDictGet(action, atoms::D);
  }
  if (!isArray(action) || KelArrayLength(action) == 0) return false;
  KelObj page = KelArrayGet(action, 0);
  if (isInteger(page)) return false; /* a page may be given by its index */
  return !page.indirect || !pages_.count(numberOf(page));
}

/* Removes a dangling destination or GoTo action from `holder`: the catalog, a link or a bookmark. One that
 * cannot be read stays. */
void PDLinStateRec::LinCheckGoToAction(KelObj holder) {
  if (!isDict(holder)) return;
  const UncountedChanges uncounted(doc_);
  for (BXAtom key : {atoms::OpenAction, atoms::A, atoms::Dest}) {
    bool dead = false;
    unlessDamaged([&] {
      KelObj value = KelDictGet(holder, key);
      /* An array under A is no destination: it lists the attributes of a structure element. */
      dead = (key != atoms::A || isDict(value)) && isDangling(value);
    });
    if (dead) KelDictRemove(holder, key);
  }
}

void PDLinStateRec::LinWalkAnnots(KelObj annots, BXAtom except) {
  if (!isArray(annots)) return;
  LinClassify(annots, LinCategory::page);
  for (int32_t n = 0; n < KelArrayLength(annots); ++n) {
    KelObj annot = KelLinArrayGetStrong(annots, n);
    LinClassify(annot, LinCategory::page);
    LinWalk(annot, LinCategory::page, except);
  }
}

/* Lists the non-empty collections in file order. */
void PDLinStateRec::LinSequence() {
  auto add = [](LinPart& part, LinCollection& collection) {
    bool isEmpty = std::all_of(collection.objects.begin(), collection.objects.end(),
                               [](uint32_t obj) { return obj == 0; });
    if (!isEmpty) part.collections.push_back(&collection);
  };
  LinPart &first = ordering_.firstPart, &main = ordering_.mainPart;
  auto addAll = [&](std::initializer_list<LinOrdering::Index> indices) {
    for (LinOrdering::Index index : indices) add(main, ordering_.at(index));
  };
  add(first, ordering_.document);
  add(first, ordering_.firstPage());
  if (ordering_.outlinesFirst) add(first, ordering_.at(LinOrdering::outlines));
  for (size_t page = 1; page < ordering_.pages.size(); ++page) add(main, *ordering_.pages[page]);
  addAll({LinOrdering::sharedObjects});
  if (!ordering_.outlinesFirst) addAll({LinOrdering::outlines});
  addAll({LinOrdering::threads, LinOrdering::forms, LinOrdering::structure, LinOrdering::renditions,
          LinOrdering::mediaClips, LinOrdering::thumbnails, LinOrdering::sharedThumbnails});
  for (auto& file : ordering_.embeddedFiles) add(main, *file);
  addAll({LinOrdering::dests, LinOrdering::pageLabels, LinOrdering::other, LinOrdering::info});
}

}  // namespace tovk
