/* A path is flattened in user space and cut into dashes, and each piece is outlined: along its left side,
 * around its end, back along its right side and around its start. All outlines have the same winding
 * direction, so overlaps never leave holes. The outline is mapped to device space last, so that a
 * non-uniform matrix gives an elliptical pen. */
#include "platform/graphics/raster/stroke.h"

#include <functional>
#include <numbers>
#include <span>

namespace tovk::graphics {
namespace {

constexpr double finestPeriod = 0.1;   /* pixels; a shorter dash pattern is drawn solid */
constexpr double roundingError = 1e-8; /* periods; a dash ends with its line if it ends this close to it */
constexpr double mostPeriods = 20000;  /* dash patterns along one line; with more it is drawn solid */
constexpr size_t mostPoints = 1 << 23; /* limit on the outline points of one stroke */
constexpr double finestArc = 0.01;     /* the smallest angle between two points of an arc, in radians */

/* Whether the points differ only by rounding errors, so that the line between them has no direction. */
bool coincide(Point p, Point q) {
  return std::fabs(p.x - q.x) + std::fabs(p.y - q.y) <= 1e-12 * (std::fabs(p.x) + std::fabs(p.y));
}

class Outliner {
 public:
  Outliner(const LineStyle& style, double width, const Matrix& matrix, double tolerance, Polygons& out)
      : style_(style), radius_(width / 2), matrix_(matrix), out_(out) {
    const double sagitta = std::clamp(tolerance / std::max(radius_, 1e-9), 1e-6, 0.5);
    arcStep_ = std::max(2 * std::acos(1 - sagitta), finestArc);
  }

  /* Whether the limit on outline points is reached. From then on lines are solid, and arcs are left out. */
  bool full() const { return out_.points.size() > mostPoints; }

  void chain(const Point* points, size_t count, bool closed) {
    points_.clear();
    for (size_t i = 0; i < count; ++i)
      if (points_.empty() || !coincide(points_.back(), points[i])) points_.push_back(points[i]);
    if (closed && points_.size() > 1 && coincide(points_.front(), points_.back())) points_.pop_back();
    if (points_.size() < 2) {
      if (count > 1 || closed) speck();
      return;
    }
    const size_t edges = points_.size() - (closed ? 0 : 1);
    directions_.resize(edges);
    lengths_.resize(edges);
    for (size_t i = 0; i < edges; ++i) {
      const Point along = points_[(i + 1) % points_.size()] - points_[i];
      lengths_[i] = length(along);
      directions_[i] = along * (1 / lengths_[i]);
    }
    /* Where a path goes back the way that it came, its left side is an outline of the whole stroke. The right
     * side would cover the stroke again, and its smoothed edges would look thicker. */
    const bool leftSideOnly = returns(edges);
    if (closed) {
      for (size_t i = 0; i < edges; ++i) corner(points_[i], (i + edges - 1) % edges, i, 1);
      out_.endChain(true);
      if (leftSideOnly) return;
      for (size_t i = edges; i-- > 0;) corner(points_[i], i, (i + edges - 1) % edges, -1);
    } else {
      cap(points_[0], directions_[0] * -1);
      for (size_t i = 1; i < edges; ++i) corner(points_[i], i - 1, i, 1);
      if (!leftSideOnly) {
        cap(points_[edges], directions_[edges - 1]);
        for (size_t i = edges; i-- > 1;) corner(points_[i], i, i - 1, -1);
      }
    }
    out_.endChain(true);
  }

 private:
  void emit(Point p) {
    p = matrix_.map(p);
    if (bringNear(p)) out_.points.push_back(p);
  }
  static Point leftOf(Point direction) { return {-direction.y, direction.x}; }
  /* Whether the path goes to some point and back through the same points. */
  bool returns(size_t edges) const {
    for (size_t i = 0; i <= edges / 2; ++i)
      if (!(points_[i] == points_[(edges - i) % points_.size()])) return false;
    return true;
  }

  /* A subpath of zero length, or a dash that only begins where its path ends. Round caps make it a dot;
   * square ones cannot be placed without a direction. */
  void speck() {
    if (style_.cap != LineCap::round) return;
    cap(points_[0], {-1, 0});
    cap(points_[0], {1, 0});
    out_.endChain(true);
  }

  /* Emits the cap of a line that ends at `p`, from the line's left side to its right side. */
  void cap(Point p, Point direction) {
    const Point side = leftOf(direction) * radius_, ahead = direction * radius_;
    switch (style_.cap) {
      case LineCap::butt:
        emit(p + side);
        emit(p - side);
        break;
      case LineCap::square:
        emit(p + side + ahead);
        emit(p - side + ahead);
        break;
      case LineCap::round:
        emit(p + side);
        arc(p, side, -std::numbers::pi);
        emit(p - side);
        break;
    }
  }

  /* Emits the points of an arc around `p`, without its two end points. The arc starts at p + `from` and
   * turns by `angle` radians. */
  void arc(Point p, Point from, double angle) {
    const double fineness = std::fabs(angle) / arcStep_;
    if (std::isnan(fineness) || full()) return; /* an infinite point or width leaves no angle */
    const int steps = static_cast<int>(std::ceil(fineness));
    for (int i = 1; i < steps; ++i) {
      const double turn = angle * i / steps, c = std::cos(turn), s = std::sin(turn);
      emit(p + Point{from.x * c - from.y * s, from.x * s + from.y * c});
    }
  }

  /* Emits the left side of the join between edges `before` and `after`. `way` is 1 going forwards and -1
   * going backwards. */
  void corner(Point p, size_t before, size_t after, double way) {
    const Point in = directions_[before] * way, out = directions_[after] * way;
    const Point sideIn = leftOf(in) * radius_, sideOut = leftOf(out) * radius_;
    const double cosine = dot(in, out), sine = cross(in, out);
    const bool inner = sine > 0 || (sine == 0 && (cosine > 0 || way < 0));
    /* The borders of the two edges meet at `tip`, so far from the corner along each edge: the tangent of half
     * the turn. Its second form stays exact where a line goes back the way that it came. */
    const double reach = radius_ * std::fabs(cosine > 0 ? sine / (1 + cosine) : (1 - cosine) / sine);
    const Point tip = sideIn + in * (inner ? -reach : reach);
    if (inner) {
      /* If both edges are long enough, their borders meet on the inner side of the turn; otherwise the
       * outline detours through `p`. */
      if (2 * reach <= std::min(lengths_[before], lengths_[after])) return emit(p + tip);
      emit(p + sideIn);
      emit(p);
      emit(p + sideOut);
      return;
    }
    const bool smooth = cosine > 0.97; /* nearly straight, as within a flattened curve */
    if (smooth ||
        (style_.join == LineJoin::miter && 2 <= style_.miterLimit * style_.miterLimit * (1 + cosine)))
      return emit(p + tip);
    emit(p + sideIn);
    if (style_.join == LineJoin::round) arc(p, sideIn, -std::acos(std::clamp(cosine, -1.0, 1.0)));
    emit(p + sideOut);
  }

  const LineStyle& style_;
  const double radius_;
  const Matrix matrix_;
  double arcStep_;
  Polygons& out_;
  std::vector<Point> points_, directions_;
  std::vector<double> lengths_;
};

/* Whether the points are not all equal. */
bool hasDirection(std::span<const Point> points) {
  return std::adjacent_find(points.begin(), points.end(), std::not_equal_to<>()) != points.end();
}

class Dasher {
 public:
  Dasher(const LineStyle& style, double period, const Rect& visible, double reach, Outliner& outliner)
      : dashes_(style.dashes),
        period_(period),
        phase_(std::fmod(style.phase, period)),
        visible_(visible),
        reach_(reach),
        outliner_(outliner) {
    if (phase_ < 0) phase_ += period_;
  }

  void chain(const Point* points, size_t count, bool closed) {
    restart();
    if (!hasDirection({points, count})) {
      if (on()) outliner_.chain(points, count, closed);
      return;
    }
    first_.clear();
    piece_.clear();
    const bool startsOn = on();
    if (startsOn) piece_.push_back(points[0]);
    whole_ = true;
    for (size_t i = 1; i < count + closed; ++i) line(points[i - 1], points[i % count]);
    if (closed && startsOn && on() && !first_.empty()) {
      piece_.insert(piece_.end(), first_.begin(), first_.end()); /* the last dash runs on into the first */
      first_.clear();
    } else if (closed && startsOn && on() && whole_) {
      return outliner_.chain(points, count, true); /* a single dash covers the whole path */
    }
    finish();
    if (!first_.empty()) outliner_.chain(first_.data(), first_.size(), false);
  }

 private:
  bool on() const { return index_ % 2 == 0; }
  void restart() {
    index_ = 0;
    left_ = dashes_[0];
    advance(phase_);
  }
  /* Moves the distance `way` along the dash pattern without drawing. */
  void advance(double way) {
    way = std::fmod(way, period_);
    while (way > 0 && way >= left_) {
      way -= left_;
      next();
    }
    left_ -= way;
  }
  void next() {
    ++index_;
    if (index_ == dashes_.size() * 2) index_ = 0;
    left_ = dashes_[index_ % dashes_.size()];
  }

  /* Returns the range of distances from `p` along `direction` in which the stroke can touch `visible_`. If
   * it cannot, the range's start is greater than its end. */
  std::pair<double, double> inSight(Point p, Point direction) const {
    double first = 1e300, last = -1e300, left = 1e300, right = -1e300;
    for (Point corner : {Point{visible_.x0, visible_.y0}, Point{visible_.x1, visible_.y0},
                         Point{visible_.x0, visible_.y1}, Point{visible_.x1, visible_.y1}}) {
      const double along = dot(corner - p, direction), aside = cross(direction, corner - p);
      first = std::min(first, along);
      last = std::max(last, along);
      left = std::min(left, aside);
      right = std::max(right, aside);
    }
    if (!(left <= reach_ && right >= -reach_)) return {0, -1};
    return {first - reach_, last + reach_};
  }

  void line(Point p, Point q) {
    double total = length(q - p);
    if (total == 0) return;
    const Point direction = (q - p) * (1 / total);
    auto [from, to] = inSight(p, direction);
    from = std::max(from, 0.0);
    to = std::min(to, total);
    if (!(from < to)) from = to = total;
    if (from > 2 * period_) {
      /* The start of the line is invisible: end the current dash, and go on at `from`. Distances are measured
       * from there, because next to a huge distance a short dash would be rounded away. */
      finish();
      advance(from);
      p = p + direction * from;
      to -= from;
      total -= from;
      if (on()) piece_.push_back(p);
    }
    const double end = to > total - 2 * period_ ? total : to;
    double at = 0;
    if (end / period_ > mostPeriods || outliner_.full()) { /* the dashes are too dense or many: draw solid */
      const Point solid[] = {p, p + direction * end};
      outliner_.chain(solid, 2, false);
      finish();
      at = end;
      left_ = 0;
    }
    const double slack = roundingError * period_;
    while (at + left_ <= end + slack && !outliner_.full()) {
      at += left_;
      if (at > end - slack) at = end;
      const Point here = at < total ? p + direction * at : q;
      if (on()) {
        piece_.push_back(here);
        /* Give a dash of length 0 a tiny length, so that its caps know the direction of the line. */
        if (piece_.size() == 1 || (piece_.size() == 2 && piece_[0] == here))
          piece_ = {here - direction * (1e-6 * period_), here};
        finish();
      }
      next();
      if (on()) piece_.push_back(here);
    }
    left_ -= end - at;
    if (left_ < 0) left_ = 0;
    if (end < total) {
      if (on()) piece_.push_back(p + direction * end); /* a dash that ends out of sight */
      finish();
      advance(total - end);
    }
    if (on()) piece_.push_back(q);
  }

  void finish() {
    if (piece_.size() > 1) {
      if (whole_)
        first_ = piece_; /* the first dash may have to be joined to the last */
      else
        outliner_.chain(piece_.data(), piece_.size(), false);
    }
    whole_ = false;
    piece_.clear();
  }

  const std::vector<double>& dashes_;
  const double period_;
  double phase_;
  const Rect visible_;
  const double reach_; /* how far the stroke extends beyond its center line */
  Outliner& outliner_;
  size_t index_ = 0;  /* index into `dashes_` repeated twice, so that even always means a dash */
  double left_ = 0;   /* remaining length of the current dash or gap */
  bool whole_ = true; /* no dash has ended since the start of the chain */
  std::vector<Point> piece_, first_;
};

/* The length of the pattern, or 0 for a solid line. */
double periodOf(const LineStyle& style, double scale) {
  double sum = 0;
  for (double dash : style.dashes) {
    if (!(dash >= 0)) return 0;
    sum += dash;
  }
  if (style.dashes.size() % 2) sum *= 2;
  return std::isfinite(sum) && std::isfinite(style.phase) && sum * scale >= finestPeriod ? sum : 0;
}

}  // namespace

void stroke(const Path& path, const LineStyle& style, const Matrix& matrix, const IntRect& visible,
            double tolerance, Polygons& out) {
  const std::optional<Matrix> back = matrix.inverse();
  const double scale = matrix.scale();
  /* A line of width 0 is one device pixel wide, and so is any line under a singular matrix. */
  const bool thinnest = !(style.width > 0) || !back;
  const double width = thinnest ? 1 : std::min(style.width, 1e12);
  const Matrix toDevice = thinnest ? Matrix{} : matrix;
  const double unit = thinnest ? 1 : std::max(std::hypot(matrix.a, matrix.b), std::hypot(matrix.c, matrix.d));

  Outliner outliner(style, width, toDevice, tolerance / unit, out);

  LineStyle dashed = style;
  if (thinnest) {
    for (double& dash : dashed.dashes) dash *= scale;
    dashed.phase *= scale;
  }
  const double period = periodOf(dashed, thinnest ? 1 : scale);
  const Rect box = thinnest ? rectOf(visible) : back->map(rectOf(visible));
  const double reach = width / 2 * std::clamp(style.miterLimit, 1.5, 10.0);
  Dasher dasher(dashed, period > 0 ? period : 1, box, reach, outliner);

  /* Dashes need the full length of each curve. A solid stroke needs only what is within reach of `box`, even
   * with the longest miters. */
  const double spike = width / 2 * std::max(style.miterLimit, 1.5);
  const Rect needed = {box.x0 - spike, box.y0 - spike, box.x1 + spike, box.y1 + spike};
  Polygons chains;
  flatten(path, thinnest ? matrix : Matrix{}, tolerance / unit, chains, period > 0 ? everywhere : needed,
          style.join == LineJoin::miter);
  uint32_t start = 0;
  for (const Polygons::Chain& chain : chains.chains) {
    const Point* points = chains.points.data() + start;
    const size_t count = chain.end - start;
    start = chain.end;
    if (period > 0)
      dasher.chain(points, count, chain.closed);
    else
      outliner.chain(points, count, chain.closed);
  }
}

}  // namespace tovk::graphics
