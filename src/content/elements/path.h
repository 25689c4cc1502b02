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

inline constexpr size_t mostPathOperands = 6;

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

/* A parsed path as its content stream had it. It is kept only if the path has such large coordinates that
 * its other coordinates lose visible precision when all are scaled to fit 16.16 numbers. */
struct UnscaledPath {
  double scale;            /* the factor from `operands` to the coordinates in PDEPathRec::data */
  Vector<double> operands; /* the coordinates of all segments, in order */
  /* The graphics state before and after its line width and dashes were scaled. */
  GStateRef gstate, scaledGState;
};

}  // namespace tovk

struct PDEPathRec final : PDEElementRec {
  static constexpr PDEType kind = kPDEPath;
  PDEPathRec() : PDEElementRec(kind) {}

  BXFixedRect bbox() override;
  tovk::ElementRef copy(uint32_t flags) override;
  void dump(const tovk::PDEDump& out) override;

  /* Returns the outline, not yet transformed by `matrix`. */
  tovk::graphics::Path outline() const;

  /* Calls `visit(segment, operands)` for each segment, with doubles in the space of `exactMatrix`. */
  template <class Visit>
  void forEachExactSegment(Visit&& visit) const {
    size_t next = 0;
    tovk::forEachSegment(data, [&](PDEPathSegment segment, std::span<const BXFixed> operands) {
      double numbers[tovk::mostPathOperands];
      for (size_t i = 0; i < operands.size(); ++i)
        numbers[i] = unscaled ? unscaled->operands[next++] : tovk::BXFixedToDouble(operands[i]);
      visit(segment, std::span<const double>(numbers, operands.size()));
    });
  }
  /* Returns `matrix`, adjusted for the coordinates of `unscaled` if the path has them. */
  tovk::PDEDoubleMatrix exactMatrix() const {
    return unscaled ? tovk::PDEDoubleMatrix{unscaled->scale, 0, 0, unscaled->scale, 0, 0} * matrix : matrix;
  }

  tovk::Vector<int32_t> data;
  std::shared_ptr<const tovk::UnscaledPath> unscaled; /* nearly always null; dropped when `data` changes */
  uint32_t paintOp = kPDEInvisible;
};
