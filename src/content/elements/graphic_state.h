/* The graphics states of elements. A page has few distinct ones, so they are interned in a per-thread
 * table. A state is immutable, holds references to its objects, and can be compared by address. */
#pragma once

#include <functional>

#include "content/elements/color/color_space.h"
#include "content/elements/ext_gstate.h"

namespace tovk {

/* A PDEGraphicState with room for a dash pattern of any length. Only a repairing parser makes patterns of
 * more than kPDEMaxDashes lengths; clients see just the first kPDEMaxDashes. */
struct FullGState : PDEGraphicState {
  FullGState(const PDEGraphicState& state = {}) : PDEGraphicState(state) {}

  /* Returns all lengths of the dash pattern. */
  Vector<BXFixed> dashLengths() const;
  /* Converts the numbers to 16.16. A positive length never becomes 0. */
  void setDash(std::span<const double> lengths, double phase);

  Vector<BXFixed> moreDashLengths; /* the lengths that follow those in `dash` */
};

class SharedGState;
/* Removes `state`, which nothing refers to any more, from the thread's table, and frees it. */
void PDEAttrRelease(const SharedGState* state) noexcept;

class SharedGState final : public FullGState, public BXAlloc, NotCopied {
 public:
  explicit SharedGState(const FullGState& state);

  void AddReference() const { ++references; }
  void DropReference() const noexcept {
    if (--references == 0) PDEAttrRelease(this);
  }

  mutable uint32_t references = 0;
};

using GStateRef = CountedPointer<const SharedGState>;

class PDEAttrTable : public BXAlloc {
 public:
  /* Hash and Equal work field by field, since the padding bytes of equal states may differ. */
  struct Hash {
    size_t operator()(const FullGState* state) const noexcept;
  };
  struct Equal {
    bool operator()(const FullGState* a, const FullGState* b) const noexcept;
  };
  HashSet<const FullGState*, Hash, Equal> states;
};

/* Interns `state`. It must have both color spaces, and its ExtGState must not set parameters that
 * PDEGraphicState has fields for. */
GStateRef PDEAttrIntern(const FullGState& state);
/* Validates a client's graphics state, normalizes it for PDEAttrIntern and interns it. A missing color
 * space becomes DeviceGray. */
GStateRef graphicStateFromClient(const PDEGraphicState* state, size_t size);
/* Returns the values of PDEDefaultGState, without acquiring references. */
PDEGraphicState defaultGraphicState();

/* Copies from the ExtGState dictionary `dict` the parameters that PDEGraphicState has fields for.
 * Malformed ones are ignored. */
void applyExtGStateFields(KelObj dict, FullGState& state);

/* False for a pattern with a negative length, or with nothing but zeros. */
bool isValidDash(std::span<const double> lengths);
bool sameDash(const FullGState& a, const FullGState& b);
/* A dash pattern before it is rounded to 16.16. */
struct ExactDash {
  Vector<double> lengths;
  double phase;
};

/* Returns `state` with its line width and dashes scaled by `factor`, for a path or text whose coordinates
 * were multiplied by that factor. `lineWidth` and `dash` are the state's own before rounding; a null `dash`
 * means that there is none, or that it was not rounded. */
GStateRef scaleLines(const FullGState& state, double factor, double lineWidth, const ExactDash* dash);

/* `visit` is called for each resource that the elements use, possibly more than once. */
struct PDEResourceVisitor {
  std::function<void(PDEObjectRec&)> visit;
  HashSet<const void*> seenClips; /* the clips already visited; many elements share a clip */
};

void PDEColorEnumResources(const PDEColorSpec& color, PDEResourceVisitor& visitor);
void PDEGStateEnumResources(const GStateRef& state, PDEResourceVisitor& visitor);

void PDEGStateDumpColor(PDEObject owner, const PDEColorSpec& color, const char* label, const PDEDump& out);

}  // namespace tovk
