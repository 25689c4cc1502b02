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
  KelObj object;            /* the root or element; of marked content, the page or form that holds it */
  BXAtom type = BXAtomNull; /* the structure type, or the container's tag */
  int32_t index = -1;       /* in the parent's K; -1 when it is not there */
  WXEStructNode* parent = nullptr;
  Vector<WXEStructNode*> kids; /* by index */

  /* Of marked content. */
  int32_t mcid = -1;
  PDEContainer container = nullptr; /* null when the content has no such sequence */
  PDEDoubleMatrix toPage;

  /* Around all content below the node, in page space; inside out when there is none. */
  BXFixedRect GetBBox() const;
  /* Visits the node and all below it, each before its kids, with its distance from this one. */
  void walk(const std::function<void(const WXEStructNode&, size_t depth)>& visit) const;
};

class WXEStructBuilder {
 public:
  /* Null for a document without structure. The tree is valid until the next page is built. What is damaged is
   * left out, and noted in `contentDamaged` and `unownedContent`. */
  const WXEStructNode* Build(PDPage page);

  bool contentDamaged = false;
  bool unownedContent = false; /* an MCID that no element claims */

 private:
  using Leaves = Map<std::pair<uint64_t, int32_t>, WXEStructNode*>; /* by content and MCID */

  void reset();
  void attach(const ElementPlace& place, int32_t mcid);
  const Leaves& leavesOf(KelObj element);
  WXEStructNode& nodeOf(KelObj element);
  static void addKid(WXEStructNode& parent, WXEStructNode& kid);

  KelObj page_ = {};
  ContentRef content_;
  OwnerArrays owners_;
  std::deque<WXEStructNode, Allocator<WXEStructNode>> nodes_; /* the root first */
  HashMap<uint64_t, WXEStructNode*> elementNodes_;
  Map<uint64_t, Leaves> leaves_; /* by their element */
};

}  // namespace tovk
