/* Arrays. */
#pragma once

#include "objects/entry.h"
#include "support/memory.h"

namespace tovk {

/* The state of one running enumeration, which covers the elements that the array held when it began. A
 * replaced element is seen with its new value. Before elements are inserted or removed, each view copies
 * those it has not delivered yet into `rest`. */
struct KelArrayView {
  size_t next = 0;
  Vector<KelObj> rest;
  bool settled = false; /* `rest` is filled, and `next` is an index into it */
  KelArrayView* outer = nullptr;
};

struct KelArrayValue final : KelValueRec {
  int64_t memorySize() const override { return 40 + 8 * static_cast<int64_t>(elements.capacity()); }
  void clear() override;
  void save(BXStmRec& target) const override;
  void restore(BXStmRec& source) override;
  /* Fills `rest` of every running view; called before elements are inserted or removed. */
  void settleViews();

  Vector<KelObj> elements;
  KelArrayView* view = nullptr; /* the view of the innermost running enumeration, or null */
};

/* Returns a copy of the elements. */
Vector<KelObj> KelArrayElements(KelObj array);
int32_t KelArrayIndexOf(KelObj array, KelObj value); /* -1 when `value` is not in the array */
Vector<int32_t> KelArrayIndicesOf(KelObj array, KelObj value);
/* Removes the elements at these indices, which must ascend. Takes linear time, however many they are. */
void removeElements(KelObj array, const Vector<int32_t>& indices);
/* Cuts the array, or pads it with null objects. Nothing in the library calls it. */
void KelArraySetLength(KelObj array, int32_t length);
/* Calls procedure(element, null) for every element that is no weak reference. */
void KelArrayEnum(KelObj array, KelObjEnumProc procedure, void* clientData);
/* Replaces the direct elements at these indices by null, and destroys them with what is in them. */
void KelArrayDestroyDirectAt(KelObj array, const Vector<uint32_t>& indices);
/* Copies up to `count` elements, which must be numbers, into `values`. */
void KelArrayCopyFixeds(KelObj array, BXFixed* values, int32_t count);

}  // namespace tovk
