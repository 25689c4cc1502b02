/* Reading the structure tree: decoding a kid, and walking down the K entries or up the P entries.
 *
 * A file may link elements in cycles and to any depth. So the walks use no recursion, visit each element
 * once, and skip what cannot be read. */
#pragma once

#include <functional>

#include "document/structure/checks.h"
#include "objects/walks/guarded_walks.h"

namespace tovk {

enum class KidKind { unreadable, element, markedContent, object };

/* One value of a K entry, whichever of its four forms it has. */
struct StructKid {
  KidKind kind = KidKind::unreadable;
  KelObj value = {};       /* as stored: an element, an MCID, an MCR or an OBJR */
  KelObj page = {};        /* its own Pg, else the inherited one; the null object when there is neither */
  int32_t mcid = -1;       /* only for KidKind::markedContent */
  KelObj stream = {};      /* Stm; the null object for the page's own content */
  KelObj streamOwner = {}; /* StmOwn */
  KelObj object = {};      /* Obj of an OBJR */

  /* Returns the page or stream whose content holds the MCID. */
  KelObj content() const { return isNull(stream) ? page : stream; }
  bool isLeaf() const { return kind == KidKind::markedContent || kind == KidKind::object; }
};

/* Decodes one value of a K entry. A damaged object gives KidKind::unreadable. */
StructKid readKid(KelObj value, KelObj inheritedPage);

/* The Pg of an element or of its nearest ancestor that has one; else the null object. */
KelObj PDSElementGetPage(KelObj element);

/* Remembers the results of PDSElementGetPage, for code that asks about many elements of an unchanging tree.
 * Without it, each question about a deep tree would climb to the root again. */
class ElementPages {
 public:
  KelObj pageOf(KelObj element);

 private:
  HashMap<uint64_t, KelObj> pages_; /* keyed by the element's identity */
};

/* Counts the kids of the root or an element. A single value that cannot be a kid counts as none. */
int32_t PDSNodeGetNumKids(KelObj node);
/* Returns the kid at `index`. Only marked-content and object kids get an inherited `page`. Raises
 * badStructure for an index out of range and for an unreadable kid. */
StructKid PDSElementGetKidInternal(KelObj node, int32_t index);
/* The index of the node's first kid that `test` accepts, or -1. */
int32_t findKid(KelObj node, const std::function<bool(const StructKid&)>& test);

/* Where a visited kid is stored: at `index` in the K entry of `holder`. */
struct KidPlace {
  KelObj holder;
  int32_t index;
  size_t depth; /* 0 for the kids of the node where the walk began */
};
enum class WalkStep { enter, skip, stop }; /* enter and skip differ only for elements */
using KidVisitor = std::function<WalkStep(const StructKid&, const KidPlace&)>;

/* Visits all kids below the root or an element in reading order, an element before its own kids. The visitor
 * must not add or remove kids. Returns false when it was stopped. */
bool walkKids(KelObj node, const KidVisitor& visit);
/* Like the walk above, for a caller that already has `page`, the result of PDSElementGetPage(node). */
bool walkKids(KelObj node, KelObj page, const KidVisitor& visit);

/* Returns the first node that `test` accepts, trying `element` and then its ancestors, but not the tree
 * root. Returns the null object if there is none. */
template <class Test>
KelObj findUpward(KelObj element, Test&& test) {
  const KelObj found =
      findAlong(element, atoms::P, [&](KelObj node) { return isStructTreeRoot(node) || test(node); });
  return isStructTreeRoot(found) ? kelNullObj : found;
}

}  // namespace tovk
