/* The part of the structure tree that concerns one page, with each marked-content sequence attached to its
 * container in the page's content. */
#pragma once

#include <deque>

#include "content/element_walk.h"
#include "content/elements/marked_content.h"
#include "document/structure/kids.h"
#include "document/structure/parent_tree.h"

namespace tovk {

struct WXEStructNode {
  enum class Kind { root, element, markedContent };

  Kind kind;
  /* The structure tree root or structure element. For marked content, the page or form that holds it. */
  KelObj object;
  BXAtom type = BXAtomNull; /* the structure type, or the container's tag */
  int32_t index = -1;       /* index in the parent's K array; -1 when not listed there */
  WXEStructNode* parent = nullptr;
  Vector<WXEStructNode*> kids; /* sorted by `index` */

  /* These three are set only for marked content. */
  int32_t mcid = -1;
  PDEContainer container = nullptr; /* null when the content has no such sequence */
  PDEDoubleMatrix toPage;

  /* Returns the bounding box of all content below the node, in page space; an inverted rectangle when
   * there is none. */
  BXFixedRect GetBBox() const;
  /* Visits this node and its descendants in preorder. `depth` is 0 for this node. */
  void walk(const std::function<void(const WXEStructNode&, size_t depth)>& visit) const;
};

class WXEStructBuilder {
 public:
  /* Returns the root of the page's tree, or null for a document without structure. The tree is valid until
   * the next Build. Damaged parts are left out, and reported in `contentDamaged` and `unownedContent`. */
  const WXEStructNode* Build(PDPage page);

  bool contentDamaged = false;
  bool unownedContent = false; /* the content has an MCID that no element claims */

 private:
  /* Keyed by page or form identity, and MCID. */
  using Leaves = Map<std::pair<uint64_t, int32_t>, WXEStructNode*>;

  void reset();
  WXEStructNode& WXEStructElemNew(WXEStructNode::Kind kind, KelObj object);
  void attach(const ElementPlace& place, int32_t mcid);
  const Leaves& leavesOf(KelObj element);
  WXEStructNode& nodeOf(KelObj element);
  int32_t indexOfKid(KelObj parent, KelObj element);
  static void addKid(WXEStructNode& parent, WXEStructNode& kid);

  KelObj page_ = {};
  ContentRef content_;
  OwnerArrays owners_;
  ElementPages pages_;
  std::deque<WXEStructNode, Allocator<WXEStructNode>> nodes_; /* the root first */
  HashMap<uint64_t, WXEStructNode*> elementNodes_;
  Map<uint64_t, Leaves> leaves_; /* keyed by the element's identity */
  /* For the identity of each K array, the index of each kid by the kid's identity. */
  Map<uint64_t, HashMap<uint64_t, int32_t>> kidIndexes_;
  HashSet<uint64_t> arraysWithLeaves_; /* the identities of the K arrays that leavesOf has read */
};

}  // namespace tovk
