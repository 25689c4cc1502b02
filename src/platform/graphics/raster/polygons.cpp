#include "platform/graphics/raster/polygons.h"

namespace tovk::graphics {

namespace {

/* Returns the number of equal parameter steps that keeps the chords within `tolerance` of the curve. The
 * second differences of the control points bound the curve's second derivative. */
int stepsOf(Point p0, Point p1, Point p2, Point p3, double tolerance) {
  const Point u = p0 - p1 * 2 + p2, v = p1 - p2 * 2 + p3;
  const double bend = std::sqrt(std::max(dot(u, u), dot(v, v)));
  return static_cast<int>(std::clamp(std::ceil(std::sqrt(0.75 * bend / tolerance)), 1.0, 1000.0));
}

/* Returns a bit for each side of `box` that the point lies beyond. */
int sidesBeyond(Point p, const Rect& box) {
  return (p.x < box.x0) | (p.x > box.x1) << 1 | (p.y < box.y0) << 2 | (p.y > box.y1) << 3;
}

/* Whether lines in these directions meet at more than some 14 degrees. */
bool turnsSharply(Point from, Point to) {
  const double along = dot(from, to);
  return along < 0 || along * along < 0.94 * dot(from, from) * dot(to, to);
}

/* Adds a curve as lines. Of a run of points that all lie beyond one side of `visible`, only the first two and
 * the last two are kept: with them, a stroke has the same joins where it comes into sight. `withTangents` is
 * as for `flatten`. */
void addCurve(Point p0, Point p1, Point p2, Point p3, double tolerance, const Rect& visible,
              bool withTangents, std::vector<Point>& out) {
  int run = 0, common = 0; /* the number of points in the run, and the sides that they all lie beyond */
  const auto add = [&](Point p) {
    const int sides = sidesBeyond(p, visible);
    run = common & sides ? run + 1 : 1;
    common = run > 1 ? common & sides : sides;
    if (run > 4) {
      out.end()[-2] = out.back();
      out.back() = p;
    } else {
      out.push_back(p);
    }
  };
  constexpr size_t mostPoints = 1 << 23; /* beyond these, a curve is one line */
  const bool isFull = out.size() >= mostPoints;
  const int steps = isFull ? 1 : stepsOf(p0, p1, p2, p3, tolerance);
  const Point c = (p1 - p0) * 3, b = (p2 - p1) * 3 - c, a = p3 - p0 - c - b;
  const auto pointAt = [&](double t) { return ((a * t + b) * t + c) * t + p0; };
  const auto directionAt = [&](double t) { return (a * (3 * t) + b * 2) * t + c; };
  /* Adds points where the curve turns within a step, or a stroke would get a long spike there. */
  const auto addTurn = [&](const auto& self, double from, double to, int halvings) -> void {
    if (halvings == 0 || !turnsSharply(directionAt(from), directionAt(to))) return;
    const double middle = (from + to) / 2;
    self(self, from, middle, halvings - 1);
    add(pointAt(middle));
    self(self, middle, to, halvings - 1);
  };
  const bool mayTurnBack =
      withTangents && !isFull &&
      (dot(p1 - p0, p2 - p1) < 0 || dot(p2 - p1, p3 - p2) < 0 || dot(p1 - p0, p3 - p2) < 0);
  constexpr int mostHalvings = 16;
  constexpr double besideEnd = 1e-3;
  double from = besideEnd / steps;
  if (withTangents) add(pointAt(from));
  for (int i = 1; i <= steps; ++i) {
    const double to = (i < steps ? i : steps - besideEnd) / steps;
    if (mayTurnBack) addTurn(addTurn, from, to, mostHalvings);
    if (withTangents || i < steps) add(pointAt(to));
    from = to;
  }
  add(p3);
}

}  // namespace

void flatten(const Path& path, const Matrix& matrix, double tolerance, Polygons& out, const Rect& visible,
             bool withTangents) {
  const Point* p = path.points.data();
  Point start, current;
  bool open = false;   /* whether `start` has been added to the chain */
  bool closed = false; /* whether the last step closed a chain, so that another one closes nothing */
  auto begin = [&] {
    if (!open) out.points.push_back(start);
    open = true;
  };
  for (Path::Step step : path.steps) {
    Point to[3];
    const int count = step == Path::close ? 0 : step == Path::curve ? 3 : 1;
    bool sound = true;
    for (int i = 0; i < count; ++i) {
      to[i] = matrix.map(*p++);
      sound &= bringNear(to[i]);
    }
    if (!sound || (step == Path::close && closed)) continue;
    closed = step == Path::close;
    switch (step) {
      case Path::move:
        out.endChain(false);
        start = current = to[0];
        open = false;
        break;
      case Path::line:
        begin();
        out.points.push_back(current = to[0]);
        break;
      case Path::curve:
        begin();
        addCurve(current, to[0], to[1], to[2], tolerance, visible, withTangents, out.points);
        current = to[2];
        break;
      case Path::close:
        begin();
        out.endChain(true);
        current = start;
        open = false;
        break;
    }
  }
  out.endChain(false);
}

void alignDirections(Polygons& polygons) {
  constexpr size_t mostChains = 64;  /* each is compared with all before it */
  constexpr double sameEdge = 0.004; /* pixels: about what the rasterizer can tell apart */
  if (polygons.chains.size() < 2 || polygons.chains.size() > mostChains) return;
  std::vector<Rect> boxes;
  std::vector<std::span<Point>> backward;
  uint32_t begin = 0;
  for (const Polygons::Chain& chain : polygons.chains) {
    const std::span<Point> points(&polygons.points[begin], chain.end - begin);
    begin = chain.end;
    double area = 0;
    Point last = points.back();
    for (Point p : points) {
      area += (last.x - p.x) * (last.y + p.y);
      last = p;
    }
    const Rect box = boxOf(points);
    for (const Rect& other : boxes) {
      const Rect common = other & box;
      if (common.width() > sameEdge && common.height() > sameEdge) return;
    }
    boxes.push_back(box);
    if (area < 0) backward.push_back(points);
  }
  for (std::span<Point> points : backward) std::reverse(points.begin(), points.end());
}

}  // namespace tovk::graphics
