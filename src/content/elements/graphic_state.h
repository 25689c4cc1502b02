/* The graphics states of elements. A page has few distinct ones, so each exists once in a table of the
 * thread: it never changes, holds the objects that it names, and two are equal when they are the same. */
#pragma once

#include <functional>

#include "content/elements/color_space.h"
#include "content/elements/ext_gstate.h"

namespace tovk {

class SharedGState final : public PDEGraphicState, public BXAlloc {
 public:
  explicit SharedGState(const PDEGraphicState& state);
  SharedGState(const SharedGState&) = delete;
  SharedGState& operator=(const SharedGState&) = delete;

  void AddReference() const { ++references; }
  void DropReference() const noexcept;

  mutable uint32_t references = 0;
};

using GStateRef = CountedPointer<const SharedGState>;

class PDEAttrTable : public BXAlloc {
 public:
  /* Field by field, since padding may differ. */
  struct Hash {
    size_t operator()(const PDEGraphicState* state) const noexcept;
  };
  struct Equal {
    bool operator()(const PDEGraphicState* a, const PDEGraphicState* b) const noexcept;
  };
  HashSet<const PDEGraphicState*, Hash, Equal> states;
};

/* The record has both color spaces, and an ExtGState without what the record has fields for. */
GStateRef PDEAttrIntern(const PDEGraphicState& state);
/* Checks a client's record and makes it so. A missing color space is DeviceGray. */
GStateRef graphicStateFromClient(const PDEGraphicState* state, size_t size);
/* What PDEDefaultGState fills in, without the references. */
PDEGraphicState defaultGraphicState();

bool sameDash(const PDEDash& a, const PDEDash& b);
/* For a path or text whose coordinates were multiplied by `factor`: scales the line width and the dashes.
 * `lineWidth` may give the state's width more exactly. */
GStateRef scaleLines(const PDEGraphicState& state, double factor, std::optional<double> lineWidth = {});

/* Gets each resource that elements use, perhaps more than once. */
struct PDEResourceVisitor {
  std::function<void(PDEObjectRec&)> visit;
  HashSet<const void*> seenClips; /* many elements share them */
};

void PDEColorEnumResources(const PDEColorSpec& color, PDEResourceVisitor& visitor);
void PDEGStateEnumResources(const GStateRef& state, PDEResourceVisitor& visitor);

void PDEGStateDumpColor(PDEObject owner, const PDEColorSpec& color, const char* label, const PDEDump& out);

}  // namespace tovk
