/*
 * Paints printer's marks around a page by stroking and filling ordinary paths in a port.
 * PrintMarksDraw reads the page's bleed and trim boxes, tests one parameter bit for each kind of
 * mark and runs the painter of each requested one under a saved port state, so painters may change
 * color, line width and overprint without affecting the next. Lines and targets use the colorant
 * All in two passes, while tint strips use CMYK and one Separation space per plate. Helpers turn a
 * box into anchor points with outward directions, so that one loop body serves all corners or all
 * sides.
 */
#include "printing/job/marks.h"

#include "frame/bindings/qel.h"
#include "printing/job/placement.h"
#include "printing/port/print_port.h"

namespace tovk {
namespace {

using graphics::Point;
using graphics::Port;
using graphics::Rect;
using Space = graphics::ColorSpace;

constexpr double millimeter = 72 / 25.4;
// In points, `longMark` is about 28.35, `markGap` 8.5 and `outerDistance` 30.35.
constexpr double longMark = 10 * millimeter, markGap = 3 * millimeter;
/* Distance in points of the registration targets and tint strips from the box that they surround. */
constexpr double outerDistance = longMark + 2;

/* A corner or side midpoint of a box, and the direction pointing out of the box. */
struct Anchor {
  // The components of `outward` are -1, 0 or 1, so multiplying it by a distance gives an offset in
  // points. At a corner both are nonzero, and painters pick one of them to stay on the line of an
  // edge.
  Point at, outward;
};

std::array<Anchor, 4> cornersOf(const Rect& b) {
  return {
      {{{b.x0, b.y1}, {-1, 1}}, {{b.x1, b.y1}, {1, 1}}, {{b.x0, b.y0}, {-1, -1}}, {{b.x1, b.y0}, {1, -1}}}};
}

std::array<Anchor, 4> sidesOf(const Rect& b) {
  const Point middle{(b.x0 + b.x1) / 2, (b.y0 + b.y1) / 2};
  return {{{{middle.x, b.y1}, {0, 1}},
           {{middle.x, b.y0}, {0, -1}},
           {{b.x0, middle.y}, {-1, 0}},
           {{b.x1, middle.y}, {1, 0}}}};
}

// `points` must not be empty, as the first one is read without a test. Points in the middle become
// joined corners of one path, which separate lines would not give.
void PrintMarksPolyline(Port& port, std::initializer_list<Point> points) {
  port.MoveTo(*points.begin());
  for (const Point& point : std::span(points).subspan(1)) port.LineTo(point);
  port.Stroke();
}

void PrintMarksLine(Port& port, Point from, Point to) { PrintMarksPolyline(port, {from, to}); }

// Only builds the path; the caller strokes or fills it. `spoke` starts at (r, 0) and turns a
// quarter counterclockwise in each pass, through (0, r), (-r, 0) and (0, -r). Each curve leaves
// its start in the direction of `next` and arrives along `spoke`, so neighboring quarters join
// smoothly.
void PrintMarksCircle(Port& port, Point center, double radius) {
  constexpr double handle = 0.55228472; /* Bézier control point distance for a unit quarter circle */
  Point spoke{radius, 0};
  port.MoveTo(center + spoke);
  for (int quarter = 0; quarter < 4; ++quarter) {
    const Point next{-spoke.y, spoke.x};
    port.CurveTo(center + spoke + next * handle, center + next + spoke * handle, center + next);
    spoke = next;
  }
  port.ClosePath();
}

void strokeCross(Port& port, Point center, double arm) {
  PrintMarksLine(port, center - Point{arm, 0}, center + Point{arm, 0});
  PrintMarksLine(port, center - Point{0, arm}, center + Point{0, arm});
}

/* Calls `stroke` twice: first with a 1-point white line that sets the mark off from its background, then
 * with a 0.25-point line at full tint on every plate. */
void inTwoPasses(Port& port, const std::function<void()>& stroke) {
  const graphics::ColorSpaceRef registration = markInk(atoms::All);
  setMarkColor(port, registration, {0});
  port.SetLineWidth(1);
  // The whole mark is painted white before any of it is painted dark, so the white edge of one
  // line cannot cut through the dark core of another.
  stroke();
  // This color and the width below stay set on return, and drawSmallTargets relies on that for its
  // disc.
  setMarkColor(port, registration, {1});
  port.SetLineWidth(0.25);
  stroke();
}

/* At each corner of `box`, draws two lines that continue the box's edges outward. Each line begins `start`
 * points from the corner and is `length` points long. */
void drawCornerLines(Port& port, const Rect& box, double start, double length) {
  // A negative `start` begins the lines on the box's own edges. The bleed corners pass -8.5 with a
  // length of 28.35, so each line covers 8.5 points of the edge and runs about 19.8 points beyond
  // the corner.
  inTwoPasses(port, [&] {
    for (const Anchor& corner : cornersOf(box))
      for (const Point way : {Point{0, corner.outward.y}, Point{corner.outward.x, 0}})
        PrintMarksLine(port, corner.at + way * start, corner.at + way * (start + length));
  });
}

constexpr double shortMark = 12, shortMarkGap = 9;

void drawCornerAngles(Port& port, const Rect& box) {
  // Each angle points away from the box: at the upper left corner the path runs from 12 points
  // above the corner, through it, to 12 points to its left.
  inTwoPasses(port, [&] {
    for (const Anchor& corner : cornersOf(box))
      PrintMarksPolyline(port, {corner.at + Point{0, corner.outward.y * shortMark}, corner.at,
                                corner.at + Point{corner.outward.x * shortMark, 0}});
  });
}

void drawLargeTargets(Port& port, const Rect& trimBox) {
  inTwoPasses(port, [&] {
    for (const Anchor& side : sidesOf(trimBox)) {
      const Point center = side.at + side.outward * outerDistance;
      // Swapping the components gives the direction of the side itself, since `outward` is
      // parallel to an axis here: (0, 1) becomes (1, 0).
      const Point along{side.outward.y, side.outward.x};
      PrintMarksCircle(port, center, 2.5 * millimeter);
      port.Stroke();
      PrintMarksLine(port, center - along * longMark, center + along * longMark);
      // This line reaches 4 mm outward but 6 mm inward. The inner end still stays 30.35 - 17.01,
      // or about 13.3 points, away from the trim box.
      PrintMarksLine(port, center + side.outward * (4 * millimeter),
                     center - side.outward * (6 * millimeter));
    }
  });
}

void drawSmallTargets(Port& port, const Rect& trimBox) {
  // The center is 15 points out and the cross reaches 6, which leaves 9 points free next to the
  // trim box. The arms project 1.5 points beyond the ring.
  constexpr double distance = 15, ring = 4.5, cross = 6, disc = 3;
  for (const Anchor& side : sidesOf(trimBox)) {
    const Point center = side.at + side.outward * distance;
    inTwoPasses(port, [&] {
      PrintMarksCircle(port, center, ring);
      port.Stroke();
      strokeCross(port, center, cross);
    });
    // The disc covers the middle of the dark cross, using the full tint left by the second pass. A
    // cross at tint 0 is then drawn across the disc, so that the exact center can still be seen.
    PrintMarksCircle(port, center, disc);
    port.Fill();
    setMarkColor(port, markInk(atoms::All), {0});
    strokeCross(port, center, disc);
  }
}

/* ---- Tint strips ---- */

constexpr int patchCount = 11;
// At 14 points a patch, a strip is 154 points long.
constexpr double patchStep = 14, stripLength = patchCount * patchStep;
using Patch = std::array<float, 4>;
using Patches = std::array<Patch, patchCount>;

// Solid yellow, magenta and cyan, their three pairs, black, then the four inks at half tint. In a
// space with one ink only the first column counts, which gives 0, 0, 1, 1, 1, 0, 0, 0, 0, .5, 0.
constexpr Patches colorPatches = {{{0, 0, 1, 0},
                                   {0, 1, 0, 0},
                                   {1, 0, 0, 0},
                                   {1, 1, 0, 0},
                                   {1, 0, 1, 0},
                                   {0, 1, 1, 0},
                                   {0, 0, 0, 1},
                                   {0, 0, .5, 0},
                                   {0, .5, 0, 0},
                                   {.5, 0, 0, 0},
                                   {0, 0, 0, .5}}};

Patches grayPatches() {
  Patches patches;
  // Tints fall from 1 to 0 in steps of 0.1. `i` is unsigned, so `10 - i` would wrap around with
  // more than 11 patches.
  for (size_t i = 0; i < patches.size(); ++i) patches[i].fill(static_cast<float>(10 - i) / 10);
  return patches;
}

struct Strip {
  Point corner; /* the strip's lower left corner */
  // The offset from one patch to the next: (14, 0) builds a strip to the right, (0, 14) one
  // upward.
  Point step;
  graphics::ColorSpaceRef space; /* if this space has one ink, only the first value of each patch is used */
  float background;
  Patches patches;
};

void drawStrip(Port& port, const Strip& strip) {
  auto fill = [&](const Patch& patch, Point from, Point to) {
    // Takes as many values as the space has components, so the space may have at most the four
    // that a patch holds.
    setMarkColor(port, strip.space, {patch.begin(), patch.begin() + strip.space->NumColorComponents()});
    port.Rectangle(from.x, from.y, to.x, to.y);
    port.Fill();
  };
  const Point square{patchStep, patchStep}, inset{1, 1};
  const float tint = strip.background;
  // The background spans ten steps and one square, 154 by 14 points for a horizontal strip. The
  // patches painted over it are inset by 1 point on each side, so they measure 12 by 12 and show 2
  // points of background between them.
  fill({tint, tint, tint, tint}, strip.corner, strip.corner + strip.step * (patchCount - 1) + square);
  for (size_t i = 0; i < strip.patches.size(); ++i) {
    const Point corner = strip.corner + strip.step * static_cast<double>(i);
    fill(strip.patches[i], corner + inset, corner + square - inset);
  }
}

void drawTintStrips(Port& port, const Rect& box, std::span<const PrintPlateRec> plates) {
  auto drawTopStrips = [&](const graphics::ColorSpaceRef& space) {
    constexpr float background = 0.85f;
    const double bottom = box.y1 + outerDistance;
    drawStrip(port, {{box.x0 + outerDistance, bottom}, {patchStep, 0}, space, background, grayPatches()});
    drawStrip(
        port,
        {{box.x1 - outerDistance - stripLength, bottom}, {patchStep, 0}, space, background, colorPatches});
  };
  const double left = box.x0 - 2 - patchStep, right = box.x1 + 2;
  const double low = box.y0 + patchStep, high = box.y1 - patchStep - stripLength;
  // Indexed by processIndexOf: Cyan is at the upper left, Magenta at the lower left, Yellow at the
  // lower right and Black at the upper right. The strips lie 2 points outside the box and stop 14
  // points short of its top or bottom edge.
  const Point sideStrips[] = {{left, high}, {left, low}, {right, low}, {right, high}};

  /* The top strips of all inks lie in one place, so none may knock out another. Those of the process inks are
   * painted last, since a device that lacks a spot ink mixes it from them. */
  port.SetOverPrint(!plates.empty());
  for (const PrintPlateRec& plate : plates)
    if (!IsProcessColorantName(plate.colorant)) drawTopStrips(markInk(plate.colorant));
  // Without plates both loops do nothing, and this pair of CMYK strips is all that is drawn.
  drawTopStrips(QELNewBaseColorSpace(Space::cmyk, 0));
  for (const PrintPlateRec& plate : plates)
    if (const int index = processIndexOf(plate.colorant); index >= 0)
      drawStrip(port, {sideStrips[index], {0, patchStep}, markInk(plate.colorant), 1, grayPatches()});
}

}  // namespace

graphics::ColorSpaceRef markInk(BXAtom colorant) {
  // An exponent of 1 makes the function linear, so a tint of 0.3 gives 0.3 in all four components.
  const graphics::FunctionRef tint =
      QELNewInterpFunction({}, {4, graphics::Interval{}}, {{0, 0, 0, 0}, {1, 1, 1, 1}, 1});
  // All is not a process colorant name, so it is flagged as a spot here too.
  const bool isSpot = !IsProcessColorantName(colorant);
  const graphics::ColorSpaceRef ink = QELNewSeparation2ColorSpace(
      atomText(colorant).data(), QELNewBaseColorSpace(Space::cmyk, 0), tint, isSpot, 0);
  require(static_cast<bool>(ink), err::outOfMemory);
  return ink;
}

// `values` needs one entry for each component of `space`: one for a space from markInk, four for
// CMYK.
void setMarkColor(Port& port, const graphics::ColorSpaceRef& space, std::vector<float> values) {
  port.SetColorServer(QELNewConstantServer(space, std::move(values)), {}, false);
}

std::span<const PrintPlateRec> platesOf(const PrintClientRec& client) {
  if (!client.plateList) return {};
  // The span points into the client's own list and must not outlive it.
  return {client.plateList->plates, static_cast<size_t>(client.plateList->count)};
}

void PrintMarksDraw(Port& port, const Rect& pageBox, PDPage page, const PrintClientRec& client) {
  // Any nonzero style selects the compact marks. The page corners use the short measures in both
  // styles.
  const bool compact = client.params->printerMarksStyle != 0;
  const Rect bleedBox = boxInPoints(page, atoms::BleedBox), trimBox = boxInPoints(page, atoms::TrimBox);
  auto draw = [&](uint32_t mark, const std::function<void()>& paint) {
    if (!(client.params->printerMarks & mark)) return;
    const SavedPortState saved(port);
    paint();
  };
  // Drops any path left in the port, which the first stroke or fill would otherwise include.
  port.NewPath();
  draw(kPDMarkTintStrips, [&] { drawTintStrips(port, bleedBox, platesOf(client)); });
  draw(kPDMarkRegistration, [&] {
    if (compact)
      drawSmallTargets(port, trimBox);
    else
      drawLargeTargets(port, trimBox);
  });
  draw(kPDMarkPageInfo, [&] { PrintMarksPageInfo(port, bleedBox, page, client); });
  draw(kPDMarkPageCorners, [&] { drawCornerLines(port, pageBox, shortMarkGap, shortMark); });
  draw(kPDMarkBleedCorners, [&] {
    if (compact)
      drawCornerAngles(port, bleedBox);
    else
      drawCornerLines(port, bleedBox, -markGap, longMark);
  });
  draw(kPDMarkTrimCorners, [&] {
    port.SetOverPrint(true);
    drawCornerLines(port, trimBox, compact ? shortMarkGap : markGap, compact ? shortMark : longMark);
  });
}

}  // namespace tovk
