/* Clips. A page narrows its clip step by step, and every element keeps the clip that was in force for it.
 * So clip lists are immutable and share their prefixes: n steps cost n nodes, not n lists. Editing a
 * PDEClip replaces its list by a new one. */
#pragma once

#include <functional>

#include "content/object.h"

namespace tovk {

using ElementRef = PDERef<PDEElementRec>;
struct PDEResourceVisitor;

/* A list of elements as a value. Copying and appending take constant time, `prefix` and `at` logarithmic. */
class ClipList {
 public:
  ClipList() = default;
  ClipList(const ClipList& other);
  ClipList& operator=(ClipList other) noexcept;
  ~ClipList();

  size_t size() const;
  PDEElement at(size_t index) const;
  ClipList with(ElementRef element) const;
  /* The first `count` elements. */
  ClipList prefix(size_t count) const;
  /* The elements from `first` on. */
  Vector<ElementRef> from(size_t first) const;
  /* Returns the length of the common prefix. The time taken grows with the number of nodes that the two
   * lists do not share. */
  size_t commonLength(const ClipList& other) const;

  /* Equal for lists that are copies of each other. */
  const void* identity() const { return last_; }

 private:
  struct Node;
  explicit ClipList(Node* last);

  Node* last_ = nullptr;
};

}  // namespace tovk

struct PDEClipRec final : PDEObjectRec {
  static constexpr PDEType kind = kPDEClip;
  explicit PDEClipRec(tovk::ClipList elements = {}) : PDEObjectRec(kind), elements(elements) {}
  void dump(const tovk::PDEDump& out) override;

  tovk::ClipList elements;
};

namespace tovk {

using ClipRef = PDERef<PDEClipRec>;

void PDEClipEnumResources(const PDEClipRec& clip, PDEResourceVisitor& visitor);

/* Visits the elements in order, entering containers and groups and skipping marked-content points
 * (kPDEPlace). Returns false if `visit` ended the walk by returning false. */
bool forEachLeaf(std::span<const ElementRef> elements, const std::function<bool(PDEElementRec&)>& visit);

}  // namespace tovk
