/* Path elements. Path data is validated when it is set, so code that iterates over it need not check it. */
#pragma once

#include "content/elements/element.h"
#include "platform/graphics/path.h"
#include "tovk/pde/paths.h"

namespace tovk {

struct PathSegmentKind {
  const char* name;
  std::string_view contentOperator;
  size_t operands;
};

/* Indexed by PDEPathSegment. */
inline constexpr PathSegmentKind pathSegmentKinds[] = {
    {"MoveTo", "m", 2},   {"LineTo", "l", 2}, {"CurveTo", "c", 6},  {"CurveToV", "v", 4},
    {"CurveToY", "y", 4}, {"Rect", "re", 4},  {"ClosePath", "h", 0}};

/* Calls `visit(segment, operands)` for each segment. Raises badParameter for data that is malformed. */
template <class Visit>
void forEachSegment(std::span<const int32_t> data, Visit&& visit) {
  while (!data.empty()) {
    require(data[0] >= kPDEMoveTo && data[0] <= kPDEClosePath);
    const size_t count = pathSegmentKinds[data[0]].operands;
    require(count < data.size());
    visit(static_cast<PDEPathSegment>(data[0]), data.subspan(1, count));
    data = data.subspan(1 + count);
  }
}

}  // namespace tovk

struct PDEPathRec final : PDEElementRec {
  static constexpr PDEType kind = kPDEPath;
  PDEPathRec() : PDEElementRec(kind) {}

  BXFixedRect bbox() override;
  tovk::ElementRef copy(uint32_t flags) override;
  void dump(const tovk::PDEDump& out) override;

  /* Returns the outline, not yet transformed by `matrix`. */
  tovk::graphics::Path outline() const;

  tovk::Vector<int32_t> data;
  uint32_t paintOp = kPDEInvisible;
};
