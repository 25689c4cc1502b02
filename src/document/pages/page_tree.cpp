#include "document/pages/page_tree.h"

#include <algorithm>
#include <utility>

#include "document/document.h"
#include "document/read_ahead.h"
#include "objects/document.h"
#include "objects/type_tests.h"
#include "support/atoms.h"

namespace tovk {
namespace {

constexpr int32_t fullNode = 10; /* kids from which on a node is split when a page goes through it */
constexpr int32_t kept = 5;      /* of them, those that stay */

bool same(KelObj a, KelObj b) {
  return KelObjIsIndirect(a) && KelObjIsIndirect(b) && KelObjGetID(a) == KelObjGetID(b);
}

/* Null when the node has no usable array. */
KelObj kidsOf(KelObj node) {
  KelObj kids = KelDictGet(node, atoms::Kids);
  return KelObjGetType(kids) == KelTypeArray ? kids : KelNewNull();
}

int32_t length(KelObj array) { return KelObjGetType(array) == KelTypeArray ? KelArrayLength(array) : 0; }

void setInteger(KelObj dict, BXAtom key, int32_t value) {
  KelObj old = KelDictGet(dict, key);
  if (KelObjGetType(old) == KelTypeInteger && !KelObjIsIndirect(old) && KelInteger64Value(old) == value)
    return;
  KelDictPut(dict, key, KelNewInteger(KelObjGetDoc(dict), false, value));
}

void setParent(KelObj node, KelObj parent) {
  if (!same(KelDictGet(node, atoms::Parent), parent)) KelDictPut(node, atoms::Parent, parent);
}

/* Whether every kid counts as one page. Only the ends are looked at: the kids of a node are nearly always
 * alike, and a lookup that finds otherwise has the tree put in order. */
bool isFlat(KelObj kids, int32_t count) {
  int32_t n = length(kids);
  return n == count && n > 0 && PDPageTreeNodeCount(KelArrayGet(kids, 0)) == 1 &&
         PDPageTreeNodeCount(KelArrayGet(kids, n - 1)) == 1;
}

/* Whether the counts agree with each other, as far down as nodes hold nodes. */
bool countsAgree(KelObj root) {
  Vector<KelObj> stack = {root};
  HashSet<int32_t> seen;
  while (!stack.empty()) {
    KelObj node = stack.back();
    stack.pop_back();
    if (KelObjIsIndirect(node) && !seen.insert(KelObjGetID(node)).second) return false;
    KelObj kids = kidsOf(node);
    int32_t count = PDPageTreeNodeCount(node);
    if (isFlat(kids, count)) continue;
    int64_t sum = 0;
    for (int32_t i = 0, n = length(kids); i < n; ++i) {
      KelObj kid = KelArrayGet(kids, i);
      int32_t below = PDPageTreeNodeCount(kid);
      if (below < 0) return false;
      sum += below;
      if (!PDPageTreeIsLeaf(kid)) stack.push_back(kid);
    }
    if (sum != count) return false;
  }
  return true;
}

}  // namespace

bool PDPageTreeIsLeaf(KelObj node) { return !isDict(node) || !KelDictKnown(node, atoms::Kids); }

int32_t PDPageTreeNodeCount(KelObj node) {
  if (PDPageTreeIsLeaf(node)) return 1;
  KelObj count = KelDictGet(node, atoms::Count);
  if (KelObjGetType(count) != KelTypeInteger) return 0;
  return saturate<int32_t>(static_cast<double>(KelInteger64Value(count)));
}

/* Takes kids out of a node, in one go: a file may name one kid a million times. */
static void removeKids(KelObj kids, const Vector<int32_t>& places) {
  if (places.empty()) return;
  Vector<KelObj> behind; /* those that stay, from the last on */
  size_t left = places.size();
  for (int32_t i = length(kids); i-- > places.front();) {
    if (left > 0 && places[left - 1] == i) {
      --left;
    } else {
      behind.push_back(KelArrayGet(kids, i));
    }
    KelArrayRemoveNth(kids, i);
  }
  for (size_t i = behind.size(); i-- > 0;) KelArrayInsert(kids, length(kids), behind[i]);
}

void PDPageTreeRecount(KelObj root) {
  if (PDPageTreeIsLeaf(root)) return;
  struct Open {
    KelObj node;
    int32_t next;
    int32_t pages;
    Vector<int32_t> repeated; /* kids that stand somewhere else too */
  };
  Vector<Open> path = {{root, 0, 0, {}}};
  HashSet<int32_t> seen;
  if (KelObjIsIndirect(root)) seen.insert(KelObjGetID(root));
  auto nameType = [](KelObj node, BXAtom type) {
    if (KelObjGetType(KelDictGet(node, atoms::Type)) != KelTypeName) {
      KelDictPut(node, atoms::Type, KelNewName(KelObjGetDoc(node), false, type));
    }
  };
  while (!path.empty()) {
    Open& top = path.back();
    KelObj kids = kidsOf(top.node);
    if (top.next >= length(kids)) {
      removeKids(kids, top.repeated);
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
        if (!KelObjIsIndirect(kid) || seen.insert(KelObjGetID(kid)).second) setParent(kid, top.node);
      }
      ++top.next;
      ++top.pages;
    } else if (KelObjIsIndirect(kid) && !seen.insert(KelObjGetID(kid)).second) {
      top.repeated.push_back(top.next++);
    } else {
      setParent(kid, top.node);
      ++top.next;
      path.push_back({kid, 0, 0, {}});
    }
  }
}

int32_t PDPageTreeCountWithRepair(KelObj root) {
  if (PDPageTreeIsLeaf(root)) return 1;
  int32_t count = PDPageTreeNodeCount(root);
  if (count > 0 && countsAgree(root)) return count;
  if (count == 0 && length(kidsOf(root)) == 0) return 0;
  KelDoc doc = KelObjGetDoc(root);
  BXBool changed = KelDocIsDirty(doc);
  PDPageTreeRecount(root);
  KelDocSetDirty(doc, changed);
  return PDPageTreeNodeCount(root);
}

namespace {

/* The page at an index, by the counts; raises when they contradict the tree. */
PageSpot findByIndex(KelObj root, int32_t index) {
  KelObj node = root;
  PageSpot spot;
  HashSet<int32_t> seen;
  while (!PDPageTreeIsLeaf(node)) {
    require(!KelObjIsIndirect(node) || seen.insert(KelObjGetID(node)).second, err::badPageTree);
    KelObj kids = kidsOf(node);
    spot.nodes.push_back(node);
    if (isFlat(kids, PDPageTreeNodeCount(node))) {
      require(index < length(kids), err::badPageTree);
      spot.position = std::exchange(index, 0);
      node = KelArrayGet(kids, spot.position);
      require(PDPageTreeNodeCount(node) == 1, err::badPageTree);
      continue;
    }
    int32_t i = 0, n = length(kids);
    for (; i < n; ++i) {
      KelObj kid = KelArrayGet(kids, i);
      int32_t below = PDPageTreeNodeCount(kid);
      require(below >= 0, err::badPageTree);
      if (index < below) {
        spot.position = i;
        node = kid;
        break;
      }
      index -= below;
    }
    require(i < n, err::badPageTree);
  }
  require(index == 0, err::badPageTree);
  spot.page = node;
  return spot;
}

}  // namespace

/* A document whose tree is put in order does not count as changed. */
static void putInOrder(PDDocRec& doc, KelObj root) {
  BXBool changed = KelDocIsDirty(doc.kel);
  PDPageTreeRecount(root);
  KelDocSetDirty(doc.kel, changed);
  doc.pageCount = PDPageTreeNodeCount(root);
}

PageSpot PDPageTreeFindByIndex(KelObj root, int32_t index) {
  PageSpot spot;
  BXErrorCode code = attempt([&] { spot = findByIndex(root, index); });
  if (code == err::badPageTree) {
    putInOrder(*PDDocFromKelDoc(KelObjGetDoc(root)), root);
    spot = findByIndex(root, index);
  } else if (code) {
    BXRaise(code);
  }
  return spot;
}

KelObj PDPageTreeFindPageObj(KelObj root, int32_t index) {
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

namespace {

/* The pages before this one, from its Parent up to the root; -1 when it does not hang there. */
int32_t countPagesBefore(KelObj page, KelObj root) {
  int64_t before = 0;
  KelObj node = page;
  HashSet<int32_t> seen;
  while (!same(node, root)) {
    KelObj parent = KelDictGet(node, atoms::Parent);
    if (!isDict(parent)) return -1;
    require(!KelObjIsIndirect(parent) || seen.insert(KelObjGetID(parent)).second, err::badPageTree);
    KelObj kids = kidsOf(parent);
    bool flat = isFlat(kids, PDPageTreeNodeCount(parent));
    int32_t i = 0, n = length(kids);
    for (; i < n && !same(KelArrayGet(kids, i), node); ++i)
      before += flat ? 1 : PDPageTreeNodeCount(KelArrayGet(kids, i));
    require(i < n && before <= INT32_MAX, err::badPageTree);
    node = parent;
  }
  return static_cast<int32_t>(before);
}

/* Whether the Parent entries of a document's pages were put right. */
struct ParentsChecked : DocumentPart {
  bool done = false;
};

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
  static const char key = 0;
  bool& checked = documentPart<ParentsChecked>(*doc, &key).done;
  if (checked) {
    require(!code, code);
    return -1;
  }
  putInOrder(*doc, doc->pagesRoot);
  checked = true;
  return countPagesBefore(page, doc->pagesRoot);
}

/* ---- Changing the tree ---- */

namespace {

/* A node with the same attributes and no kids of its own. */
KelObj copyWithoutKids(KelObj node, KelDoc doc) {
  KelObj copy = KelNewDict(doc, true, 0);
  struct Target {
    KelObj copy;
    KelDoc doc;
  } target = {copy, doc};
  KelObjEnum(
      node,
      [](KelObj key, KelObj value, void* data) -> BXBool {
        BXAtom name = KelNameValue(key);
        if (name == atoms::Kids || name == atoms::Count || name == atoms::Parent) return true;
        auto& to = *static_cast<Target*>(data);
        KelDictPut(to.copy, name, KelObjIsIndirect(value) ? value : KelObjCopy(value, to.doc, false));
        return true;
      },
      &target);
  return copy;
}

/* Moves kids [first, last) of a node into a new one beside it, which takes over their pages. */
KelObj moveKids(KelObj node, int32_t first, int32_t last, KelDoc doc) {
  KelObj kids = kidsOf(node);
  KelObj fresh = copyWithoutKids(node, doc);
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
  int32_t end; /* the number of pages up to the end of this node */
};

/* A full root gets two kids and stays; any other node gives its later kids to a new one behind it. */
Place splitFullNode(Place place, KelObj parent, int32_t target, KelDoc doc) {
  KelObj node = place.node;
  int32_t n = length(kidsOf(node));
  if (n < fullNode) return place;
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
  int32_t total = PDPageTreeCountWithRepair(root);
  int32_t target = insertAfter < 0 ? 0 : insertAfter < total ? insertAfter + 1 : total;
  Place place = {root, 0, total};
  Vector<KelObj> path;
  for (;;) {
    place = splitFullNode(place, path.empty() ? KelNewNull() : path.back(), target, doc);
    path.push_back(place.node);
    KelObj kids = kidsOf(place.node);
    if (KelObjGetType(kids) != KelTypeArray) {
      KelDictPut(place.node, atoms::Kids, KelNewArray(doc, false, 1));
      kids = kidsOf(place.node);
    }
    int32_t i = length(kids), start = place.end;
    KelObj kid = {};
    while (i > 0) {
      kid = KelArrayGet(kids, --i);
      start -= PDPageTreeNodeCount(kid);
      if (start <= target) break;
    }
    if (length(kids) == 0 || PDPageTreeIsLeaf(kid)) {
      KelArrayInsert(kids, length(kids) == 0 ? 0 : target > start ? i + 1 : i, page);
      break;
    }
    place = {kid, i, start + PDPageTreeNodeCount(kid)};
  }
  setParent(page, place.node);
  for (KelObj node : path) setInteger(node, atoms::Count, PDPageTreeNodeCount(node) + 1);
}

void PDPageTreeRemove(const PageSpot& spot) {
  int32_t position = spot.position;
  for (size_t depth = spot.nodes.size(); depth-- > 0;) {
    KelObj node = spot.nodes[depth];
    if (position >= 0) KelArrayRemoveNth(kidsOf(node), position);
    int32_t count = std::max(0, PDPageTreeNodeCount(node) - 1);
    setInteger(node, atoms::Count, count);
    position = -1;
    if (count == 0 && depth > 0) { /* an empty node goes too, but never the root */
      KelObj siblings = kidsOf(spot.nodes[depth - 1]);
      for (int32_t i = length(siblings); i-- > 0;) {
        if (same(KelArrayGet(siblings, i), node)) position = i;
      }
    }
  }
}

HashMap<int32_t, int32_t> PDPageTreeUses(KelObj root) {
  HashMap<int32_t, int32_t> uses;
  Vector<KelObj> stack = {root};
  HashSet<int32_t> seen;
  while (!stack.empty()) {
    KelObj node = stack.back();
    stack.pop_back();
    if (KelObjIsIndirect(node) && !seen.insert(KelObjGetID(node)).second) continue;
    KelObj kids = kidsOf(node);
    bool flat = isFlat(kids, PDPageTreeNodeCount(node));
    for (int32_t i = 0, n = length(kids); i < n; ++i) {
      KelObj kid = KelArrayGet(kids, i);
      if (flat || PDPageTreeIsLeaf(kid)) {
        if (KelObjIsIndirect(kid)) ++uses[KelObjGetID(kid)];
      } else {
        stack.push_back(kid);
      }
    }
  }
  return uses;
}

}  // namespace tovk
