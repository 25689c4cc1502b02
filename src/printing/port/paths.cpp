/* Path output, clipping, filling and stroking. A path is written only when an operator needs it. */
#include "printing/port/far_paths.h"
#include "printing/port/print_port.h"

namespace tovk {
namespace {

using graphics::Path;
using graphics::Point;
using graphics::Rect;

constexpr size_t rectangleSteps = 5, rectanglePoints = 4;

/* Whether the steps begin with a closed, axis-aligned rectangle whose first side is horizontal. `p` holds
 * the points of the steps. */
bool beginsWithRectangle(std::span<const Path::Step> steps, const Point* p) {
  constexpr Path::Step rectangle[rectangleSteps] = {Path::move, Path::line, Path::line, Path::line,
                                                    Path::close};
  return steps.size() >= rectangleSteps && std::equal(rectangle, rectangle + rectangleSteps, steps.begin()) &&
         p[0].y == p[1].y && p[1].x == p[2].x && p[2].y == p[3].y && p[3].x == p[0].x;
}

/* Writes path segments. If there is no current point, the first segment starts at its own first point, as
 * in rendering. */
void writeSteps(PSOutput& out, std::span<const Path::Step> steps, const Point* p, bool hasCurrentPoint) {
  if (!hasCurrentPoint && steps[0] != Path::move) out.print("%F %F m\n", p->x, p->y);
  while (!steps.empty()) {
    if (beginsWithRectangle(steps, p)) {
      out.print("%F %F %F %F re\n", p->x, p->y, p[2].x - p->x, p[2].y - p->y);
      p += rectanglePoints;
      steps = steps.subspan(rectangleSteps);
      continue;
    }
    switch (steps[0]) {
      case Path::move:
      case Path::line:
        out.print(steps[0] == Path::move ? "%F %F m\n" : "%F %F l\n", p->x, p->y);
        ++p;
        break;
      case Path::curve:
        out.print("%F %F %F %F %F %F c\n", p[0].x, p[0].y, p[1].x, p[1].y, p[2].x, p[2].y);
        p += 3;
        break;
      case Path::close: out.print("h\n"); break;
    }
    steps = steps.subspan(1);
  }
}

Rect boundsOf(const Path& path) {
  Rect box = noBounds;
  for (const Point& p : path.points) box = unite(box, {p.x, p.y, p.x, p.y});
  return box;
}

}  // namespace

class PDPSPrintPortImpl::SimpleOp final : public MarkingOp {
 public:
  SimpleOp(PDPSPrintPortImpl& port, const char* markOp, const char* clipOp)
      : port_(port), markOp_(markOp), clipOp_(clipOp) {}

  void Mark() override {
    port_.writePath();
    port_.markPlates([this] { port_.out.print("%s\n", markOp_); }, "n\r\n");
    port_.written().pathSteps = port_.written().pathPoints = 0;
  }
  void Clip() override {
    port_.writePath();
    port_.out.print("%s\n", clipOp_);
    port_.NewPath();
  }

 private:
  PDPSPrintPortImpl& port_;
  const char* const markOp_;
  const char* const clipOp_;
};

/* Writes the segments of the current path that have not been written yet. */
void PDPSPrintPortImpl::writePath() {
  const Path& wanted = state().path;
  PrintGStateRec& record = written();
  if (record.pathSteps == wanted.steps.size() || !canMark()) return;
  writeSteps(out, std::span(wanted.steps).subspan(record.pathSteps), wanted.points.data() + record.pathPoints,
             record.pathSteps > 0);
  record.pathSteps = wanted.steps.size();
  record.pathPoints = wanted.points.size();
}

void PDPSPrintPortImpl::NewPath() {
  StatePort::NewPath();
  written().pathPoints = 0;
  if (std::exchange(written().pathSteps, 0) > 0) guarded([&] { out.write("n\r\n"); });
}

/* If the current path reaches very far beyond the clip, replaces it by one that paints the same inside the
 * clip but stays nearer. */
void PDPSPrintPortImpl::confinePath(bool closesSubpaths) {
  constexpr double farthest = 2e4; /* in device space; more than the largest sheet */
  const graphics::Matrix& matrix = state().matrix;
  Rect visible = written().clipBox;
  /* A glyph procedure has no clip of its own. Measure from the origin of its user space. */
  if (written().inGlyph && isUnbounded(visible)) visible = matrix.map(Rect{});
  if (isUnbounded(visible) || holdsNothing(visible) || !matrix.inverse()) return;
  const graphics::LineStyle& line = state().line;
  const double strokeReach = closesSubpaths ? 0 : std::fabs(line.width) * std::max(line.miterLimit, 2.0);
  const Rect box = outset(unmapBounds(outset(visible, farthest), matrix), strokeReach);
  if (IPRectContains(box, boundsOf(state().path))) return;
  Path confined = confinedTo(box, state().path, closesSubpaths);
  NewPath();
  changed().path = std::move(confined);
}

void PDPSPrintPortImpl::clipWith(const char* op) {
  guarded([&] {
    if (!canMark() || state().path.empty()) {
      out.print("0 0 0 0 rectclip\n");
      written().pathSteps = written().pathPoints = 0;
      written().clipBox = {};
      return;
    }
    confinePath(true);
    writePath();
    out.print("%s\n", op);
    written().clipBox = written().clipBox & state().matrix.map(boundsOf(state().path));
  });
}

void PDPSPrintPortImpl::Clip() { clipWith("W"); }
void PDPSPrintPortImpl::EOClip() { clipWith("eoclip"); }

void PDPSPrintPortImpl::paintPath(const char* markOp, const char* clipOp, bool closesSubpaths) {
  if (state().path.empty()) return;
  SimpleOp op(*this, markOp, clipOp);
  guarded([&] {
    confinePath(closesSubpaths);
    Paint(op);
  });
}

void PDPSPrintPortImpl::Fill() { paintPath("f", "W", true); }
void PDPSPrintPortImpl::EOFill() { paintPath("eofill", "eoclip", true); }
void PDPSPrintPortImpl::Stroke() { paintPath("S", "strokepath W", false); }

void PDPSPrintPortImpl::RectFill(const Rect& rect) {
  NewPath();
  Rectangle(rect.x0, rect.y0, rect.x1, rect.y1);
  Fill();
}

}  // namespace tovk
