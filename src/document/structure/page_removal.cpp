#include "document/structure/page_removal.h"

#include "document/document.h"
#include "document/pages/page_tree.h"
#include "document/pruning.h"
#include "document/structure/kids.h"
#include "document/structure/parent_tree.h"
#include "document/structure/values.h"
#include "objects/array.h"
#include "objects/dictionary.h"
#include "objects/lifetime.h"
#include "tovk/pds/elements.h"

namespace tovk {
namespace {

using PagesByIdentity = Map<uint64_t, KelObj>;

/* Returns the pages of the range, except page objects that also occur outside it. */
PagesByIdentity leavingPages(PDDocRec& doc, int32_t first, int32_t count) {
  HashMap<uint64_t, int32_t> inRange;
  PagesByIdentity pages;
  for (int32_t i = 0; i < count; ++i) {
    unlessDamaged([&] {
      const KelObj page = PDPageTreeFindPageObj(doc.pagesRoot, first + i);
      if (page.indirect && ++inRange[KelObjIdentity(page)] >= PDPageTreeCountUses(&doc, page))
        pages[KelObjIdentity(page)] = page;
    });
  }
  return pages;
}

/* Finds, in one walk of the structure tree, the kids that lie on the deleted pages. The walk also records
 * which ParentTree entries the other kids still need, since pages may share forms, XObjects and even
 * StructParents keys. */
class PageRemoval {
 public:
  explicit PageRemoval(PagesByIdentity pages) : pages_(std::move(pages)) {}

  void run(KelObj root) {
    walkKids(root, [&](const StructKid& kid, const KidPlace& place) {
      classify(kid, place);
      return WalkStep::enter;
    });
    /* Remove the kids in reverse order, so that the recorded indexes into K stay valid. */
    for (auto dropped = dropped_.rbegin(); dropped != dropped_.rend(); ++dropped) {
      removeFromK(dropped->place);
      unlessDamaged([&] { unregisterShared(dropped->kid, dropped->place.holder); });
    }
    for (const DroppedKid& dropped : dropped_)
      unlessDamaged([&] { PDSDictCollapseArray(dropped.place.holder, atoms::K); });
    for (KelObj element : elementsOnPages_) KelDictRemove(element, atoms::Pg);
    for (const auto& entry : pages_) unlessDamaged([&] { unregisterPage(entry.second); });
    destroyEmptyElements(root);
  }

 private:
  struct DroppedKid {
    StructKid kid;
    KidPlace place;
  };
  struct Node {
    size_t parent = 0; /* its index in nodes_ */
    KelObj element = {};
    bool leaves = false, stays = false; /* whether there is something below it that does so */
  };
  using Target = std::pair<uint64_t, int32_t>; /* a stream and an MCID, or an object and -1 */

  static Target targetOf(const StructKid& kid) {
    return {KelObjIdentity(kid.kind == KidKind::object ? kid.object : kid.stream), kid.mcid};
  }
  static bool isPageContent(const StructKid& kid) {
    return kid.kind == KidKind::markedContent && isNull(kid.stream);
  }

  /* Records whether the kid is to be removed, or which ParentTree entry it still needs. */
  void classify(const StructKid& kid, const KidPlace& place) {
    const bool leaves = pages_.contains(KelObjIdentity(kid.page));
    path_.resize(place.depth + 1);
    if (kid.kind == KidKind::element) {
      nodes_.push_back({path_.back(), kid.value});
      path_.push_back(nodes_.size() - 1);
    }
    const bool isBlank = kid.kind == KidKind::element && !KelDictKnown(kid.value, atoms::K);
    if (isBlank && !KelDictKnown(kid.value, atoms::Pg)) return;
    if (isBlank || kid.isLeaf()) (leaves ? nodes_[path_.back()].leaves : nodes_[path_.back()].stays) = true;

    if (kid.kind == KidKind::element) {
      if (leaves) elementsOnPages_.push_back(kid.value);
    } else if (leaves) {
      dropped_.push_back({kid, place});
    } else if (!isPageContent(kid)) {
      remainingOwners_[targetOf(kid)] = place.holder;
    } else if (isDict(kid.page)) {
      unlessDamaged(
          [&] { remainingKeys_.insert(asInteger(entryOf(kid.page, atoms::StructParents)).value_or(-1)); });
    }
  }

  /* Returns the blank elements that name no page themselves, such as the empty cells of a table, where
   * everything around them goes. */
  Vector<KelObj> blankElementsThatGo() {
    for (size_t i = nodes_.size(); i-- > 1;) {
      nodes_[nodes_[i].parent].leaves |= nodes_[i].leaves;
      nodes_[nodes_[i].parent].stays |= nodes_[i].stays;
    }
    nodes_[0].stays = true;
    Vector<KelObj> blank;
    for (size_t i = 1; i < nodes_.size(); ++i) {
      if (nodes_[i].leaves || nodes_[i].stays) continue;
      nodes_[i].leaves = nodes_[nodes_[i].parent].leaves;
      nodes_[i].stays = nodes_[nodes_[i].parent].stays;
      if (!nodes_[i].stays) blank.push_back(nodes_[i].element);
    }
    return blank;
  }

  static void removeFromK(const KidPlace& place) {
    const KelObj kids = KelDictGet(place.holder, atoms::K);
    if (isArray(kids)) return KelArrayRemoveNth(kids, place.index);
    KelDictRemove(place.holder, atoms::K);
  }

  /* Destroys the elements that had their last content on the deleted pages. Their texts, such as ActualText,
   * tell what the pages said. */
  void destroyEmptyElements(KelObj root) {
    Vector<KelObj> emptied = std::move(elementsOnPages_);
    for (const DroppedKid& dropped : dropped_) emptied.push_back(dropped.place.holder);
    for (KelObj element : blankElementsThatGo()) emptied.push_back(element);
    std::erase_if(emptied, [](KelObj element) { return KelDictKnown(element, atoms::K); });
    const Pruning pruning(std::move(emptied), atoms::P, atoms::K, root);
    for (KelObj parent : pruning.trimmed) {
      unlessDamaged([&] {
        removeElements(arrayOf(parent, atoms::K), pruning.gone);
        if (pruning.gone.contains(KelDictGet(parent, atoms::K))) KelDictRemove(parent, atoms::K);
        PDSDictCollapseArray(parent, atoms::K);
      });
    }
    for (KelObj element : pruning.removed) {
      if (KelDictKnown(element, atoms::ID)) unlessDamaged([&] { PDSElementClearID(element); });
      KelObjDestroyUnacquired(element, true);
    }
  }

  /* Updates the ParentTree for a removed kid that is an object reference, or marked content in a form. If
   * a remaining kid refers to the same object or marked content, that kid's parent (`heir`) becomes the
   * owner. Otherwise the entry is removed. */
  void unregisterShared(const StructKid& kid, KelObj holder) {
    if (isPageContent(kid)) return;
    const auto remaining = remainingOwners_.find(targetOf(kid));
    const KelObj heir = remaining == remainingOwners_.end() ? kelNullObj : remaining->second;
    if (KelObjEqual(heir, holder)) return;
    if (kid.kind == KidKind::object) {
      PDSUnregisterOBJParent(kid.object, holder);
      if (heir.indirect) PDSRegisterOBJParent(kid.object, heir);
      return;
    }
    /* Hand over only a ParentTree slot that `holder` really owns: creating a slot for an arbitrary MCID
     * from the file could take megabytes. */
    if (!KelObjEqual(ownerInSlot(findInParentTree(kid.stream, atoms::StructParents), kid.mcid), holder))
      return;
    PDSUnregisterMC(kid.stream, kid.mcid, holder);
    if (heir.indirect) PDSRegisterMCParent(kid.stream, kid.mcid, heir);
    removeStructParentsIfUnused(kid.stream);
  }

  /* Removes the page's StructParents. Its ParentTree entry goes too, unless a remaining page shares the
   * key. */
  void unregisterPage(KelObj page) {
    const auto key = asInteger(entryOf(page, atoms::StructParents));
    if (key && remainingKeys_.contains(*key)) return KelDictRemove(page, atoms::StructParents);
    PDSRemoveStructParents(page);
  }

  const PagesByIdentity pages_;
  Vector<DroppedKid> dropped_;
  Vector<KelObj> elementsOnPages_;
  Vector<Node> nodes_{Node()}; /* the root and all elements in reading order */
  Vector<size_t> path_{0};     /* the indexes in nodes_ from the root to the element being visited */
  Map<Target, KelObj> remainingOwners_;
  HashSet<int32_t> remainingKeys_;
};

bool hasParentTreeKey(KelObj obj) {
  return !isNull(entryOf(obj, atoms::StructParents)) || !isNull(entryOf(obj, atoms::StructParent));
}

}  // namespace

void PDSFixParentTreeForPages(PDDoc doc, int32_t first, int32_t count) {
  edge([&] {
    require(first >= 0 && count >= 0 && count <= PDDocGetNumPages(doc) - first);
    KelObj root = kelNullObj;
    unlessDamaged([&] { root = PDSKelDocGetStructTreeRoot(doc->kel); });
    if (!isNull(root)) PageRemoval(leavingPages(*doc, first, count)).run(root);
  });
}

BXBool PDPageHasStructureRefs(PDPage page) {
  return edge([&] {
    const KelObj dict = checked(page).page;
    if (hasParentTreeKey(dict)) return true;
    const KelObj xObjects = dictOf(PDPageGetInheritedAttr(dict, atoms::Resources), atoms::XObject);
    return isDict(xObjects) &&
           std::ranges::any_of(KelDictItems(xObjects), hasParentTreeKey, &KelDictItem::value);
  });
}

}  // namespace tovk
