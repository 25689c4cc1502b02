/* The graphics states of elements. A page has few distinct ones, so they are interned in a per-thread
 * table. A state is immutable, holds references to its objects, and can be compared by address. */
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
  /* Hash and Equal work field by field, since the padding bytes of equal states may differ. */
  struct Hash {
    size_t operator()(const PDEGraphicState* state) const noexcept;
  };
  struct Equal {
    bool operator()(const PDEGraphicState* a, const PDEGraphicState* b) const noexcept;
  };
  HashSet<const PDEGraphicState*, Hash, Equal> states;
};

/* Interns `state`. It must have both color spaces, and its ExtGState must not set parameters that
 * PDEGraphicState has fields for. */
GStateRef PDEAttrIntern(const PDEGraphicState& state);
/* Validates a client's graphics state, normalizes it for PDEAttrIntern and interns it. A missing color
 * space becomes DeviceGray. */
GStateRef graphicStateFromClient(const PDEGraphicState* state, size_t size);
/* Returns the values of PDEDefaultGState, without acquiring references. */
PDEGraphicState defaultGraphicState();

bool sameDash(const PDEDash& a, const PDEDash& b);
/* Returns `state` with its line width and dashes scaled by `factor`, for a path or text whose coordinates
 * were multiplied by that factor. `lineWidth`, if given, is the state's line width before rounding to
 * 16.16. */
GStateRef scaleLines(const PDEGraphicState& state, double factor, std::optional<double> lineWidth = {});

/* `visit` is called for each resource that the elements use, possibly more than once. */
struct PDEResourceVisitor {
  std::function<void(PDEObjectRec&)> visit;
  HashSet<const void*> seenClips; /* the clips already visited; many elements share a clip */
};

void PDEColorEnumResources(const PDEColorSpec& color, PDEResourceVisitor& visitor);
void PDEGStateEnumResources(const GStateRef& state, PDEResourceVisitor& visitor);

void PDEGStateDumpColor(PDEObject owner, const PDEColorSpec& color, const char* label, const PDEDump& out);

}  // namespace tovk
