#include "document/trees.h"

#include <algorithm>
#include <string_view>

#include "document/catalog.h"
#include "document/document.h"
#include "objects/array.h"
#include "objects/entries.h"
#include "objects/error_codes.h"
#include "objects/lifetime.h"
#include "objects/strings.h"
#include "objects/walks/guarded_walks.h"
#include "support/notifications.h"

namespace tovk {
namespace {

/* A leaf with more pairs, or a node with more kids, is split in two. */
constexpr int32_t fullNode = 64;

/* A key of either kind: the bytes of a string, or an integer. */
struct Key {
  bool isName = false;
  int64_t number = 0;
  String name;

  explicit Key(int64_t value) : number(value) {}
  Key(const char* bytes, int32_t length) : isName(true), name(bytes, std::max(0, length)) {}
  explicit Key(KelObj obj) : isName(!isInteger(obj)) {
    if (isName)
      name = KelStringValueAsView(obj);
    else
      number = KelInteger64Value(obj);
  }
  auto operator<=>(const Key& other) const {
    return isName ? std::string_view(name) <=> std::string_view(other.name) : number <=> other.number;
  }
  BXAtom pairsName() const { return isName ? atoms::Names : atoms::Nums; }
  bool fits(KelObj obj) const { return KelObjGetType(obj) == (isName ? KelTypeString : KelTypeInteger); }
  /* Compares with a key object of the tree, without copying it. Unordered if that key is of another type. */
  std::partial_ordering compare(KelObj obj) const {
    if (!fits(obj)) return std::partial_ordering::unordered;
    return isName ? std::string_view(name) <=> KelStringValueAsView(obj) : number <=> KelInteger64Value(obj);
  }
};

int32_t pairCount(KelObj pairs) { return lengthOf(pairs) / 2; }

/* Where a key lies in relation to the Limits of a node. */
enum class Side { below, inside, above, unknown };

Side limitsSide(KelObj node, const Key& key) {
  const KelObj limits = isDict(node) ? KelDictGet(node, atoms::Limits) : KelNewNull();
  if (lengthOf(limits) < 2) return Side::unknown;
  const std::partial_ordering toLow = key.compare(KelArrayGet(limits, 0));
  const KelObj high = KelArrayGet(limits, 1);
  const std::partial_ordering toHigh = key.compare(high);
  if (toLow == std::partial_ordering::unordered || toHigh == std::partial_ordering::unordered)
    return Side::unknown;
  if (toLow >= 0 && toHigh <= 0) return Side::inside;
  if (Key(high).compare(KelArrayGet(limits, 0)) < 0) return Side::unknown;
  return toLow < 0 ? Side::below : Side::above;
}

struct KidSearch {
  Side side;     /* unknown: a kid has no usable Limits, so all must be tried */
  int32_t index; /* The kid whose Limits hold the key; else the last kid before the key, or 0. */
};

KidSearch searchKids(KelObj kids, const Key& key) {
  int32_t low = 0, high = lengthOf(kids) - 1;
  while (low <= high) {
    const int32_t middle = low + (high - low) / 2;
    const Side side = limitsSide(KelArrayGet(kids, middle), key);
    if (side == Side::inside || side == Side::unknown) return {side, middle};
    if (side == Side::below)
      high = middle - 1;
    else
      low = middle + 1;
  }
  return {low > 0 ? Side::above : Side::below, std::max(high, 0)};
}

/* The index of the pair before which `key` belongs in a sorted leaf. */
int32_t placeFor(KelObj pairs, const Key& key) {
  int32_t low = 0, high = pairCount(pairs);
  while (low < high) {
    const int32_t middle = low + (high - low) / 2;
    if (key.compare(KelArrayGet(pairs, 2 * middle)) > 0)
      low = middle + 1;
    else
      high = middle;
  }
  return low;
}

/* The index of the key-value pair for `key` in a leaf's Names or Nums array, or -1. Some programs put all
 * names into one leaf, so a binary search comes first; others do not sort them, hence the linear one. */
int32_t pairFor(KelObj pairs, const Key& key) {
  const int32_t count = pairCount(pairs), place = placeFor(pairs, key);
  if (place < count && key.compare(KelArrayGet(pairs, 2 * place)) == 0) return place;
  for (int32_t i = 0; i < count; ++i)
    if (key.compare(KelArrayGet(pairs, 2 * i)) == 0) return i;
  return -1;
}

/* One step of a path from the root to a leaf: a node and its index in its parent's Kids. */
struct Step {
  KelObj node;
  int32_t index;
};
using Path = Vector<Step>;

/* The path to the leaf that holds a key, and the index of its pair there; -1 if the key is not in the
 * tree. */
struct Found {
  Path path;
  int32_t pair = -1;
};

enum class Where { byLimits, everywhere };

Found search(KelObj root, const Key& key, Where where) {
  struct Open {
    Step step;
    size_t depth;
  };
  Vector<Open> stack = {{{root, 0}, 0}};
  Visited visited;
  Found found;
  while (!stack.empty()) {
    const Open open = stack.back();
    KelObj node = open.step.node;
    stack.pop_back();
    if (!isDict(node) || !visited.first(node)) continue;
    found.path.resize(open.depth);
    found.path.push_back(open.step);
    found.pair = pairFor(arrayOf(node, key.pairsName()), key);
    if (found.pair >= 0) return found;
    KelObj kids = arrayOf(node, atoms::Kids);
    const KidSearch kid = where == Where::everywhere ? KidSearch{Side::unknown, 0} : searchKids(kids, key);
    if (kid.side == Side::inside) {
      stack.push_back({{KelArrayGet(kids, kid.index), kid.index}, open.depth + 1});
    } else if (kid.side == Side::unknown) {
      for (int32_t i = lengthOf(kids); i-- > 0;) {
        const Side side = where == Where::everywhere ? Side::unknown : limitsSide(KelArrayGet(kids, i), key);
        if (side == Side::inside || side == Side::unknown)
          stack.push_back({{KelArrayGet(kids, i), i}, open.depth + 1});
      }
    }
  }
  return found;
}

Path searchPath(KelObj root, const Key& key);

/* Some files sort their names as a dictionary does. Limits then lead astray. */
Found find(KelObj root, const Key& key) {
  Found found = search(root, key, Where::byLimits);
  const bool usesLimits = lengthOf(arrayOf(root, atoms::Kids)) > 0;
  if (found.pair < 0 && usesLimits && searchPath(root, key).empty())
    found = search(root, key, Where::everywhere);
  return found;
}

bool PDTreeLookup(KelObj root, const Key& key, KelObj* value) {
  const Found found = find(root, key);
  if (found.pair < 0) return false;
  if (value) *value = KelArrayGet(arrayOf(found.path.back().node, key.pairsName()), 2 * found.pair + 1);
  return true;
}

/* ---- Changing ---- */

/* Compares two key objects of the tree. Unordered unless both are of the same type as `kind`. */
std::partial_ordering compareKeys(KelObj a, KelObj b, const Key& kind) {
  if (!kind.fits(a) || !kind.fits(b)) return std::partial_ordering::unordered;
  return kind.isName ? KelStringValueAsView(a) <=> KelStringValueAsView(b)
                     : KelInteger64Value(a) <=> KelInteger64Value(b);
}

bool isSorted(KelObj pairs, const Key& kind) {
  for (int32_t i = 0, count = pairCount(pairs); i < count; ++i)
    if (!(compareKeys(KelArrayGet(pairs, 2 * std::max(i - 1, 0)), KelArrayGet(pairs, 2 * i), kind) <= 0))
      return false;
  return true;
}

/* The first or last key of a node whose pairs are sorted, or whose kids have Limits. The null object when
 * there is none, and for a node with both pairs and kids. */
KelObj endKey(KelObj node, const Key& kind, bool last) {
  const KelObj kids = arrayOf(node, atoms::Kids), pairs = arrayOf(node, kind.pairsName());
  if (const int32_t count = lengthOf(kids)) {
    const KelObj limits = arrayOf(KelArrayGet(kids, last ? count - 1 : 0), atoms::Limits);
    return isNull(limits) || pairCount(pairs) ? kelNullObj : KelArrayGet(limits, last ? 1 : 0);
  }
  const int32_t count = pairCount(pairs);
  return count ? KelArrayGet(pairs, last ? 2 * count - 2 : 0) : kelNullObj;
}

/* Most insertions leave the Limits as they are. A key that is replaced is destroyed, since a document that
 * gets thousands of names would hold as many strings that nothing refers to. */
void setLimits(KelObj node, KelObj first, KelObj last, const Key& kind) {
  const KelObj ends[] = {first, last};
  KelObj limits = KelDictGet(node, atoms::Limits);
  if (limits.indirect || lengthOf(limits) != 2) {
    limits = KelNewArray(KelObjGetDoc(node), false, 2);
    KelDictPut(node, atoms::Limits, limits);
  }
  for (int32_t i = 0; i < 2; ++i) {
    const KelObj old = KelArrayGet(limits, i);
    if (compareKeys(old, ends[i], kind) == 0) continue;
    KelArrayPut(limits, i, storable(ends[i]));
    if (!old.indirect) KelObjDestroyUnacquired(old, true);
  }
}

/* Takes the Limits of a node from its content. */
void writeLimits(KelObj node, const Key& kind) {
  const KelObj first = endKey(node, kind, false), last = endKey(node, kind, true);
  if (isNull(first) || isNull(last)) return KelDictRemove(node, atoms::Limits);
  setLimits(node, first, last, kind);
}

/* Widens the Limits of a node to hold `keyObj`. */
void widenLimits(KelObj node, KelObj keyObj, const Key& kind) {
  const KelObj limits = KelDictGet(node, atoms::Limits), low = KelArrayGet(limits, 0),
               high = KelArrayGet(limits, 1);
  setLimits(node, compareKeys(keyObj, low, kind) < 0 ? keyObj : low,
            compareKeys(keyObj, high, kind) > 0 ? keyObj : high, kind);
}

/* Whether the Limits of the kids from `first` to `end` ascend. */
bool limitsAscend(KelObj kids, int32_t first, int32_t end, const Key& kind) {
  KelObj below = kelNullObj;
  for (int32_t i = first; i < end; ++i) {
    const KelObj limits = arrayOf(KelArrayGet(kids, i), atoms::Limits);
    if (lengthOf(limits) < 2) return false;
    const KelObj low = KelArrayGet(limits, 0), high = KelArrayGet(limits, 1);
    if (!(compareKeys(low, high, kind) <= 0) || (i > first && !(compareKeys(below, low, kind) < 0)))
      return false;
    below = high;
  }
  return true;
}

bool isInOrder(KelObj node, const Key& kind) {
  const KelObj kids = arrayOf(node, atoms::Kids);
  return isSorted(arrayOf(node, kind.pairsName()), kind) && limitsAscend(kids, 0, lengthOf(kids), kind);
}

bool isBetweenNeighbors(KelObj kids, int32_t kid, const Key& kind) {
  return limitsAscend(kids, std::max(kid - 1, 0), std::min(kid + 2, lengthOf(kids)), kind);
}

/* Whether the keys of a node lie within its Limits. */
bool keepsLimits(KelObj node, const Key& kind) {
  const KelObj first = endKey(node, kind, false), last = endKey(node, kind, true);
  return kind.fits(first) && kind.fits(last) && limitsSide(node, Key(first)) == Side::inside &&
         limitsSide(node, Key(last)) == Side::inside;
}

/* The path that look-ups of a key take, down to the leaf where it belongs. If only the Limits on this path
 * are widened to hold the key, every other key is found as before. Empty if that cannot be promised. */
Path searchPath(KelObj root, const Key& key) {
  Path path = {{root, 0}};
  Visited visited;
  for (;;) {
    const KelObj node = path.back().node;
    if (!isDict(node) || !visited.first(node)) return {};
    const KelObj kids = arrayOf(node, atoms::Kids), pairs = arrayOf(node, key.pairsName());
    if (lengthOf(kids) == 0) return isSorted(pairs, key) ? path : Path();
    const KidSearch kid = searchKids(kids, key);
    if (pairCount(pairs) || kid.side == Side::unknown) return {};
    if (!isBetweenNeighbors(kids, kid.index, key)) return {};
    path.push_back({KelArrayGet(kids, kid.index), kid.index});
  }
}

/* The nodes of a tree, parents before their kids. */
Vector<KelObj> nodesOf(KelObj root) {
  Vector<KelObj> nodes;
  walkTree(root, [&](KelObj node, Vector<KelObj>& kids) {
    nodes.push_back(node);
    for (KelObj kid : elementsOf(arrayOf(node, atoms::Kids)))
      if (isDict(kid)) kids.push_back(kid);
    return true;
  });
  return nodes;
}

/* Gives a tree new nodes in which each key can be found. Files have trees without Limits, with wrong ones, or
 * with keys out of order. Of pairs with the same key the first stays. */
void rebuild(KelObj root, const Key& kind) {
  struct Place {
    KelObj pairs;
    int32_t index;
  };
  Map<Key, Place> places;
  const auto forEachPair = [&](auto&& visit) {
    for (KelObj node : nodesOf(root)) {
      const KelObj pairs = arrayOf(node, kind.pairsName());
      for (int32_t i = 0, count = pairCount(pairs); i < count; ++i) visit(pairs, 2 * i);
    }
  };
  forEachPair([&](KelObj pairs, int32_t index) {
    if (const KelObj key = KelArrayGet(pairs, index); kind.fits(key))
      places.emplace(key, Place{pairs, index});
  });
  Vector<DictEntry> sorted;
  for (const auto& [key, old] : places)
    sorted.push_back({KelArrayGet(old.pairs, old.index), KelArrayGet(old.pairs, old.index + 1)});
  PDTreeFill(root, kind.pairsName(), sorted);

  /* Clients may hold the direct values: the new nodes get these, and the old nodes their copies. */
  auto next = places.begin();
  forEachPair([&](KelObj pairs, int32_t index) {
    const Place& old = (next++)->second;
    const KelObj value = KelArrayGet(old.pairs, old.index + 1), copy = KelArrayGet(pairs, index + 1);
    if (isNull(KelObjGetContainer(value))) return;
    KelArrayPut(old.pairs, old.index + 1, kelNullObj);
    KelArrayPut(pairs, index + 1, value);
    KelArrayPut(old.pairs, old.index + 1, copy);
  });
}

/* Moves the elements of the node's array `arrayName`, from index `first` on, into a new node. Returns the
 * new node. */
KelObj splitOff(KelObj node, BXAtom arrayName, int32_t first) {
  KelDoc doc = KelObjGetDoc(node);
  KelObj from = arrayOf(node, arrayName);
  KelObj fresh = KelNewDict(doc, true, 0), to = KelNewArray(doc, false, lengthOf(from) - first);
  KelDictPut(fresh, arrayName, to);
  Vector<KelObj> moved;
  for (int32_t i = first, n = lengthOf(from); i < n; ++i) moved.push_back(KelArrayGet(from, i));
  for (int32_t i = lengthOf(from); i-- > first;) KelArrayRemoveNth(from, i);
  for (KelObj element : moved) KelArrayInsert(to, lengthOf(to), element);
  return fresh;
}

/* Undoes splitOff. Needs no memory, since the array that the elements came from still has room for them. */
void rejoin(KelObj to, KelObj from) {
  const int32_t end = lengthOf(to);
  for (int32_t i = lengthOf(from); i-- > 0;) {
    const KelObj element = KelArrayGet(from, i);
    KelArrayRemoveNth(from, i);
    KelArrayInsert(to, end, element);
  }
}

/* Splits the leaf of `path` if it is too large, and then each ancestor that becomes too large. If that fails,
 * the tree is whole, but has a large node. */
void splitFull(Path& path, const Key& kind) {
  for (size_t level = path.size(); level-- > 0;) {
    KelObj node = path[level].node;
    bool isLeaf = lengthOf(arrayOf(node, atoms::Kids)) == 0;
    BXAtom name = isLeaf ? kind.pairsName() : atoms::Kids;
    const KelObj content = arrayOf(node, name);
    int32_t unit = isLeaf ? 2 : 1, count = lengthOf(content) / unit;
    if (count <= fullNode) return;
    KelObj later = splitOff(node, name, count / 2 * unit);
    auto rejoinLater = onFailure([&] { rejoin(content, arrayOf(later, name)); });
    writeLimits(later, kind);
    if (level > 0) {
      KelArrayInsert(arrayOf(path[level - 1].node, atoms::Kids), path[level].index + 1, later);
      rejoinLater.dismiss();
      writeLimits(node, kind); /* now, since the parent's Limits are taken from these when it is split too */
      continue;
    }
    /* The root must remain the same object, so both halves become its kids. */
    KelObj earlier = splitOff(node, name, 0);
    const auto rejoinEarlier = onFailure([&] { rejoin(content, arrayOf(earlier, name)); });
    writeLimits(earlier, kind);
    KelObj kids = KelNewArray(KelObjGetDoc(node), false, 2);
    KelArrayPut(kids, 0, earlier);
    KelArrayPut(kids, 1, later);
    KelDictPut(node, atoms::Kids, kids);
    if (isLeaf) KelDictRemove(node, name);
  }
}

/* Gives the key a new value. Returns false if no search finds the key. */
bool replace(KelObj root, const Key& key, KelObj value) {
  const Found found = search(root, key, Where::byLimits);
  if (found.pair < 0) return false;
  KelArrayPut(arrayOf(found.path.back().node, key.pairsName()), 2 * found.pair + 1, value);
  return true;
}

void put(KelObj root, const Key& key, KelObj keyObj, KelObj value) {
  require(isDict(root));
  if (replace(root, key, value)) return;
  Path path = searchPath(root, key);
  const auto canBeSplit = [&](const Step& step) {
    return isInOrder(step.node, key) && (&step == &path.front() || keepsLimits(step.node, key));
  };
  const auto isFull = [&] { return pairCount(arrayOf(path.back().node, key.pairsName())) >= fullNode; };
  if (path.empty() || (isFull() && !std::all_of(path.begin(), path.end(), canBeSplit))) {
    rebuild(root, key);
    if (replace(root, key, value)) return; /* the key was out of order */
    path = searchPath(root, key);
  }
  KelObj leaf = path.back().node;
  KelObj pairs = arrayOf(leaf, key.pairsName());
  if (isNull(pairs)) {
    KelDictRemove(leaf, atoms::Kids);
    KelDictPut(leaf, key.pairsName(), KelNewArray(KelObjGetDoc(root), false, 2));
    pairs = arrayOf(leaf, key.pairsName());
  }
  const int32_t place = placeFor(pairs, key);
  KelArrayInsert(pairs, 2 * place, keyObj);
  {
    const auto removeKey = onFailure([&] { KelArrayRemoveNth(pairs, 2 * place); });
    KelArrayInsert(pairs, 2 * place + 1, value);
  }
  for (size_t level = 1; level < path.size(); ++level) widenLimits(path[level].node, keyObj, key);
  splitFull(path, key);
}

bool isEmpty(KelObj node, const Key& kind) {
  return pairCount(arrayOf(node, kind.pairsName())) == 0 && lengthOf(arrayOf(node, atoms::Kids)) == 0;
}

/* Whether the leaf where `key` was found is sorted, and the Limits above it hold what is below them and
 * nothing else. */
bool isOrderly(const Found& found, const Key& key) {
  const Path& path = found.path;
  const KelObj pairs = arrayOf(path.back().node, key.pairsName());
  /* Some files have all their names in the root. To look at each would be slow, so it counts as sorted if a
   * binary search finds the key. */
  if (path.size() == 1) return placeFor(pairs, key) == found.pair;
  for (size_t level = path.size(); level-- > 1;) {
    const KelObj siblings = arrayOf(path[level - 1].node, atoms::Kids);
    if (!isBetweenNeighbors(siblings, path[level].index, key) || !keepsLimits(path[level].node, key))
      return false;
  }
  return isSorted(pairs, key);
}

void PDTreeRemove(KelObj root, const Key& key) {
  require(isDict(root));
  Found found = find(root, key);
  if (found.pair < 0) return;
  if (!isOrderly(found, key)) {
    rebuild(root, key);
    found = find(root, key);
  }
  const Path& path = found.path;
  const KelObj pairs = arrayOf(path.back().node, key.pairsName());
  KelArrayRemoveNth(pairs, 2 * found.pair + 1);
  KelArrayRemoveNth(pairs, 2 * found.pair);
  for (size_t level = path.size(); level-- > 1;) {
    if (isEmpty(path[level].node, key))
      KelArrayRemoveNth(arrayOf(path[level - 1].node, atoms::Kids), path[level].index);
    else
      writeLimits(path[level].node, key);
  }
}

}  // namespace

void PDTreeFill(KelObj tree, BXAtom pairsName, std::span<const DictEntry> pairs) {
  constexpr size_t perNode = fullNode * 3 / 4; /* pairs of a leaf, or kids of another node */
  const KelDoc doc = KelObjGetDoc(tree);
  const KelObj content = KelNewArray(doc, false, perNode);
  if (pairs.size() <= perNode) {
    for (const DictEntry& pair : pairs)
      for (KelObj element : {pair.key, pair.value}) append(content, storable(element));
    KelDictPut(tree, pairsName, content);
    return KelDictRemove(tree, atoms::Kids);
  }
  size_t perKid = perNode;
  while (perKid * perNode < pairs.size()) perKid *= perNode;
  while (!pairs.empty()) {
    const auto below = pairs.first(std::min(perKid, pairs.size()));
    const KelObj kid = KelNewDict(doc, true, 0), limits = KelNewArray(doc, false, 2);
    PDTreeFill(kid, pairsName, below);
    for (const DictEntry& end : {below.front(), below.back()}) append(limits, storable(end.key));
    KelDictPut(kid, atoms::Limits, limits);
    append(content, kid);
    pairs = pairs.subspan(below.size());
  }
  KelDictPut(tree, atoms::Kids, content);
  KelDictRemove(tree, pairsName);
}

bool PDNumTreeRenumber(KelObj tree, const HashMap<int32_t, DictEntry>& kept) {
  const Vector<KelObj> nodes = nodesOf(tree);
  const auto keyAt = [](KelObj pairs, int32_t pair) {
    return asInteger(KelArrayGet(pairs, 2 * pair)).value_or(-1);
  };
  int32_t last = -1;
  for (KelObj node : nodes) {
    const KelObj pairs = arrayOf(node, atoms::Nums);
    for (int32_t pair = 0, count = pairCount(pairs); pair < count; ++pair) {
      const int32_t key = keyAt(pairs, pair);
      if (key <= last) return false;
      last = key;
    }
  }
  /* Kids first, since a node's Limits come from them. */
  const Key kind(0);
  for (size_t i = nodes.size(); i-- > 0;) {
    const KelObj pairs = arrayOf(nodes[i], atoms::Nums), kids = arrayOf(nodes[i], atoms::Kids);
    Vector<int32_t> gone, emptied;
    for (int32_t pair = 0, count = pairCount(pairs); pair < count; ++pair) {
      const auto found = kept.find(keyAt(pairs, pair));
      if (found == kept.end()) {
        gone.insert(gone.end(), {2 * pair, 2 * pair + 1});
      } else {
        KelArrayPut(pairs, 2 * pair, found->second.key);
        KelArrayPut(pairs, 2 * pair + 1, found->second.value);
      }
    }
    removeElements(pairs, gone);
    for (int32_t kid = 0, count = lengthOf(kids); kid < count; ++kid)
      if (isEmpty(KelArrayGet(kids, kid), kind)) emptied.push_back(kid);
    removeElements(kids, emptied);
    if (i > 0) writeLimits(nodes[i], kind);
  }
  return true;
}

bool PDTreeEnum(KelObj tree, PDTreeEnumProc procedure, void* clientData) {
  Vector<KelObj> stack = {tree};
  Visited visited;
  while (!stack.empty()) {
    KelObj node = stack.back();
    stack.pop_back();
    if (!isDict(node) || !visited.first(node)) continue;
    /* The kids come first and the pairs are copied, since `procedure` may remove pairs. That can give the
     * node new kids, with the same pairs. */
    const KelObj kids = arrayOf(node, atoms::Kids);
    for (int32_t i = lengthOf(kids); i-- > 0;) stack.push_back(KelArrayGet(kids, i));
    for (BXAtom name : {atoms::Names, atoms::Nums}) {
      Vector<KelObj> pairs;
      for (KelObj element : elementsOf(arrayOf(node, name))) pairs.push_back(element);
      for (size_t i = 0; i + 1 < pairs.size(); i += 2) {
        if (!procedure(pairs[i], pairs[i + 1], clientData)) return false;
      }
    }
  }
  return true;
}

Vector<DictEntry> treeEntries(KelObj tree) {
  Vector<DictEntry> entries;
  const auto collect = [](KelObj key, KelObj value, void* into) -> BXBool {
    static_cast<Vector<DictEntry>*>(into)->push_back({key, value});
    return true;
  };
  PDTreeEnum(tree, collect, &entries);
  return entries;
}

namespace {

/* The Names dictionary of the catalog; the null object when there is none. */
KelObj namesDict(PDDocRec& doc) { return dictOf(doc.catalog, atoms::Names); }

/* Calls `tell` with a temporary string object for the key, to notify listeners. */
template <class F>
void withKeyObject(KelObj tree, const char* key, int32_t length, F tell) {
  KelObj string = KelNewString(KelObjGetDoc(tree), false, key, length);
  tell(string);
  KelObjDestroy(string);
}

}  // namespace
}  // namespace tovk

using namespace tovk;

/* ---- Name trees ---- */

PDNameTree PDNameTreeNew(PDDoc doc) {
  return edge([&] { return PDDocNewIndirectDict(doc); });
}

PDNameTree PDNameTreeFromKelObj(KelObj obj) { return obj; }
KelObj PDNameTreeGetKelObj(PDNameTree tree) { return tree; }

BXBool PDNameTreeIsValid(PDNameTree tree) {
  return edge([&] { return BXBool{isDict(tree)}; });
}

BXBool PDNameTreeEqual(PDNameTree a, PDNameTree b) { return KelObjEqual(a, b); }

BXBool PDNameTreeGet(PDNameTree tree, const char* key, int32_t length, KelObj* value) {
  return edge([&] {
    require(key || length <= 0);
    return BXBool{isDict(tree) && PDTreeLookup(tree, Key(key, length), value)};
  });
}

void PDNameTreePut(PDNameTree tree, KelObj key, KelObj value) {
  edge([&] {
    int32_t length;
    const char* bytes = KelStringValue(key, &length);
    put(tree, Key(bytes, length), key, value);
    BXNotifyNameTreeNameAdded(tree, key, value);
  });
}

void PDNameTreeRemove(PDNameTree tree, const char* key, int32_t length) {
  edge([&] {
    require(isDict(tree) && (key || length <= 0));
    if (!PDTreeLookup(tree, Key(key, length), nullptr)) return;
    withKeyObject(tree, key, length, [&](KelObj name) {
      BXNotifyNameTreeRemove(tree, name);
      PDTreeRemove(tree, Key(key, length));
      BXNotifyNameTreeNameRemoved(tree, name);
    });
  });
}

BXBool PDNameTreeEnum(PDNameTree tree, PDTreeEnumProc procedure, void* clientData) {
  return edge([&] {
    require(procedure);
    return BXBool{PDTreeEnum(tree, procedure, clientData)};
  });
}

void PDNameTreeNotifyNameAdded(PDNameTree tree, KelObj key, KelObj value) {
  edge([&] { BXNotifyNameTreeNameAdded(tree, key, value); });
}

void PDNameTreeNotifyNameRemoved(PDNameTree tree, KelObj key) {
  edge([&] { BXNotifyNameTreeNameRemoved(tree, key); });
}

PDNameTree PDDocGetNameTree(PDDoc doc, BXAtom name) {
  return edge([&] {
    KelObj names = namesDict(checked(doc));
    return isDict(names) ? KelDictGet(names, name) : KelNewNull();
  });
}

PDNameTree PDDocCreateNameTree(PDDoc doc, BXAtom name) {
  return edge([&] {
    PDDocRec& it = checked(doc);
    KelObj tree = PDDocGetNameTree(doc, name);
    if (isDict(tree)) return tree;
    if (!isDict(namesDict(it))) KelDictPut(it.catalog, atoms::Names, KelNewDict(it.kel, true, 0));
    tree = PDNameTreeNew(doc);
    KelDictPut(namesDict(it), name, tree);
    return tree;
  });
}

void PDDocRemoveNameTree(PDDoc doc, BXAtom name) {
  edge([&] {
    KelObj names = namesDict(checked(doc));
    if (isDict(names)) KelDictRemove(names, name);
  });
}

/* ---- Number trees ---- */

PDNumTree PDNumTreeNew(PDDoc doc) { return PDNameTreeNew(doc); }
PDNumTree PDNumTreeFromKelObj(KelObj obj) { return obj; }
KelObj PDNumTreeGetKelObj(PDNumTree tree) { return tree; }
BXBool PDNumTreeIsValid(PDNumTree tree) { return PDNameTreeIsValid(tree); }
BXBool PDNumTreeEqual(PDNumTree a, PDNumTree b) { return KelObjEqual(a, b); }

BXBool PDNumTreeGet(PDNumTree tree, int32_t key, KelObj* value) {
  return edge([&] { return BXBool{isDict(tree) && PDTreeLookup(tree, Key(key), value)}; });
}

void PDNumTreePut(PDNumTree tree, int32_t key, KelObj value) {
  edge([&] {
    require(isDict(tree));
    put(tree, Key(key), KelNewInteger(KelObjGetDoc(tree), false, key), value);
    BXNotifyNumTreeNumAdded(tree, key, value);
  });
}

void PDNumTreeRemove(PDNumTree tree, int32_t key) {
  edge([&] {
    require(isDict(tree));
    if (!PDTreeLookup(tree, Key(key), nullptr)) return;
    PDTreeRemove(tree, Key(key));
    BXNotifyNumTreeNumRemoved(tree, key);
  });
}

BXBool PDNumTreeEnum(PDNumTree tree, PDTreeEnumProc procedure, void* clientData) {
  return PDNameTreeEnum(tree, procedure, clientData);
}
