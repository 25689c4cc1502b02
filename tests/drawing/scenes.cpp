/*
 * Draws small test pictures through the abstract Port and lists them, with their names and sizes,
 * in the table that scenes() returns. A scene function sets paint, line style or matrix on the
 * port, builds a path and then paints it, so state must be set before the Fill, Stroke or Show
 * that uses it. The scenes call NewPath after each Clip but go straight on after Fill and Stroke,
 * counting on painting to use up the path and on clipping to leave it. Some scenes end with alpha
 * or blending mode changed, so each needs a fresh port or a save around it. Masks and pattern
 * cells are first recorded in a DisplayListPort by the same helpers and then handed to a paint.
 */
#include "scenes.h"

#include <cmath>
#include <numbers>

#include "platform/graphics/paints/replay_paint.h"
#include "platform/graphics/paints/shading.h"

using namespace tovk;
using namespace tovk::graphics;

namespace {

ColorSpaceRef rgb() { return ColorSpace::device(ColorSpace::rgb); }

// Flat colors go through the same color server as gradients, images and patterns, so the latest
// call replaces whichever paint was there.
void color(Port& port, float r, float g, float b) {
  port.SetColorServer(ConstantPaint::make(rgb(), {r, g, b}), Matrix{}, false);
}

// Adds a closed subpath of four cubic curves whose handles are 0.5523 of the radius long, which is
// very close to a true circle. It paints nothing, so several calls can gather in one path. The
// direction is the same each time, and fills() depends on that.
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
    // Each step turns 144 degrees, so every second point of a pentagon is visited and the sides
    // cross. The middle is wound around twice: Fill covers it and EOFill leaves it open. Taking
    // off a quarter turn puts the first point at the top, as y grows downward.
    const double angle = i * 4 * std::numbers::pi / 5 - std::numbers::pi / 2;
    const Point p{x + r * std::cos(angle), y + r * std::sin(angle)};
    i ? port.LineTo(p) : port.MoveTo(p);
  }
  port.ClosePath();
}

void strokes(Port& port) {
  const LineCap caps[] = {LineCap::butt, LineCap::round, LineCap::square};
  const LineJoin joins[] = {LineJoin::miter, LineJoin::round, LineJoin::bevel};
  // Three columns, at x = 20, 95 and 170, pair cap i with join i.
  for (int i = 0; i < 3; ++i) {
    port.SetLineCap(caps[i]);
    port.SetLineJoin(joins[i]);
    port.SetLineWidth(12);
    color(port, 0.2f, 0.3f, 0.7f);
    const double x = 20 + 75 * i;
    port.MoveTo({x, 50});
    port.LineTo({x + 25, 15});
    port.LineTo({x + 50, 50});
    port.Stroke();
    port.SetLineDash(0, {18, 14});
    port.SetLineWidth(6);
    port.MoveTo({x, 75});
    port.CurveTo({x + 15, 55}, {x + 35, 115}, {x + 55, 75});
    port.Stroke();
    // Dashes of no length show only their caps: nothing for butt, dots 6 across for round and
    // squares for square, one every 9 units.
    port.SetLineDash(0, {0, 9});
    port.MoveTo({x, 105});
    port.LineTo({x + 55, 105});
    port.Stroke();
    // An empty list brings back the solid line, which the closed triangle and the next column's
    // first stroke need.
    port.SetLineDash(0, {});
    port.SetLineWidth(5);
    port.MoveTo({x, 125});
    port.LineTo({x + 45, 125});
    port.LineTo({x + 8, 150});
    port.ClosePath();
    port.Stroke();
  }
  // In PostScript terms a width of 0 is the thinnest line the device can draw.
  port.SetLineWidth(0);
  port.SetLineCap(LineCap::butt);
  port.MoveTo({10, 165});
  port.LineTo({230, 170});
  port.Stroke();
  /* An oval pen. */
  port.GSave();
  // The matrix is set before the path is built, so it stretches both path and pen. The circle at
  // (40, 270) lands at (120, 189) with radii 54 and 12.6, and the pen of 5 becomes 15 wide and 3.5
  // high.
  port.Concat({3, 0, 0, 0.7, 0, 0});
  port.SetLineWidth(5);
  port.SetLineJoin(LineJoin::round);
  circle(port, 40, 270, 18);
  port.Stroke();
  port.GRestore();
}

void fills(Port& port) {
  color(port, 0.8f, 0.2f, 0.1f);
  star(port, 50, 50, 45);
  port.Fill();
  star(port, 150, 50, 45);
  port.EOFill();
  color(port, 0, 0.5f, 0.3f);
  // Both circles run the same way, so the inner disc is wound twice. Fill gives a solid disc, and
  // EOFill below gives a ring.
  circle(port, 50, 150, 40);
  circle(port, 50, 150, 25);
  port.Fill();
  circle(port, 150, 150, 40);
  circle(port, 150, 150, 25);
  port.EOFill();
  port.SetAlpha(0.5, false);
  color(port, 0, 0, 1);
  // The edges fall inside pixels on purpose: at a scale of 1 the left one covers half of its pixel
  // and the top one three quarters.
  port.Rectangle(20.5, 90.25, 180.5, 110.75);
  port.Fill();
}

void clips(Port& port) {
  port.GSave();
  star(port, 50, 50, 48);
  port.Clip();
  port.NewPath();
  for (int i = 0; i < 10; ++i) {
    color(port, i % 2 ? 1 : 0, 0.4f, i % 2 ? 0 : 0.8f);
    port.Rectangle(i * 10, 0, i * 10 + 10, 100);
    port.Fill();
  }
  port.GRestore();
  port.GSave();
  circle(port, 135, 50, 35);
  port.Clip();
  port.NewPath();
  circle(port, 165, 50, 35);
  // A second clip can only narrow the first. What is left is the lens shared by both circles, from
  // x = 130 to 170, and only GRestore widens the clip again.
  port.Clip();
  port.NewPath();
  color(port, 0.5f, 0, 0.5f);
  port.Rectangle(0, 0, 200, 100);
  port.Fill();
  port.GRestore();
}

/* ---- Images ---- */

/* Gray or color samples by place. */
template <class F>
ImageRef image(ColorSpaceRef space, int width, int height, int bits, F&& sample) {
  Image::Parts parts;
  parts.space = space;
  parts.bounds = {0, 0, width, height};
  parts.bitsPerPixel = bits * space->NumComponents();
  ImageRef made = Image::make(parts);
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x)
      for (int c = 0; c < space->NumComponents(); ++c) {
        // Samples are packed from the high bit down. With two-bit gray, x = 5 gives at = 10, which
        // is byte 1 with a shift of 4. The width must divide 8 so that no sample crosses a byte, a
        // sample must fit its bits or it spills into its neighbor, and the OR needs rows that
        // start out as zeros.
        const int at = (x * space->NumComponents() + c) * bits;
        made->row(y)[at / 8] |= static_cast<uint8_t>(sample(x, y, c) << (8 - bits - at % 8));
      }
  return made;
}

/* Paints an image on the unit square, top row up. */
void place(Port& port, const ImageRef& picture, const Matrix& square, uint32_t flags = 0) {
  const double w = picture->width(), h = picture->height();
  port.GSave();
  port.Concat(square);
  // The paint's matrix shrinks sample coordinates to the unit square, and the Concat above carries
  // that square to its place. In a picture 4 wide, sample edge 2 goes to 0.5 and, under {40, 0, 0,
  // 40, 5, 5}, to x = 25.
  port.SetColorServer(ImagePaint::make(picture, {1 / w, 0, 0, 1 / h, 0, 0}, flags), Matrix{}, false);
  port.Rectangle(0, 0, 1, 1);
  port.Fill();
  port.GRestore();
}

// Even squares get 250, 150, 50 and odd ones 40, 120, 200, so a swapped channel or a shift by one
// sample shows at once.
int checkers(int x, int y, int c) { return (x + y) % 2 ? 40 + 80 * c : 250 - 100 * c; }

void images(Port& port) {
  const ImageRef small = image(rgb(), 4, 4, 8, checkers);
  place(port, small, {40, 0, 0, 40, 5, 5});
  place(port, small, {40, 0, 0, 40, 55, 5}, ImagePaint::interpolate);
  place(port, small, {30, 15, -15, 30, 120, 3});
  // Negative scales turn the picture half around, so the origin is its far corner and it covers x
  // from 150 to 190 and y from 5 to 45.
  place(port, small, {-40, 0, 0, -40, 190, 45});
  /* Many samples to a pixel. */
  const ImageRef large = image(rgb(), 400, 400, 8, [](int x, int y, int c) {
    return static_cast<int>(127 + 120 * std::sin((x * x + y * y) / 4000.0 + c));
  });
  place(port, large, {60, 0, 0, 60, 5, 55});
  place(port, large, {45, 25, -25, 45, 100, 52});
  /* Four grays, two bits each, and a stencil of single bits. */
  place(port, image(ColorSpace::device(ColorSpace::gray), 8, 2, 2, [](int x, int, int) { return x % 4; }),
        {55, 0, 0, 20, 140, 55});
  Image::Parts bits = image(ColorSpace::device(ColorSpace::gray), 16, 16, 1, [](int x, int y, int) {
                        return (x - 8) * (x - 8) + (y - 8) * (y - 8) > 40;
                      })->parts;
  bits.decode = {{1, 0}};
  color(port, 0.7f, 0, 0.4f);
  // Here the matrix takes samples, not the unit square: at 2 units a sample the 16 by 16 picture
  // covers 32 by 32.
  port.DrawImage(Image::make(bits), {2, 0, 0, 2, 150, 80}, 1);
  /* One color is left out; the other is indexed. */
  Image::Parts keyed = image(ColorSpace::makeIndexed(rgb(), {255, 200, 0, 0, 0, 0, 0, 120, 255}, 3, 3), 6, 6,
                             8, [](int x, int y, int) { return (x + y) % 3; })
                           ->parts;
  // The key is a range of indexes, here just index 1, so the diagonals where (x + y) % 3 is 1 stay
  // unpainted.
  keyed.colorKey = {{1, 1}};
  place(port, Image::make(keyed), {30, 0, 0, 30, 5, 120});
}

/* ---- Transparency ---- */

FunctionRef between(std::vector<float> from, std::vector<float> to) {
  // With exponent 1 this is a straight line between the two lists, which must be equally long.
  // From {1, 0.2, 0} to {0, 0.4, 1}, input 0.5 gives {0.5, 0.3, 0.5}.
  return InterpolationFunction::make({0, 1}, {}, {std::move(from), std::move(to), 1});
}

// A single function gives all components at once, so it must return as many values as the space
// has.
ShadingParts shadingParts(FunctionRef function, ColorSpaceRef space = rgb()) {
  ShadingParts parts;
  parts.space = std::move(space);
  parts.functions = {std::move(function)};
  return parts;
}

PaintRef across(double x0, double x1, std::vector<float> from, std::vector<float> to) {
  AxialShading::Axis axis;
  axis.start = {x0, 0};
  axis.end = {x1, 0};
  // Extending both ends keeps shapes that reach past x0 or x1 painted, in the end colors.
  axis.extendStart = axis.extendEnd = true;
  return AxialShading::make(shadingParts(between(std::move(from), std::move(to))), axis);
}

void blending(Port& port) {
  for (int i = 0; i < 16; ++i) {
    port.GSave();
    // Four cells to a row, 50 apart: i = 6 is column 2, row 1, and starts at (105, 55).
    port.Concat({1, 0, 0, 1, 5.0 + i % 4 * 50, 5.0 + i / 4 * 50});
    port.SetColorServer(across(0, 45, {1, 0.2f, 0}, {0, 0.4f, 1}), Matrix{}, false);
    port.Rectangle(0, 0, 45, 45);
    port.Fill();
    // The cast needs the sixteen modes to have the values 0 to 15. The mode is set after the
    // backdrop is painted, and GRestore takes it away before the next cell.
    port.SetBlendingMode(static_cast<BlendMode>(i));
    for (int k = 0; k < 3; ++k) {
      color(port, k == 0 ? 0.9f : 0.3f, k == 1 ? 0.8f : 0.4f, k == 2 ? 0.9f : 0.2f);
      port.Rectangle(5, 5 + k * 12, 40, 13 + k * 12);
      port.Fill();
    }
    port.GRestore();
  }
}

/* The sixteen-fold picture of groups: isolated or not, knockout or not, over a rainbow, circles multiplied.
 */
void groups(Port& port) {
  for (int i = 0; i < 4; ++i) {
    const double x = i % 2 * 100, y = i / 2 * 100;
    port.GSave();
    port.Concat({1, 0, 0, 1, x, y});
    port.SetColorServer(across(10, 90, {1, 1, 0}, {0, 0.8f, 1}), Matrix{}, false);
    port.Rectangle(10, 25, 90, 75);
    port.Fill();
    // The top row is isolated and the right column is knockout.
    port.StartTransparencyGroup({0, 0, 100, 100}, {}, i / 2 == 0, i % 2 == 1);
    // Set inside the group, the mode works between the circles: two overlapping grays of 0.8 give
    // 0.64. In a knockout group a later circle replaces the earlier one instead, and only a group
    // that is not isolated multiplies with the rainbow too.
    port.SetBlendingMode(BlendMode::multiply);
    color(port, 0.8f, 0.8f, 0.8f);
    circle(port, 38, 38, 25);
    port.Fill();
    circle(port, 62, 38, 25);
    port.Fill();
    circle(port, 38, 62, 25);
    port.Fill();
    circle(port, 62, 62, 25);
    port.Fill();
    port.EndTransparencyGroup();
    port.GRestore();
  }
  /* A group as a whole, half transparent; its parts do not show through each other. */
  port.GSave();
  // Alpha is set before the group opens, so it weighs the finished group. Between 92 and 108 only
  // the blue counts; set for each square instead, red would shine through.
  port.SetAlpha(0.5, false);
  port.StartTransparencyGroup({80, 80, 120, 120}, {}, false, false);
  color(port, 1, 0, 0);
  port.Rectangle(82, 82, 108, 108);
  port.Fill();
  color(port, 0, 0, 1);
  port.Rectangle(92, 92, 118, 118);
  port.Fill();
  port.EndTransparencyGroup();
  port.GRestore();
}

void masks(Port& port) {
  const TAVRef<DisplayListPort> list = TAVMake<DisplayListPort>();
  list->StartTransparencyGroup({0, 0, 90, 90}, rgb(), true, false);
  list->Rectangle(0, 0, 90, 90);
  list->Clip();
  list->NewPath();
  // Black to white makes the luminosity rise from left to right inside the circle. Outside it
  // nothing is painted, and there the backdrop decides.
  list->SetColorServer(across(0, 90, {0, 0, 0}, {1, 1, 1}), Matrix{}, false);
  circle(*list, 45, 45, 40);
  list->Fill();
  list->EndTransparencyGroup();
  SoftMaskPaint::Parts parts;
  parts.group = list;
  parts.box = {0, 0, 90, 90};
  parts.space = rgb();
  // The parts are captured by reference, so each call sees the changes made since the last one,
  // and these pile up. The fourth picture still has the white backdrop: its luminosity of 1
  // becomes 0 in the transfer function and hides everything outside the circle.
  auto masked = [&](double x, double y) {
    port.GSave();
    port.Concat({1, 0, 0, 1, x, y});
    port.SetAlphaServer(SoftMaskPaint::make(parts), Matrix{}, false);
    color(port, 0, 0.3f, 0.6f);
    port.Rectangle(0, 0, 90, 40);
    port.Fill();
    color(port, 0.8f, 0.3f, 0);
    port.Rectangle(0, 50, 90, 90);
    port.Fill();
    port.GRestore();
  };
  masked(5, 5);
  parts.backdrop = {1, 1, 1};
  masked(105, 5);
  parts.kind = SoftMaskPaint::alpha;
  masked(5, 105);
  parts.kind = SoftMaskPaint::luminosity;
  parts.transfer = between({1}, {0});
  masked(105, 105);
}

/* ---- Shadings and patterns ---- */

FunctionRef rainbow() {
  // The bounds cut 0 to 1 into three pieces, and each encode pair stretches its piece to 0 to 1
  // again. Input 0.45 is halfway through the second piece and gives {0.5, 0.85, 0.1}. Neighboring
  // pieces share a color, so there is no jump.
  StitchingFunction::Parts parts;
  parts.functions = {between({1, 0, 0}, {1, 1, 0}), between({1, 1, 0}, {0, 0.7f, 0.2f}),
                     between({0, 0.7f, 0.2f}, {0, 0, 1})};
  parts.bounds = {0.3f, 0.6f};
  parts.encode = {{0, 1}, {0, 1}, {0, 1}};
  return StitchingFunction::make({0, 1}, {}, parts);
}

void shadings(Port& port) {
  auto fill = [&](double x, double y, const PaintRef& paint) {
    port.GSave();
    port.Concat({1, 0, 0, 1, x, y});
    port.Rectangle(0, 0, 90, 90);
    // ShadingFill takes no path and paints all that the clip lets through, so without this an
    // extended shading would run over its neighbors.
    port.Clip();
    port.NewPath();
    port.ShadingFill(paint);
    port.GRestore();
  };
  AxialShading::Axis axis;
  axis.start = {20, 20};
  axis.end = {70, 50};
  axis.extendEnd = true;
  fill(5, 5, AxialShading::make(shadingParts(rainbow()), axis));

  RadialShading::Circles circles;
  circles.start = {35, 35};
  circles.startRadius = 5;
  circles.end = {45, 45};
  circles.endRadius = 40;
  fill(105, 5, RadialShading::make(shadingParts(rainbow()), circles));
  // Neither circle holds the other now, so the shading is a cone. Its radius falls by 12 over 45
  // units, and extended past the end it closes to a point at x = 92.5, just outside the cell.
  circles.start = {25, 45};
  circles.startRadius = 18;
  circles.end = {70, 45};
  circles.endRadius = 6;
  circles.extendStart = circles.extendEnd = true;
  fill(205, 5, RadialShading::make(shadingParts(rainbow()), circles));

  using Token = PostScriptCalculatorFunction::Token;
  auto operation = [](int number) { return Token{Token::operation, number, 0, {}}; };
  /* x y becomes x, y, x * y. */
  const PostScriptCalculatorFunction::Program product = {Token{Token::integer, 2, 0, {}},
                                                         operation(PostScriptCalculatorFunction::opCopy),
                                                         operation(PostScriptCalculatorFunction::opMul)};
  // The program copies both inputs and multiplies the copies, so (0.5, 0.4) becomes the color
  // {0.5, 0.4, 0.2}.
  const FunctionRef place =
      PostScriptCalculatorFunction::make({{0, 1}, {0, 1}}, {{0, 1}, {0, 1}, {0, 1}}, product);
  fill(5, 105, FunctionShading::make(shadingParts(place), {60, 20, -20, 60, 25, 5}, {0, 0, 1, 1}));

  /* A triangle, and a patch with curved sides. */
  MeshSource mesh;
  mesh.x = {0, 90};
  mesh.y = {0, 90};
  mesh.colors = {{0, 1}, {0, 1}, {0, 1}};
  mesh.flagBits = 8;
  auto bytes = [](std::vector<uint8_t> data) {
    CTAVSharedBuff buffer(data.size());
    std::copy(data.begin(), data.end(), buffer.data());
    return buffer;
  };
  // Without a function the mesh carries RGB values itself, hence the three color ranges above.
  ShadingParts plain;
  plain.space = rgb();
  mesh.data =
      bytes({0, 20, 20, 255, 0, 0, 0, 230, 60, 0, 255, 0, 0, 90, 230, 0, 0, 255, 1, 250, 250, 255, 255, 0});
  fill(105, 105, MeshShading::make(plain, MeshShading::triangles, mesh));
  mesh.data = bytes({0,   60, 60,  30, 110, 90, 150, 60, 200, 110, 240, 150, 160, 200, 200, 230, 150, 170, 90,
                     200, 60, 150, 30, 110, 90, 255, 0,  0,   255, 255, 0,   0,   200, 0,   0,   0,   255});
  fill(205, 105, MeshShading::make(plain, MeshShading::coonsPatches, mesh));
}

void patterns(Port& port) {
  const TAVRef<DisplayListPort> cell = TAVMake<DisplayListPort>();
  cell->Rectangle(0, 0, 12, 12);
  cell->Clip();
  cell->NewPath();
  color(*cell, 0.9f, 0.5f, 0);
  star(*cell, 6, 6, 6);
  cell->Fill();
  color(*cell, 0, 0.3f, 0.6f);
  cell->SetLineWidth(1);
  cell->MoveTo({0, 0});
  cell->LineTo({12, 12});
  cell->Stroke();
  PatternPaint::Parts parts;
  parts.cell = cell;
  parts.box = {0, 0, 12, 12};
  // The step is 2 wider than the box and leaves a gap between columns. A negative step lays the
  // same rows in the other direction.
  parts.xStep = 14;
  parts.yStep = -12;
  port.SetColorServer(PatternPaint::make(parts), {1, 0.2, -0.2, 1, 3, 0}, false);
  circle(port, 50, 50, 45);
  port.Fill();
  /* Shapes alone, in a color given with them, and too many to draw one by one. */
  const TAVRef<DisplayListPort> dots = TAVMake<DisplayListPort>();
  circle(*dots, 2, 2, 1.4);
  dots->Fill();
  parts.cell = dots;
  parts.box = {0, 0, 4, 4};
  parts.xStep = parts.yStep = 4;
  parts.flags = PatternPaint::uncolored;
  parts.underlying = ConstantPaint::make(rgb(), {0.6f, 0, 0.3f});
  port.SetColorServer(PatternPaint::make(parts), Matrix{}, false);
  port.Rectangle(105, 5, 195, 45);
  port.Fill();
  // Steps of 4 shrink to 0.04, which makes 2250 by 1000 tiles in this rectangle. The dots cover
  // about 38 percent of a tile, so an even tint is expected.
  port.SetColorServer(PatternPaint::make(parts), {0.01, 0, 0, 0.01, 0, 0}, false);
  port.Rectangle(105, 55, 195, 95);
  port.Fill();
}

/* ---- Text ---- */

/* Three letters: a ring, a gallows and a tent. */
class Letters : public GlyphSource {
 public:
  // Outlines are one unit to the em, with the baseline at y = 0 and the letters reaching up to
  // negative y. Glyph 3 has none and returns false, and word() asks for it on purpose with i % 4.
  bool outline(uint32_t glyph, Path& out) override {
    // A way of -1 flips the vertical parts and so the direction. The inner ring runs against the
    // outer one, the windings cancel, and the hole stays open under Fill.
    auto ring = [&](double r, double way) {
      const double k = r * 0.5523 * way, q = r * way;
      out.moveTo({0.35 + r, -0.35});
      out.curveTo({0.35 + r, -0.35 + k}, {0.35 + r * 0.5523, -0.35 + q}, {0.35, -0.35 + q});
      out.curveTo({0.35 - r * 0.5523, -0.35 + q}, {0.35 - r, -0.35 + k}, {0.35 - r, -0.35});
      out.curveTo({0.35 - r, -0.35 - k}, {0.35 - r * 0.5523, -0.35 - q}, {0.35, -0.35 - q});
      out.curveTo({0.35 + r * 0.5523, -0.35 - q}, {0.35 + r, -0.35 - k}, {0.35 + r, -0.35});
      out.closePath();
    };
    auto lines = [&](std::initializer_list<Point> points) {
      bool first = true;
      for (Point p : points) {
        first ? out.moveTo(p) : out.lineTo(p);
        first = false;
      }
      out.closePath();
    };
    if (glyph == 0) {
      ring(0.33, 1);
      ring(0.22, -1);
    }
    if (glyph == 1) lines({{0.05, 0}, {0.05, -0.7}, {0.5, -0.7}, {0.5, -0.6}, {0.17, -0.6}, {0.17, 0}});
    if (glyph == 2) lines({{0, 0}, {0.3, -0.7}, {0.6, 0}, {0.48, 0}, {0.3, -0.45}, {0.12, 0}});
    return glyph < 3;
  }
};

TextRef word(double x, double y, double size, int count) {
  static const TAVRef<GlyphSource> letters = TAVMake<Letters>();
  std::vector<Glyph> glyphs;
  // Positions are not scaled by the text matrix, so the advance of 0.7 em is multiplied by the
  // size here.
  for (int i = 0; i < count; ++i) glyphs.push_back({static_cast<uint32_t>(i % 4), {x + i * size * 0.7, y}});
  return TAVMake<Text>(letters, Matrix{size, 0, 0, size, 0, 0}, glyphs);
}

void text(Port& port) {
  color(port, 0, 0, 0);
  for (int i = 0; i < 5; ++i) port.Show({word(5.3, 15 + i * 13.3, 8 + i, 20)}, Port::showFill, Matrix{});
  port.SetLineWidth(1);
  port.Show({word(5, 115, 40, 3)}, Port::showStroke, Matrix{});
  port.SetAlpha(0.5, false);
  port.Show({word(95, 115, 40, 3)}, Port::showFill, {1, 0, -0.2, 1, 20, 0});
  port.SetAlpha(1, false);
  port.GSave();
  // The letters become the clip, and the gradient rectangle shows only inside them until GRestore.
  port.TextClip({word(5, 175, 60, 3)});
  port.SetColorServer(across(0, 130, {1, 0, 0}, {0, 0, 1}), Matrix{}, false);
  port.Rectangle(0, 120, 200, 180);
  port.Fill();
  port.GRestore();
}

/* ---- Inks ---- */

void inks(Port& port) {
  const ColorSpaceRef cmyk = ColorSpace::device(ColorSpace::cmyk);
  auto ink = [&](std::vector<float> values) {
    port.SetColorServer(ConstantPaint::make(cmyk, values), Matrix{}, false);
  };
  for (int i = 0; i < 3; ++i) { /* knocked out, overprinted, overprinted with zeros left alone */
    port.GSave();
    port.Concat({1, 0, 0, 1, 5.0 + 65 * i, 5});
    port.SetColorServer(ConstantPaint::make(orangeInk(), {1}), Matrix{}, false);
    port.Rectangle(0, 0, 60, 30);
    port.Fill();
    ink({0, 0, 1, 0});
    port.Rectangle(0, 30, 60, 60);
    port.Fill();
    // The circle lies over orange and yellow. The first knocks out both; the second keeps the
    // orange, but its zeros erase the yellow; the third leaves the yellow too, so cyan over it
    // turns green.
    port.SetOverPrint(i > 0);
    port.SetOverPrintMode(i == 2);
    ink({0.8f, 0, 0, 0});
    circle(port, 30, 30, 22);
    port.Fill();
    port.GRestore();
  }
  port.SetAlpha(0.6, false);
  port.SetBlendingMode(BlendMode::multiply);
  ink({0, 0.8f, 0.2f, 0.1f});
  port.Rectangle(20, 50, 180, 85);
  port.Fill();
}

}  // namespace

ColorSpaceRef orangeInk() {
  // The space is made once, so all callers share the same ink. A tint of 0.5 stands for {0, 0.25,
  // 0.5, 0} in cyan, magenta, yellow and black.
  static const ColorSpaceRef space = ColorSpace::makeSeparation(
      "Orange", ColorSpace::device(ColorSpace::cmyk), between({0, 0, 0, 0}, {0, 0.5f, 1, 0}), true);
  return space;
}

const std::vector<Scene>& scenes() {
  // Built on the first call and kept until the program ends, so references into it stay good. A
  // new scene needs a row here with a size that holds all it draws.
  static const std::vector<Scene> all = {
      {"strokes", 240, 215, strokes}, {"fills", 200, 200, fills},       {"clips", 200, 100, clips},
      {"images", 200, 155, images},   {"blending", 205, 205, blending}, {"groups", 200, 200, groups},
      {"masks", 200, 200, masks},     {"shadings", 300, 200, shadings}, {"patterns", 200, 100, patterns},
      {"text", 200, 180, text},       {"inks", 200, 90, inks, true},
  };
  return all;
}
