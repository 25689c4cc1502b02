/*
 * Gathers the segments of one path at the end of the shared arrays of a content, and keeps a
 * bounding box, a current point and a flag for upright lines up to date with each segment. The
 * first segment fixes where the path's record begins in those arrays. Ending the path classifies
 * its shape from the stored coordinates, appends the record and clears it, so that the next
 * segment opens a new path.
 */
#include "graphics/interpreter/path_builder.h"

#include "graphics/error_codes.h"
#include "support/float_geometry.h"

namespace tovk {

void PathBuilder::add(Operator segment, const float* coordinates) {
  if (!isOpen()) {
    // A closepath with nothing open is dropped before anything is stored, so a recorded path never
    // begins with one.
    if (segment == Operator::closePath) return;
    require(segment == Operator::moveTo || segment == Operator::rectangle, err::noCurrentPoint);
    path_.bounds = floatRectInfiniteEmpty;
    path_.firstSegment = static_cast<uint32_t>(out_.segments.size());
    path_.firstCoordinate = static_cast<uint32_t>(out_.coordinates.size());
    path_.isRectilinear = true;
  }
  const int count = coordinateCount(segment);
  for (int n = 0; n < count; ++n) out_.coordinates.push_back(coordinates[n]);
  out_.segments.push_back(segment);
  ++path_.segmentCount;

  switch (segment) {
    case Operator::closePath: return addLine(subpathStart_);
    case Operator::lineTo: return addLine({coordinates[0], coordinates[1]});
    case Operator::rectangle:
      // Two opposite corners are enough for the box, even with a negative width: 10 20 -5 30 adds
      // (5, 50), then (10, 20), which gives 5 20 10 50. The origin comes last, because it becomes
      // the current point.
      addPoint({coordinates[0] + coordinates[2], coordinates[1] + coordinates[3]});
      [[fallthrough]];
    case Operator::moveTo: subpathStart_ = {coordinates[0], coordinates[1]}; return addPoint(subpathStart_);
    default:
      // Control points enter the box too, so it may be larger than the curve itself.
      path_.isRectilinear = false;
      for (int n = 0; n < count; n += 2) addPoint({coordinates[n], coordinates[n + 1]});
  }
}

void PathBuilder::addPoint(BXRealPoint point) {
  FloatRect& box = path_.bounds;
  box = {std::min(box.x0, point.x), std::min(box.y0, point.y), std::max(box.x1, point.x),
         std::max(box.y1, point.y)};
  current_ = point;
}

void PathBuilder::addLine(BXRealPoint to) {
  // Compare before addPoint() moves current_. One slanted line clears the flag for the whole path.
  if (to.x != current_.x && to.y != current_.y) path_.isRectilinear = false;
  addPoint(to);
}

/* Whether the path is one upright rectangle: a single `re`, or a moveto and lines around four corners. */
bool PathBuilder::IPPathIsRect() const {
  // back() needs a segment, so finish() requires an open path.
  std::span<const Operator> segments = out_.segmentsOf(path_);
  const bool closed = segments.back() == Operator::closePath;
  if (closed) segments = segments.first(segments.size() - 1);
  if (segments.size() == 1) return segments[0] == Operator::rectangle;
  if (!path_.isRectilinear || segments.size() < 4 || segments.size() > 5 || segments[0] != Operator::moveTo)
    return false;
  for (Operator segment : segments.subspan(1))
    if (segment != Operator::lineTo) return false;

  const float* c = &out_.coordinates[path_.firstCoordinate];
  // Only five segments have c[8] and c[9]. Four points count when a closepath, a fill or the close
  // flag supplies the last side.
  const bool returns = segments.size() == 5 ? c[8] == c[0] && c[9] == c[1]
                                            : closed || path_.fills() || (path_.flags & PathRecord::close);
  const bool acrossFirst = c[1] == c[3] && c[2] == c[4] && c[5] == c[7] && c[6] == c[0];
  const bool upFirst = c[0] == c[2] && c[3] == c[5] && c[4] == c[6] && c[7] == c[1];
  return returns && (acrossFirst || upFirst);
}

uint32_t PathBuilder::finish(uint16_t flags) {
  path_.flags = flags;
  // This adds no segment, but a slanted closing side must clear isRectilinear before the shape is
  // tested.
  if (flags & PathRecord::close) addLine(subpathStart_);
  path_.isRectangle = IPPathIsRect();
  out_.paths.push_back(std::exchange(path_, {}));
  return static_cast<uint32_t>(out_.paths.size() - 1);
}

}  // namespace tovk
