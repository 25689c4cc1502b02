/*
 * Appends segments and coordinates to the tables of a CompiledContent while a running record
 * tracks bounds, length and the current point. The record stores only where its entries start and
 * how many segments there are, so nothing else may append to these tables while a path is open.
 * Finishing a path tests whether it is a rectangle, compares it with the previous filled
 * rectangle, stores the record and resets it for the next path.
 */
#include "graphics/interpreter/compiler/path_builder.h"

#include "graphics/error_codes.h"
#include "support/geometry/float_geometry.h"

namespace tovk {
namespace {

void RectAddPoint(FloatRect& box, BXRealPoint point) {
  box = {std::min(box.x0, point.x), std::min(box.y0, point.y), std::max(box.x1, point.x),
         std::max(box.y1, point.y)};
}

/* Notes in both rectangles whether they lie side by side. Producers round coordinates. */
void compareSides(PathRecord& first, PathRecord& second) {
  constexpr float roundingError = 0.02F; /* of the width or height */
  constexpr float thinnestBar = 0.125F;  /* times the other's width. The axis of a chart is thinner. */
  const FloatRect &a = first.bounds, &b = second.bounds;
  // The tolerances follow the first rectangle's size: 100 wide and 10 high gives x = 2 and y =
  // 0.2.
  const float width = a.x1 - a.x0, height = a.y1 - a.y0, x = roundingError * width,
              y = roundingError * height;
  /* The distances along both axes; negative where the two overlap. */
  const float gapX = std::max(a.x0 - b.x1, b.x0 - a.x1), gapY = std::max(a.y0 - b.y1, b.y0 - a.y1);
  // Touching along one axis needs a real overlap along the other, so rectangles that meet only at
  // a corner count as neither. Spans 0 to 100 and 101 to 200 have gapX = 1, within the tolerance
  // of 2. Both flags are never true together.
  const bool isBeside = std::fabs(gapX) <= x && gapY < -y, isAbove = std::fabs(gapY) <= y && gapX < -x;
  if (!isBeside && !isAbove) return;
  const auto near = [](float one, float other, float most) { return std::fabs(one - other) <= most; };
  const bool shareSide =
      isBeside ? near(a.y0, b.y0, y) && near(a.y1, b.y1, y) : near(a.x0, b.x0, x) && near(a.x1, b.x1, x);
  // The braces choose the std::minmax that returns values. The form with two arguments returns
  // references, which would dangle here.
  const auto [thin, thick] =
      isBeside ? std::minmax({width, b.x1 - b.x0}) : std::minmax({height, b.y1 - b.y0});
  // Widths of 10 and 100 fail, as 10 < 12.5, unless the touching sides match at both ends.
  if (!shareSide && thin < thinnestBar * thick) return;
  for (PathRecord* path : {&first, &second}) {
    path->gap = std::min(path->gap, isBeside ? gapX : gapY);
    if (shareSide) path->flags |= PathRecord::cell;
  }
}

}  // namespace

void PathBuilder::add(Operator segment, const float* coordinates) {
  if (!isOpen()) {
    if (segment == Operator::closePath) return;
    require(segment == Operator::moveTo || segment == Operator::rectangle, err::noCurrentPoint);
    path_.bounds = floatRectInfiniteEmpty;
    path_.length = 0;
    path_.firstSegment = static_cast<uint32_t>(out_.segments.size());
    path_.firstCoordinate = static_cast<uint32_t>(out_.coordinates.size());
    path_.isRectilinear = true;
  }
  const int count = coordinateCount(segment);
  for (int n = 0; n < count; ++n) out_.coordinates.push_back(coordinates[n]);
  out_.segments.push_back(segment);
  ++path_.segmentCount;

  switch (segment) {
    case Operator::closePath: return IEGStateClosePath();
    case Operator::moveTo: return IEGStateMoveTo({coordinates[0], coordinates[1]});
    case Operator::lineTo: return IEGStateLineTo({coordinates[0], coordinates[1]});
    case Operator::rectangle:
      return IEGStateRect({coordinates[0], coordinates[1]}, coordinates[2], coordinates[3]);
    default: return IEGStateCurveTo({coordinates, static_cast<size_t>(count)});
  }
}

inline void PathBuilder::advance(BXRealPoint to) {
  // Sums the distances along both axes, so a line from (0, 0) to (3, 4) adds 7. This equals the
  // true length only for upright lines.
  path_.length += std::fabs(to.x - current_.x) + std::fabs(to.y - current_.y);
  RectAddPoint(path_.bounds, to);
  current_ = to;
}

inline void PathBuilder::IEGStateMoveTo(BXRealPoint to) {
  RectAddPoint(path_.bounds, to);
  current_ = subpathStart_ = to;
}

void PathBuilder::IEGStateLineTo(BXRealPoint to) {
  // Must come before advance, which overwrites current_.
  if (to.x != current_.x && to.y != current_.y) path_.isRectilinear = false;
  advance(to);
}

/* The control points count for the bounds and the length too, so both may be larger than the curve's. */
inline void PathBuilder::IEGStateCurveTo(std::span<const float> coordinates) {
  path_.isRectilinear = false;
  for (size_t n = 0; n < coordinates.size(); n += 2) advance({coordinates[n], coordinates[n + 1]});
}

inline void PathBuilder::IEGStateRect(BXRealPoint corner, float width, float height) {
  // Two opposite corners suffice for the bounds, even if width or height is negative. The current
  // point ends at the first corner.
  RectAddPoint(path_.bounds, {corner.x + width, corner.y + height});
  path_.length += 2 * (std::fabs(width) + std::fabs(height));
  IEGStateMoveTo(corner);
}

/* Whether the path is one upright rectangle: a single `re`, or a moveto and lines around four corners. Some
 * producers write further movetos before and after these, which draw nothing. */
bool PathBuilder::IPPathIsRect() const {
  std::span<const Operator> segments = out_.segmentsOf(path_);
  const float* c = &out_.coordinates[path_.firstCoordinate];
  if (segments[0] == Operator::moveTo) {
    while (segments.size() > 1 && segments.back() == Operator::moveTo)
      segments = segments.first(segments.size() - 1);
    // Each leading moveto that is dropped moves `c` on by one point, so that c[0] and c[1] remain
    // the start of the outline.
    for (; segments.size() > 1 && segments[1] == Operator::moveTo; c += 2) segments = segments.subspan(1);
  }
  const bool closed = segments.back() == Operator::closePath;
  if (closed) segments = segments.first(segments.size() - 1);
  if (segments.size() == 1) return segments[0] == Operator::rectangle;
  if (!path_.isRectilinear || segments.size() < 4 || segments.size() > 5 || segments[0] != Operator::moveTo)
    return false;
  for (Operator segment : segments.subspan(1))
    if (segment != Operator::lineTo) return false;

  /* `bounds` holds the points of all movetos too. */
  const bool fillsBounds = FloatRectWidth(&path_.bounds) == FloatAbs(c[4] - c[0]) &&
                           FloatRectHeight(&path_.bounds) == FloatAbs(c[5] - c[1]);
  // Five segments must end exactly at the start. With four, the last side has to come from closing
  // or filling.
  const bool returns = segments.size() == 5 ? c[8] == c[0] && c[9] == c[1]
                                            : closed || path_.fills() || (path_.flags & PathRecord::close);
  const bool acrossFirst = c[1] == c[3] && c[2] == c[4] && c[5] == c[7] && c[6] == c[0];
  const bool upFirst = c[0] == c[2] && c[3] == c[5] && c[4] == c[6] && c[7] == c[1];
  return returns && (acrossFirst || upFirst) && fillsBounds;
}

// Needs an open path, as IPPathIsRect reads its first segment. The flags are stored before that
// test, which depends on them.
uint32_t PathBuilder::finish(uint16_t flags) {
  path_.flags = flags;
  if (flags & PathRecord::close) IEGStateClosePath();
  path_.isRectangle = IPPathIsRect();
  const uint32_t index = static_cast<uint32_t>(out_.paths.size());
  if (path_.isRectangle && path_.fills()) {
    // lastFilled_ starts at UINT32_MAX, so the first filled rectangle is compared with nothing.
    // The comparison must precede push_back, which may move the records.
    if (lastFilled_ < index) compareSides(path_, out_.paths[lastFilled_]);
    lastFilled_ = index;
  }
  // The exchange sets segmentCount back to 0, which closes the path for isOpen.
  out_.paths.push_back(std::exchange(path_, {}));
  return index;
}

}  // namespace tovk
