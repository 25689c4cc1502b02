/*
 * Implements clip lists as chains of reference-counted nodes that point back to earlier elements,
 * so that lists with a common beginning share its nodes. `with` adds a node after the current last
 * one, `prefix` finds an earlier node through the skip pointers, and `from` returns the elements
 * in forward order. The editing functions join a prefix and the remaining elements into a new list
 * and assign it to the clip, so other holders of the old list see no change. The counts are plain
 * integers, so lists that share nodes must not be used by several threads at once.
 */
#include "content/elements/clip.h"

#include <cinttypes>

#include "content/elements/content.h"

namespace tovk {

struct ClipList::Node : BXAlloc {
  ElementRef element;
  Node* previous; /* this node owns one of the `references` of `previous` */
  /* A skip pointer to an earlier node. The distances are chosen as in a skew-binary random-access list, so
   * that any node is reached in O(log n) steps. */
  Node* jump;
  // The length of the list that ends at this node, so also the node's position counted from 1.
  size_t size;
  // Counts the lists that end here and the nodes whose `previous` is this one. `jump` is not
  // counted: its target is an earlier node, which the `previous` chain keeps alive.
  uint32_t references = 0;

  static size_t sizeOf(const Node* node) { return node ? node->size : 0; }
};

ClipList::ClipList(Node* last) : last_(last) {
  if (last_) ++last_->references;
}

ClipList::ClipList(const ClipList& other) : ClipList(other.last_) {}

ClipList& ClipList::operator=(ClipList other) noexcept {
  std::swap(last_, other.last_);
  return *this;
}

// Frees nodes in a loop, so that a long list cannot exhaust the call stack. A deleted node gives
// up its reference to `previous`, which the next turn takes off; the loop ends at the first node
// still in use elsewhere.
ClipList::~ClipList() {
  while (last_ && --last_->references == 0) delete std::exchange(last_, last_->previous);
}

size_t ClipList::size() const { return Node::sizeOf(last_); }

// `index` must be less than `size()`. The handle is borrowed from this list.
PDEElement ClipList::at(size_t index) const { return prefix(index + 1).last_->element.get(); }

ClipList ClipList::with(ElementRef element) const {
  Node* jump = last_;
  if (last_ && last_->jump) {
    const Node& middle = *last_->jump;
    // Two equal jumps in a row merge into one. Node 5 jumps to 4 and node 4 to 3, so node 6 jumps
    // to 3; the next two distances are 3 and 3, so node 7 jumps to the empty list.
    if (last_->size - middle.size == middle.size - Node::sizeOf(middle.jump)) jump = middle.jump;
  }
  Node* node = new Node{{}, std::move(element), last_, jump, size() + 1};
  if (last_) ++last_->references;
  return ClipList(node);
}

// Jumps whenever that does not pass the wanted node, else steps back by one. From 7 nodes,
// `prefix(4)` goes 7, 6, 5 and then jumps to 4. A `count` above the size gives the whole list.
ClipList ClipList::prefix(size_t count) const {
  Node* node = last_;
  while (Node::sizeOf(node) > count) node = Node::sizeOf(node->jump) >= count ? node->jump : node->previous;
  return ClipList(node);
}

Vector<ElementRef> ClipList::from(size_t first) const {
  Vector<ElementRef> elements(size() - std::min(first, size()));
  // The chain runs backwards, so the slots are filled from the end. With size 5 and `first` 2,
  // node 5 goes to slot 2 and node 3 to slot 0.
  for (const Node* node = last_; Node::sizeOf(node) > first; node = node->previous)
    elements[node->size - first - 1] = node->element;
  return elements;
}

size_t ClipList::commonLength(const ClipList& other) const {
  size_t common = std::min(size(), other.size());
  const Node* mine = prefix(common).last_;
  for (const Node* theirs = other.prefix(common).last_; mine != theirs; theirs = theirs->previous) {
    // The walk goes towards the front, so the last mismatch recorded is the earliest one. For A B
    // C and A X C, C matches, B against X sets 1, and A leaves it at 1. Meeting a shared node ends
    // the walk, as all before it is shared too.
    if (mine->element != theirs->element) common = mine->size - 1;
    mine = mine->previous;
  }
  return common;
}

// Goes from the full list to ever shorter prefixes and stops at the first one seen before, since
// its own prefixes were handled then. Clips that share a beginning thus do not repeat it.
void PDEClipEnumResources(const PDEClipRec& clip, PDEResourceVisitor& visitor) {
  for (ClipList list = clip.elements; list.size() > 0 && visitor.seenClips.insert(list.identity()).second;
       list = list.prefix(list.size() - 1))
    list.at(list.size() - 1)->PDEElementEnumResources(visitor);
}

bool forEachLeaf(std::span<const ElementRef> elements, const std::function<bool(PDEElementRec&)>& visit) {
  for (const ElementRef& element : elements) {
    if (element->type == kPDEContainer || element->type == kPDEGroup) {
      const PDEContent inner = element->innerContent();
      // Walks a copy of the list, which keeps the elements alive and the span valid even if
      // `visit` changes the content.
      if (inner && !forEachLeaf(Vector<ElementRef>(inner->elements), visit)) return false;
    } else if (element->type != kPDEPlace && !visit(*element)) {
      return false;
    }
  }
  return true;
}

}  // namespace tovk

using namespace tovk;

namespace {

// Raises wrongPDEObjectType for an element that cannot be part of a clip. A container or group
// passes only if everything nested in it does.
void PDEClipCheckElem(PDEElementRec& element) {
  switch (element.type) {
    case kPDEPath:
    case kPDEText:
    case kPDEPlace:
    case kPDEBeginContainer:
    case kPDEEndContainer:
    case kPDEBeginGroup:
    case kPDEEndGroup: return;
    case kPDEContainer:
    case kPDEGroup:
      for (const ElementRef& inner : required(element.innerContent()).elements) PDEClipCheckElem(*inner);
      return;
    default: BXRaise(err::wrongPDEObjectType);
  }
}

ClipList withAll(ClipList list, const Vector<ElementRef>& elements) {
  for (const ElementRef& element : elements) list = list.with(element);
  return list;
}

}  // namespace

void PDEClipRec::dump(const PDEDump& out) {
  out.print(this, "Num elems: %zu {", elements.size());
  for (const ElementRef& element : elements.from(0))
    out.print(this, "(%d) %" PRIxPTR, element->type, reinterpret_cast<uintptr_t>(element.get()));
  out.print(this, "}");
}

PDEClip PDEClipCreate() {
  return edge([&] { return PDEObjectCreate<PDEClipRec>().detach(); });
}

PDEClip PDEClipCopy(PDEClip clip) {
  return edge([&] {
    ClipList copies;
    for (const ElementRef& element : checked(clip).elements.from(0))
      copies = copies.with(element->copy(kPDECopyForClip));
    return PDEObjectCreate<PDEClipRec>(copies).detach();
  });
}

int32_t PDEClipGetNumElems(PDEClip clip) {
  return edge([&] { return static_cast<int32_t>(checked(clip).elements.size()); });
}

PDEElement PDEClipGetElem(PDEClip clip, int32_t index) {
  return edge([&] {
    return index >= 0 && index < PDEClipGetNumElems(clip) ? clip->elements.at(static_cast<size_t>(index))
                                                          : nullptr;
  });
}

void PDEClipAddElem(PDEClip clip, int32_t after, PDEElement element) {
  edge([&] {
    ClipList& list = checked(clip).elements;
    PDEClipCheckElem(PDECheckElement(element));
    const size_t position = positionAfter(after, list.size());
    // Only the part before `position` is shared. Inserting at position 2 of 5 keeps two nodes and
    // makes four new ones.
    list = withAll(list.prefix(position).with(ElementRef(element)), list.from(position));
  });
}

void PDEClipRemoveElems(PDEClip clip, int32_t index, int32_t count) {
  edge([&] {
    ClipList& list = checked(clip).elements;
    require(index >= 0 && count >= 0);
    const auto first = static_cast<size_t>(index);
    // A range past the end is cut short: index 3 and count 10 on 5 elements leave the first 3.
    list = withAll(list.prefix(first), list.from(first + static_cast<size_t>(count)));
  });
}

BXBool PDEClipFlattenedEnumElems(PDEClip clip, PDEElementEnumProc procedure, void* clientData) {
  return edge([&] {
    // The references taken here let the callback edit the clip while the enumeration goes on over
    // the old elements.
    const Vector<ElementRef> elements = checked(clip).elements.from(0);
    require(procedure);
    return forEachLeaf(elements,
                       [&](PDEElementRec& element) { return procedure(&element, clientData) != 0; });
  });
}
