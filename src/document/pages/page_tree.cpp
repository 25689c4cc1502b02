#include "document/pages/page_tree.h"

#include <algorithm>
#include <utility>

#include "document/document.h"
#include "document/read_ahead.h"
#include "document/until_change.h"
#include "objects/array.h"
#include "objects/dictionary.h"
#include "objects/document.h"
#include "objects/entries.h"
#include "objects/walks/guarded_walks.h"
#include "objects/xref/lost_pages.h"
#include "support/atoms.h"
#include "support/files/file_classes.h"

namespace tovk {
namespace {

constexpr int32_t fullNode = 10;   /* a node with this many kids is split when a page is inserted below it */
constexpr int32_t keptBySplit = 5; /* the kids that a split node keeps */
/* A node with at least this many kids is split in half, not after keptBySplit kids; otherwise insertions
 * would take linear time. */
constexpr int32_t hugeNode = 1000;
constexpr int32_t checkedAtOpen = 64; /* the most kids that countsAgree loads */
/* The most kids that leadingSinglePages loads in one call before it trusts the node's Count. */
constexpr int32_t checkedInFlatNode = 256;

/* Cached facts about a document's page tree. */
struct TreeState : DocumentPart {
  bool exact = false;              /* every Count and Parent was checked */
  HashMap<uint64_t, int32_t> uses; /* Valid if `exact`: how often each page object occurs in the tree. */
  /* By node, for nodes with many kids: the number of leading kids known to hold one page each. */
  HashMap<uint64_t, int32_t> singlePages;
  /* Where positionOf may find the kids of huge nodes, and how many kids it has passed since it noted that. */
  HashMap<uint64_t, int32_t> positions;
  int64_t passed = 0;
};

/* The page that was looked up last. */
struct LastPage {
  PageSpot spot;
  int32_t index = 0;
};

PDDocRec& documentOf(KelObj node) { return *PDDocFromKelDoc(KelObjGetDoc(node)); }

TreeState& stateOf(PDDocRec& doc) { return documentPart<TreeState>(doc); }

bool same(KelObj a, KelObj b) {
  return KelObjIsIndirect(a) && KelObjIsIndirect(b) && KelObjGetID(a) == KelObjGetID(b);
}

KelObj kidsOf(KelObj node) { return arrayOf(node, atoms::Kids); }

void setInteger(KelObj dict, BXAtom key, int32_t value) {
  KelObj old = KelDictGet(dict, key);
  if (isInteger(old) && !KelObjIsIndirect(old) && KelInteger64Value(old) == value) return;
  putInteger(dict, key, value);
}

void setParent(KelObj node, KelObj parent) {
  if (!same(KelDictGet(node, atoms::Parent), parent)) KelDictPut(node, atoms::Parent, parent);
}

/* Whether the file can list as many pages as the tree claims to have: each takes a reference of six bytes in
 * an array of Kids. A node that is listed again and again, at several levels, can claim far more. */
bool hasRoomFor(const KelDocument& doc, int32_t pages) {
  constexpr uint64_t referenceSize = 6, bestCompression = 1032; /* that of Flate */
  if (!doc.input || pages < checkedAtOpen) return true;
  const bool mayBeCompressed = doc.fullCompression || doc.partialCompression;
  const uint64_t bytes = doc.input->Length() * (mayBeCompressed ? bestCompression : 1);
  return static_cast<uint64_t>(pages) <= bytes / referenceSize;
}

/* Whether the counts at the top of the tree agree with each other. A small tree is checked whole. */
bool countsAgree(KelObj root) {
  Vector<KelObj> nodes = {root};
  int32_t budget = arrivesInPieces(documentOf(root)) ? fullNode : checkedAtOpen;
  for (size_t next = 0; next < nodes.size(); ++next) {
    const KelObj node = nodes[next];
    const int32_t kids = lengthOf(kidsOf(node));
    budget -= kids;
    /* Too many kids to check: require only that Count allows one page per kid. */
    if (budget < 0) return PDPageTreeNodeCount(node) >= kids;
    int64_t sum = 0;
    for (KelObj kid : elementsOf(kidsOf(node))) {
      const int32_t below = PDPageTreeNodeCount(kid);
      if (below < 0) return false;
      sum += below;
      if (!PDPageTreeIsLeaf(kid)) nodes.push_back(kid);
    }
    if (sum != PDPageTreeNodeCount(node)) return false;
  }
  return true;
}

/* Returns how many leading kids of `node` hold one page each, checking up to `wanted` kids. The result is
 * cached, so that a lookup in a flat tree need not add up all earlier kids.
 *
 * If loading those kids is expensive, only the first unchecked kid and the kid at `wanted` are tested. The
 * kids between them are assumed to hold one page each, since the node's Count equals its number of kids. */
int32_t leadingSinglePages(KelObj node, int32_t wanted) {
  const KelObj kids = kidsOf(node);
  const int32_t length = lengthOf(kids);
  if (length <= fullNode || !node.indirect || length != PDPageTreeNodeCount(node) || wanted >= length)
    return 0;
  PDDocRec& doc = documentOf(node);
  int32_t& known = stateOf(doc).singlePages[KelObjIdentity(node)];
  const auto isSingle = [&](int32_t index) { return PDPageTreeNodeCount(KelArrayGet(kids, index)) == 1; };
  const bool costly = wanted - known > (arrivesInPieces(doc) ? fullNode : checkedInFlatNode);
  if (costly && !stateOf(doc).exact && isSingle(known) && isSingle(wanted)) return wanted;
  while (known < wanted && isSingle(known)) ++known;
  return std::min(known, length);
}

}  // namespace

bool PDPageTreeIsLeaf(KelObj node) { return !isDict(node) || !KelDictKnown(node, atoms::Kids); }

int32_t PDPageTreeNodeCount(KelObj node) {
  if (PDPageTreeIsLeaf(node)) return 1;
  KelObj count = KelDictGet(node, atoms::Count);
  if (!isInteger(count)) return 0;
  return saturate<int32_t>(static_cast<double>(KelInteger64Value(count)));
}

void PDPageTreeRecount(KelObj root) {
  if (PDPageTreeIsLeaf(root)) return;
  struct Open {
    KelObj node;
    int32_t next;
    int32_t pages;
    Vector<int32_t> repeated; /* indices of kids that also occur elsewhere in the tree */
  };
  Vector<Open> path = {{root, 0, 0, {}}};
  Visited visited;
  visited.first(root);
  visited.first(kidsOf(root));
  auto nameType = [](KelObj node, BXAtom type) {
    if (!isName(KelDictGet(node, atoms::Type))) {
      putName(node, atoms::Type, type);
    }
  };
  while (!path.empty()) {
    Open& top = path.back();
    KelObj kids = kidsOf(top.node);
    if (top.next >= lengthOf(kids)) {
      removeElements(kids, top.repeated);
      nameType(top.node, atoms::Pages);
      setInteger(top.node, atoms::Count, top.pages);
      int32_t pages = top.pages;
      path.pop_back();
      if (!path.empty()) path.back().pages += pages;
      continue;
    }
    KelObj kid = KelArrayGet(kids, top.next);
    if (PDPageTreeIsLeaf(kid)) {
      if (isDict(kid)) {
        nameType(kid, atoms::Page);
        if (visited.first(kid)) setParent(kid, top.node);
      }
      ++top.next;
      ++top.pages;
    } else if (!visited.first(kid) || !visited.first(kidsOf(kid))) {
      top.repeated.push_back(top.next++);
    } else {
      setParent(kid, top.node);
      ++top.next;
      path.push_back({kid, 0, 0, {}});
    }
  }
}

namespace {

HashMap<uint64_t, int32_t> countUses(KelObj root) {
  HashMap<uint64_t, int32_t> uses;
  walkTree(root, [&](KelObj node, Vector<KelObj>& nodesBelow) {
    for (KelObj kid : elementsOf(kidsOf(node))) {
      if (!PDPageTreeIsLeaf(kid))
        nodesBelow.push_back(kid);
      else if (kid.indirect)
        ++uses[KelObjIdentity(kid)];
    }
    return true;
  });
  return uses;
}

/* Makes the root an object of its own if it is a direct dictionary in the catalog: pages refer to it as their
 * Parent. */
void makeRootIndirect(PDDocRec& doc) {
  if (doc.pagesRoot.indirect) return;
  const KelObj root = KelNewDict(doc.kel, true, 0);
  for (const DictEntry& entry : dictEntries(doc.pagesRoot))
    KelDictPutKey(root, entry.key, storable(entry.value));
  KelDictPut(doc.catalog, atoms::Pages, root);
  doc.pagesRoot = root;
}

/* Some files name their only page as the root. It becomes the kid of a new one, and keeps what it inherits
 * from a Parent. */
void makeRootANode(PDDocRec& doc) {
  const KelObj page = doc.pagesRoot;
  if (!PDPageTreeIsLeaf(page) || nameOf(page, atoms::Type) != atoms::Page) return;
  const KelObj root = KelNewDict(doc.kel, true, 0), kids = KelNewArray(doc.kel, false, 1);
  for (BXAtom name : {atoms::Resources, atoms::MediaBox, atoms::CropBox, atoms::Rotate})
    if (!KelDictKnown(page, name)) KelDictPut(page, name, storable(PDPageGetInheritedAttr(page, name)));
  KelArrayPut(kids, 0, page);
  KelDictPut(root, atoms::Kids, kids);
  KelDictPut(doc.catalog, atoms::Pages, root);
  doc.pagesRoot = root;
}

/* Repairs the page tree without marking the document as modified. */
void repairCounts(PDDocRec& doc) {
  TreeState& state = stateOf(doc);
  const BXBool changed = KelDocIsDirty(doc.kel);
  state.singlePages.clear();
  makeRootIndirect(doc);
  makeRootANode(doc);
  if (doc.kel->mayRepair) restoreLostNodes(doc.kel, doc.pagesRoot);
  PDPageTreeRecount(doc.pagesRoot);
  KelDocSetDirty(doc.kel, changed);
  doc.pageCount = PDPageTreeNodeCount(doc.pagesRoot);
  state.uses = countUses(doc.pagesRoot);
  state.exact = true;
}

/* Finds the page at `index` by the Count entries. Raises badPageTree if they contradict the tree. */
PageSpot findByIndex(KelObj root, int32_t index) {
  PageSpot spot;
  Visited visited;
  KelObj node = root;
  while (!PDPageTreeIsLeaf(node)) {
    require(visited.first(node), err::badPageTree);
    const KelObj kids = kidsOf(node);
    spot.nodes.push_back(node);
    spot.pagesLeft = std::min(spot.pagesLeft, PDPageTreeNodeCount(node) - index);
    spot.position = std::min(index, leadingSinglePages(node, index));
    index -= spot.position;
    for (;; ++spot.position) {
      require(spot.position < lengthOf(kids), err::badPageTree);
      node = KelArrayGet(kids, spot.position);
      const int32_t below = PDPageTreeNodeCount(node);
      require(below >= 0, err::badPageTree);
      if (index < below) break;
      index -= below;
    }
  }
  require(index == 0, err::badPageTree);
  spot.page = node;
  return spot;
}

}  // namespace

int32_t PDPageTreeCountWithRepair(KelObj root) {
  if (PDPageTreeIsLeaf(root)) return 1;
  PDDocRec& doc = documentOf(root);
  if (!stateOf(doc).exact && !(hasRoomFor(*doc.kel, PDPageTreeNodeCount(root)) && countsAgree(root)))
    repairCounts(doc);
  return PDPageTreeNodeCount(doc.pagesRoot);
}

void PDPageTreePrepareChange(PDDoc doc) {
  if (stateOf(*doc).exact) return;
  const int32_t told = doc->pageCount;
  repairCounts(*doc);
  require(told < 0 || told == doc->pageCount, err::badPageTree);
}

/* Moves `last` to the page at `index` if that is the same, or beside it in the same node: most loops take the
 * pages in order. */
static bool stepTo(LastPage& last, KelObj root, int32_t index) {
  const int32_t step = index - last.index;
  if (last.spot.nodes.empty() || !same(last.spot.nodes.front(), root) || std::abs(step) > 1) return false;
  if (step >= last.spot.pagesLeft) return false; /* a client may add to Kids and leave Count as it is */
  const KelObj page = KelArrayGet(kidsOf(last.spot.nodes.back()), last.spot.position + step);
  if (!isDict(page) || !PDPageTreeIsLeaf(page)) return false;
  last.spot.page = page;
  last.spot.position += step;
  last.spot.pagesLeft -= step;
  last.index = index;
  return true;
}

PageSpot PDPageTreeFindByIndex(KelObj root, int32_t index) {
  PDDocRec& doc = documentOf(root);
  if (LastPage& last = UntilChange<LastPage>::of(&doc); stateOf(doc).exact && stepTo(last, root, index))
    return last.spot;
  PageSpot spot;
  const BXErrorCode code = attempt([&] { spot = findByIndex(root, index); });
  if (code) {
    require(code == err::badPageTree, code);
    repairCounts(doc);
    spot = findByIndex(doc.pagesRoot, index);
  }
  UntilChange<LastPage>::of(&doc) = {spot, index};
  return spot;
}

KelObj PDDocGetPageObjByNumInternal(KelObj root, int32_t index) {
  PDDoc doc = PDDocFromKelDoc(KelObjGetDoc(root));
  require(index >= 0 && index < PDDocGetNumPages(doc));
  if (PDDocCanReadAhead(doc)) {
    KelObj page = {};
    ignoreErrors([&] { page = readAheadPageObj(doc, index); });
    if (isDict(page)) return page;
  }
  KelObj page = PDPageTreeFindByIndex(root, index).page;
  require(isDict(page), err::noPage);
  return page;
}

KelObj PDPageTreeFindPageObj(KelObj root, int32_t index) {
  const PDDocRec& doc = documentOf(root);
  const BXFileModeScope waiting(doc.file, false, arrivesInPieces(doc));
  return PDDocGetPageObjByNumInternal(root, index);
}

namespace {

/* Returns the index of `kid` in `kids`, or their number if it is not among them. Some files have one node for
 * all pages, and thousands of links to them. So the positions in a huge node are noted after some searches; a
 * note may be out of date, and is checked. */
int32_t positionOf(KelObj kid, KelObj kids, TreeState& state) {
  constexpr int64_t searchesBeforeNotes = 16;
  const int32_t length = lengthOf(kids);
  /* Some files hold their pages as direct objects. */
  const auto isAt = [&](int32_t index) { return sameObject(KelArrayGet(kids, index), kid); };
  if (const auto noted = state.positions.find(KelObjIdentity(kid));
      noted != state.positions.end() && noted->second < length && isAt(noted->second))
    return noted->second;
  int32_t position = 0;
  while (position < length && !isAt(position)) ++position;
  if (length < hugeNode) return position;
  state.passed += position;
  if (state.passed < searchesBeforeNotes * length) return position;
  state.passed = 0;
  for (int32_t i = length; i-- > 0;) state.positions[KelObjIdentity(KelArrayGet(kids, i))] = i;
  return position;
}

/* Counts the pages before `page` by following Parent. Returns -1 if the chain does not lead to `root`. */
int32_t countPagesBefore(KelObj page, KelObj root) {
  int64_t before = 0;
  KelObj node = page;
  Visited visited;
  TreeState& state = stateOf(documentOf(root));
  while (!same(node, root)) {
    KelObj parent = KelDictGet(node, atoms::Parent);
    if (!isDict(parent)) return -1;
    require(visited.first(parent), err::badPageTree);
    KelObj kids = kidsOf(parent);
    const int32_t length = lengthOf(kids);
    const int32_t position = positionOf(node, kids, state);
    const int32_t single = std::min(position, leadingSinglePages(parent, position));
    before += single;
    for (int32_t i = single; i < position; ++i) before += PDPageTreeNodeCount(KelArrayGet(kids, i));
    require(position < length && before <= INT32_MAX, err::badPageTree);
    node = parent;
  }
  return static_cast<int32_t>(before);
}

}  // namespace

int32_t PDPageNumFromKelObjInternal(KelObj page) {
  if (!isDict(page)) return -1;
  PDDoc doc = PDDocFromKelDoc(KelObjGetDoc(page));
  if (PDDocCanReadAhead(doc)) {
    int32_t index = readAheadPageIndex(doc, page);
    if (index >= 0) return index;
  }
  int32_t index = -1;
  BXErrorCode code = attempt([&] { index = countPagesBefore(page, doc->pagesRoot); });
  if (index >= 0) return index;
  require(!code || code == err::badPageTree, code);
  if (stateOf(*doc).exact) {
    raiseIf(code);
    return -1;
  }
  repairCounts(*doc);
  return countPagesBefore(page, doc->pagesRoot);
}

/* ---- Changing the tree ---- */

namespace {

/* Returns a new node with the entries of `node`, except Kids, Count and Parent. */
KelObj PDPageTreeCopyNodeWithoutKids(KelObj node, KelDoc doc) {
  KelObj copy = KelNewDict(doc, true, 0);
  for (const DictEntry& entry : dictEntries(node)) {
    BXAtom name = KelNameValue(entry.key);
    if (name != atoms::Kids && name != atoms::Count && name != atoms::Parent)
      KelDictPut(copy, name, storable(entry.value));
  }
  return copy;
}

/* Moves kids [first, last) of `node` into a new node and returns that. The caller links it into the tree
 * and corrects the Count of `node`. */
KelObj moveKids(KelObj node, int32_t first, int32_t last, KelDoc doc) {
  KelObj kids = kidsOf(node);
  KelObj fresh = PDPageTreeCopyNodeWithoutKids(node, doc);
  KelObj moved = KelNewArray(doc, false, last - first);
  int32_t pages = 0;
  for (int32_t i = first; i < last; ++i) {
    KelObj kid = KelArrayGet(kids, i);
    pages += PDPageTreeNodeCount(kid);
    KelArrayInsert(moved, i - first, kid);
    if (isDict(kid)) setParent(kid, fresh);
  }
  KelDictPut(fresh, atoms::Kids, moved);
  setInteger(fresh, atoms::Count, pages);
  for (int32_t i = last; i-- > first;) KelArrayRemoveNth(kids, i);
  return fresh;
}

struct Place {
  KelObj node;
  int32_t indexInParent;
  int32_t end; /* the page index just past this node's last page */
};

/* Splits the node of `place` if it is full. A root gets the two halves as its kids; any other node moves
 * its later kids to a new sibling. Returns the node in which to go on looking for the page index `target`. */
Place splitFullNode(Place place, KelObj parent, int32_t target, KelDoc doc) {
  KelObj node = place.node;
  int32_t n = lengthOf(kidsOf(node));
  if (n < fullNode) return place;
  const int32_t kept = n < hugeNode ? keptBySplit : n / 2;
  KelObj later = moveKids(node, kept, n, doc);
  int32_t laterPages = PDPageTreeNodeCount(later);
  if (!isDict(parent)) {
    KelObj earlier = moveKids(node, 0, kept, doc);
    KelObj kids = kidsOf(node);
    KelArrayInsert(kids, 0, earlier);
    KelArrayInsert(kids, 1, later);
    setParent(earlier, node);
    setParent(later, node);
    return place;
  }
  setInteger(node, atoms::Count, PDPageTreeNodeCount(node) - laterPages);
  KelArrayInsert(kidsOf(parent), place.indexInParent + 1, later);
  setParent(later, parent);
  if (target >= place.end - laterPages) return {later, place.indexInParent + 1, place.end};
  return {node, place.indexInParent, place.end - laterPages};
}

}  // namespace

void PDPageTreeInsertPage(KelDoc doc, KelObj root, KelObj page, int32_t insertAfter) {
  require(isDict(page) && PDPageTreeIsLeaf(page));
  PDDocRec& owner = documentOf(root);
  PDPageTreePrepareChange(&owner);
  root = owner.pagesRoot;
  TreeState& state = stateOf(owner);
  state.singlePages.clear();
  int32_t total = PDPageTreeNodeCount(root);
  int32_t target = insertAfter < 0 ? 0 : insertAfter < total ? insertAfter + 1 : total;
  Place place = {root, 0, total};
  Vector<KelObj> path;
  for (Visited visited;;) {
    require(visited.first(place.node), err::badPageTree);
    place = splitFullNode(place, path.empty() ? KelNewNull() : path.back(), target, doc);
    path.push_back(place.node);
    KelObj kids = kidsOf(place.node);
    if (!isArray(kids)) {
      KelDictPut(place.node, atoms::Kids, KelNewArray(doc, false, 1));
      kids = kidsOf(place.node);
    }
    int32_t i = lengthOf(kids), start = place.end;
    KelObj kid = {};
    while (i > 0) {
      kid = KelArrayGet(kids, --i);
      start -= PDPageTreeNodeCount(kid);
      if (start <= target) break;
    }
    if (lengthOf(kids) == 0 || PDPageTreeIsLeaf(kid)) {
      KelArrayInsert(kids, lengthOf(kids) == 0 ? 0 : target > start ? i + 1 : i, page);
      break;
    }
    place = {kid, i, start + PDPageTreeNodeCount(kid)};
  }
  setParent(page, place.node);
  for (KelObj node : path) setInteger(node, atoms::Count, PDPageTreeNodeCount(node) + 1);
  if (page.indirect) ++state.uses[KelObjIdentity(page)];
}

int32_t PDPageTreeCountUses(PDDoc doc, KelObj page) {
  PDPageTreePrepareChange(doc);
  const auto& uses = stateOf(*doc).uses;
  const auto found = uses.find(KelObjIdentity(page));
  return found == uses.end() ? 0 : found->second;
}

RemovedPage PDPageTreeRemovePage(PDDoc doc, int32_t index) {
  PDPageTreePrepareChange(doc);
  const PageSpot spot = PDPageTreeFindByIndex(doc->pagesRoot, index);
  TreeState& state = stateOf(*doc);
  int32_t position = spot.position;
  for (size_t depth = spot.nodes.size(); depth-- > 0;) {
    KelObj node = spot.nodes[depth];
    if (position >= 0) KelArrayRemoveNth(kidsOf(node), position);
    if (auto known = state.singlePages.find(KelObjIdentity(node)); known != state.singlePages.end())
      known->second = position < 0 ? 0 : known->second - (position < known->second);
    int32_t count = std::max(0, PDPageTreeNodeCount(node) - 1);
    setInteger(node, atoms::Count, count);
    position = -1;
    if (count == 0 && depth > 0) { /* remove an emptied node from its parent, except the root */
      KelObj siblings = kidsOf(spot.nodes[depth - 1]);
      for (int32_t i = lengthOf(siblings); i-- > 0;) {
        if (same(KelArrayGet(siblings, i), node)) position = i;
      }
    }
  }
  const bool stillInTree = spot.page.indirect && --state.uses[KelObjIdentity(spot.page)] > 0;
  if (!stillInTree) state.uses.erase(KelObjIdentity(spot.page));
  return {spot.page, stillInTree};
}

}  // namespace tovk
