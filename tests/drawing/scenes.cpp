#include "scenes.h"

#include <cmath>
#include <numbers>

using namespace tovk;
using namespace tovk::graphics;

namespace {

ColorSpaceRef rgb() { return ColorSpace::device(ColorSpace::rgb); }

void color(Port& port, float r, float g, float b) {
  port.SetColorServer(ConstantPaint::make(rgb(), {r, g, b}), Matrix{}, false);
}

void circle(Port& port, double x, double y, double r) {
  const double k = r * 0.5523;
  port.MoveTo({x + r, y});
  port.CurveTo({x + r, y + k}, {x + k, y + r}, {x, y + r});
  port.CurveTo({x - k, y + r}, {x - r, y + k}, {x - r, y});
  port.CurveTo({x - r, y - k}, {x - k, y - r}, {x, y - r});
  port.CurveTo({x + k, y - r}, {x + r, y - k}, {x + r, y});
  port.ClosePath();
}

void star(Port& port, double x, double y, double r) {
  for (int i = 0; i < 5; ++i) {
    const double angle = i * 4 * std::numbers::pi / 5 - std::numbers::pi / 2;
    const Point p{x + r * std::cos(angle), y + r * std::sin(angle)};
    i ? port.LineTo(p) : port.MoveTo(p);
  }
  port.ClosePath();
}

void strokes(Port& port) {
  const LineCap caps[] = {LineCap::butt, LineCap::round, LineCap::square};
  const LineJoin joins[] = {LineJoin::miter, LineJoin::round, LineJoin::bevel};
  for (int i = 0; i < 3; ++i) {
    port.SetLineCap(caps[i]);
    port.SetLineJoin(joins[i]);
    port.SetLineWidth(12);
    color(port, 0.2f, 0.3f, 0.7f);
    const double x = 20 + 75 * i;
    port.MoveTo({x, 50}), port.LineTo({x + 25, 15}), port.LineTo({x + 50, 50}), port.Stroke();
    port.SetLineDash(0, {18, 14});
    port.SetLineWidth(6);
    port.MoveTo({x, 75}), port.CurveTo({x + 15, 55}, {x + 35, 115}, {x + 55, 75}), port.Stroke();
    port.SetLineDash(0, {0, 9});
    port.MoveTo({x, 105}), port.LineTo({x + 55, 105}), port.Stroke();
    port.SetLineDash(0, {});
    port.SetLineWidth(5);
    port.MoveTo({x, 125}), port.LineTo({x + 45, 125}), port.LineTo({x + 8, 150}), port.ClosePath(),
        port.Stroke();
  }
  port.SetLineWidth(0);
  port.SetLineCap(LineCap::butt);
  port.MoveTo({10, 165}), port.LineTo({230, 170}), port.Stroke();
  /* An oval pen. */
  port.GSave();
  port.Concat({3, 0, 0, 0.7, 0, 0});
  port.SetLineWidth(5);
  port.SetLineJoin(LineJoin::round);
  circle(port, 40, 270, 18), port.Stroke();
  port.GRestore();
}

void fills(Port& port) {
  color(port, 0.8f, 0.2f, 0.1f);
  star(port, 50, 50, 45), port.Fill();
  star(port, 150, 50, 45), port.EOFill();
  color(port, 0, 0.5f, 0.3f);
  circle(port, 50, 150, 40), circle(port, 50, 150, 25), port.Fill();
  circle(port, 150, 150, 40), circle(port, 150, 150, 25), port.EOFill();
  port.SetAlpha(0.5, false);
  color(port, 0, 0, 1);
  port.Rectangle(20.5, 90.25, 180.5, 110.75), port.Fill();
}

void clips(Port& port) {
  port.GSave();
  star(port, 50, 50, 48), port.Clip(), port.NewPath();
  for (int i = 0; i < 10; ++i) {
    color(port, i % 2 ? 1 : 0, 0.4f, i % 2 ? 0 : 0.8f);
    port.Rectangle(i * 10, 0, i * 10 + 10, 100), port.Fill();
  }
  port.GRestore();
  port.GSave();
  circle(port, 135, 50, 35), port.Clip(), port.NewPath();
  circle(port, 165, 50, 35), port.Clip(), port.NewPath();
  color(port, 0.5f, 0, 0.5f);
  port.Rectangle(0, 0, 200, 100), port.Fill();
  port.GRestore();
}

}  // namespace

const std::vector<Scene>& scenes() {
  static const std::vector<Scene> all = {
      {"strokes", 240, 215, strokes},
      {"fills", 200, 200, fills},
      {"clips", 200, 100, clips},
  };
  return all;
}
