/*
 * Turns the values of K entries into StructKid records and walks the tree that they form. Both the
 * single lookups and the full walk decode through readKid, which reports damage as an unreadable
 * kid instead of raising. A page is inherited: lookups find it by climbing P, while the walk hands
 * it down from holder to kid and so climbs only once, at its start. The walk keeps its own stack
 * and a set of visited identities, which is what lets it cope with deep or cyclic trees.
 */
#include "document/structure/kids.h"

#include "document/structure/values.h"

namespace tovk {
namespace {

/* Returns the Pg of a marked-content reference or any other kid; `inheritedPage` if it has none. */
KelObj PDSMCRGetPage(KelObj kid, KelObj inheritedPage) {
  const KelObj ownPage = dictOf(kid, atoms::Pg);
  return isNull(ownPage) ? inheritedPage : ownPage;
}

std::optional<int32_t> PDSMCRGetMCID(KelObj reference) { return asInteger(entryOf(reference, atoms::MCID)); }

StructKid readKidOrRaise(KelObj value, KelObj inheritedPage) {
  StructKid kid = {KidKind::unreadable, value, PDSMCRGetPage(value, inheritedPage)};
  const BXAtom type = nameOf(value, atoms::Type);
  // An MCR holds its MCID in an entry, while a plain integer is itself the MCID: a K value of 7
  // gives mcid 7.
  if (const auto mcid = type == atoms::MCR ? PDSMCRGetMCID(value) : asInteger(value)) {
    kid.kind = KidKind::markedContent;
    kid.mcid = *mcid;
    // StmOwn is read only along with a usable Stm. Otherwise the kid counts as content of the page
    // itself.
    if (isDictOrStream(entryOf(value, atoms::Stm))) {
      kid.stream = entryOf(value, atoms::Stm);
      kid.streamOwner = entryOf(value, atoms::StmOwn);
    }
  } else if (type == atoms::OBJR) {
    kid.kind = KidKind::object;
    kid.object = entryOf(value, atoms::Obj);
  } else if (isDict(value) && type != atoms::MCR) {
    // S is not required here. An MCR without an integer MCID also gets this far, and the type test
    // keeps it unreadable.
    kid.kind = KidKind::element;
  }
  return kid;
}

/* An element whose kids are being visited. */
struct OpenNode {
  KelObj node;
  KelObj kids; /* the node's K entry */
  KelObj page;
  int32_t count;
  int32_t next = 0;
};

}  // namespace

StructKid readKid(KelObj value, KelObj inheritedPage) {
  // This value stands if decoding raises, because the assignment below then never happens.
  StructKid kid = {KidKind::unreadable, value};
  unlessDamaged([&] { kid = readKidOrRaise(value, inheritedPage); });
  return kid;
}

KelObj PDSElementGetPage(KelObj element) {
  KelObj page = kelNullObj;
  unlessDamaged([&] {
    page =
        dictOf(findUpward(element, [](KelObj node) { return isDict(entryOf(node, atoms::Pg)); }), atoms::Pg);
  });
  return page;
}

KelObj ElementPages::pageOf(KelObj element) {
  KelObj page = kelNullObj;
  Vector<uint64_t> path;
  // Stops the climb at a node with a remembered result, even if that is the null object, or with
  // its own Pg. The nodes passed on the way have no Pg, so they all share the answer found at the
  // end.
  const auto knowsPage = [&](KelObj node) {
    const auto known = pages_.find(KelObjIdentity(node));
    page = known != pages_.end() ? known->second : dictOf(node, atoms::Pg);
    path.push_back(KelObjIdentity(node));
    return known != pages_.end() || !isNull(page);
  };
  unlessDamaged([&] { findUpward(element, knowsPage); });
  // Stores the answer for the whole path. If A lies under B and B under C, which has the Pg, a
  // later question about another kid of B stops at B.
  for (const uint64_t node : path) pages_.emplace(node, page);
  return page;
}

int32_t PDSNodeGetNumKids(KelObj node) {
  const KelObj kids = entryOf(node, atoms::K);
  // An array counts all its items, readable or not. Any other value gives 1 for a dictionary or an
  // integer, else 0.
  return isArray(kids) ? KelArrayLength(kids) : isDict(kids) || isInteger(kids);
}

StructKid PDSElementGetKidInternal(KelObj node, int32_t index) {
  StructKid kid = readKid(PDSDictGetNthValue(node, atoms::K, index), kelNullObj);
  require(kid.kind != KidKind::unreadable, err::badStructure);
  // The climb for an inherited page is made only for a leaf without its own Pg.
  if (kid.isLeaf() && isNull(kid.page)) kid.page = PDSElementGetPage(node);
  return kid;
}

int32_t findKid(KelObj node, const std::function<bool(const StructKid&)>& test) {
  const KelObj page = PDSElementGetPage(node);
  for (int32_t i = 0, count = PDSNodeGetNumKids(node); i < count; ++i) {
    if (test(readKid(PDSDictGetNthValue(node, atoms::K, i), page))) return i;
  }
  return -1;
}

bool walkKids(KelObj start, const KidVisitor& visit) {
  return walkKids(start, PDSElementGetPage(start), visit);
}

bool walkKids(KelObj start, KelObj startPage, const KidVisitor& visit) {
  /* The elements and K arrays visited so far. Direct elements are recorded too, since they can form a
   * cycle: a direct element's K may refer to the indirect array that contains the element. */
  HashSet<uint64_t> seen{KelObjIdentity(start)};
  auto isNew = [&](KelObj obj) { return seen.insert(KelObjIdentity(obj)).second; };
  Vector<OpenNode> stack;
  auto enter = [&](KelObj node, KelObj page) {
    unlessDamaged([&] {
      const KelObj kids = entryOf(node, atoms::K);
      // Only an indirect array is recorded here. A single element stored directly as K must not
      // be, or the loop below would take it for already visited and skip it.
      if (!kids.indirect || !isArray(kids) || isNew(kids))
        stack.push_back({node, kids, page, PDSNodeGetNumKids(node)});
    });
  };

  enter(start, startPage);
  while (!stack.empty()) {
    OpenNode& open = stack.back();
    if (open.next >= open.count) {
      stack.pop_back();
      continue;
    }
    // Advance before the visit: entering a kid pushes onto the stack, which may move its items and
    // leave `open` dangling.
    const int32_t index = open.next++;
    const StructKid kid = readKid(isArray(open.kids) ? KelArrayGet(open.kids, index) : open.kids, open.page);
    // Only elements are checked for repeats, so a leaf that is listed twice is visited twice.
    if (kid.kind == KidKind::unreadable || (kid.kind == KidKind::element && !isNew(kid.value))) continue;
    const WalkStep step = visit(kid, {open.node, index, stack.size() - 1});
    if (step == WalkStep::stop) return false;
    if (step == WalkStep::enter && kid.kind == KidKind::element) enter(kid.value, kid.page);
  }
  return true;
}

}  // namespace tovk
