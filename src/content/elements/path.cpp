/*
 * Keeps a path as a flat array of words, each segment being its operator code followed by its
 * 16.16 operands. The setters check segments before storing them and drop `unscaled`, whose
 * coordinates would no longer match. The outline, the bounds and the dump are each derived by
 * walking the array again, so nothing has to be refreshed after a change.
 */
#include "content/elements/path.h"

#include <cstring>
#include <numbers>

using namespace tovk;

namespace {

constexpr uint32_t anyFill = kPDEFill | kPDEEoFill;

/* Returns how far a stroke may extend beyond the path's points, in the path's own coordinates: to the tip
 * of a miter, or the corner of a square cap. */
double reachOf(const PDEPathRec& path) {
  // A filled path or a stroke of zero width still gets this margin, so the box of a horizontal
  // line has some height.
  constexpr double thinnestLine = 0.25;
  if (!(path.paintOp & kPDEStroke) || !path.gstate || path.gstate->lineWidth <= 0) return thinnestLine;
  // Half the line width times the miter limit bounds the tip of a miter; the corner of a square
  // cap is √2 half-widths away. Width 2 with limit 10 gives 10, and with limit 1 gives about 1.41.
  const double factor = std::max(BXFixedToDouble(path.gstate->miterLimit), std::numbers::sqrt2);
  return BXFixedToDouble(path.gstate->lineWidth) / 2 * factor;
}

}  // namespace

graphics::Path PDEPathRec::outline() const {
  graphics::Path path;
  forEachSegment(data, [&](PDEPathSegment segment, std::span<const BXFixed> operands) {
    const auto point = [&](size_t n) {
      return PDEDoublePoint{BXFixedToDouble(operands[2 * n]), BXFixedToDouble(operands[2 * n + 1])};
    };
    const bool continues = segment != kPDEMoveTo && segment != kPDERect && segment != kPDEClosePath;
    // Data may lack a MoveTo. Starting at the segment's own first point gives CurveToV a current
    // point to read. ClosePath is excluded because it has no operands for `point(0)`.
    if (continues && path.empty()) path.moveTo(point(0));
    switch (segment) {
      case kPDEMoveTo: return path.moveTo(point(0));
      case kPDELineTo: return path.lineTo(point(0));
      case kPDECurveTo: return path.curveTo(point(0), point(1), point(2));
      case kPDECurveToV: return path.curveTo(path.current(), point(0), point(1));
      case kPDECurveToY: return path.curveTo(point(0), point(1), point(1));
      case kPDERect:
        return path.rect(point(0).x, point(0).y, point(0).x + point(1).x, point(0).y + point(1).y);
      case kPDEClosePath: return path.closePath();
    }
  });
  return path;
}

// Control points count as points, so the box encloses a curve but may be larger than it.
BXFixedRect PDEPathRec::bbox() {
  PDEDoubleRect box = {HUGE_VAL, HUGE_VAL, -HUGE_VAL, -HUGE_VAL};
  forEachSegment(data, [&](PDEPathSegment segment, std::span<const BXFixed> operands) {
    PDEDoublePoint point;
    for (size_t i = 0; i < operands.size(); i += 2) {
      const PDEDoublePoint pair = {BXFixedToDouble(operands[i]), BXFixedToDouble(operands[i + 1])};
      // The second pair of a rectangle is its width and height: 10 20 30 40 spans (10, 20) to (40,
      // 60).
      point = segment == kPDERect ? point + pair : pair;
      box = {std::min(box.x0, point.x), std::min(box.y0, point.y), std::max(box.x1, point.x),
             std::max(box.y1, point.y)};
    }
  });
  /* A path without points gets an inverted box. */
  constexpr BXFixedRect withoutPoints = {fixedMax - 1, fixedMin + 1, fixedMin + 1, fixedMax - 1};
  // The margin is added before mapping because the line width is in path coordinates. The box is
  // still inverted only if no segment had operands.
  return box.x0 > box.x1 ? withoutPoints : toFixedRect(matrix.map(outset(box, reachOf(*this))));
}

ElementRef PDEPathRec::copy(uint32_t flags) {
  const auto path = PDEObjectCreate<PDEPathRec>();
  path->data = data;
  path->unscaled = unscaled;
  path->paintOp = paintOp;
  path->matrix = matrix;
  // A copy for a clip skips `completeCopy`. Sharing `unscaled` between copies works because it is
  // const and setters only reset their own pointer.
  return flags & kPDECopyForClip ? ElementRef(path.get()) : completeCopy(*path, flags);
}

void PDEPathRec::dump(const PDEDump& out) {
  const BXFixedRect box = bbox();
  out.print(this, "Op: %s%s%s\tSize: %zu\tbbox %d %d %d %d { ", paintOp & kPDEStroke ? "stroke " : "",
            paintOp & anyFill ? "fill " : "", paintOp & (kPDEStroke | anyFill) ? "" : "invisible ",
            data.size() * sizeof data[0], box.left >> 16, box.bottom >> 16, box.right >> 16, box.top >> 16);
  if (gstate && paintOp & anyFill) PDEGStateDumpColor(this, gstate->fill, "fill", out);
  if (gstate && paintOp & kPDEStroke) PDEGStateDumpColor(this, gstate->stroke, "stroke", out);
  forEachSegment(data, [&](PDEPathSegment segment, std::span<const BXFixed> operands) {
    std::string numbers;
    for (BXFixed operand : operands) numbers += std::to_string(operand >> 16) + ' ';
    out.print(this, "%s: %s\t", pathSegmentKinds[segment].name, numbers.c_str());
  });
  out.print(this, "}");
  out.nested(clip.get());
}

PDEPath PDEPathCreate() {
  return edge([&] { return PDEObjectCreate<PDEPathRec>().detach(); });
}

void PDEPathAddSegment(PDEPath path, uint32_t segment, BXFixed x1, BXFixed y1, BXFixed x2, BXFixed y2,
                       BXFixed x3, BXFixed y3) {
  edge([&] {
    auto& data = checked(path).data;
    require(segment <= kPDEClosePath);
    const int32_t words[] = {static_cast<int32_t>(segment), x1, y1, x2, y2, x3, y3};
    // Coordinates that the segment doesn't use are ignored: a LineTo appends three words.
    data.insert(data.end(), words, words + 1 + pathSegmentKinds[segment].operands);
    // With a segment more than `unscaled` covers, `forEachExactSegment` would read past its
    // operands.
    path->unscaled.reset();
  });
}

// Returns the full length in bytes, so a first call with null `data` tells how large a buffer to
// provide.
uint32_t PDEPathGetData(PDEPath path, int32_t* data, uint32_t size) {
  return edge([&] {
    const auto length = checkedCast<uint32_t>(checked(path).data.size() * sizeof *data);
    if (data) PDECopyAttrsToBuffer(data, size, path->data.data(), length);
    return length;
  });
}

void PDEPathSetData(PDEPath path, const int32_t* data, uint32_t size) {
  edge([&] {
    checked(path);
    require(data && size > 0 && size % sizeof *data == 0);
    const std::span words(data, size / sizeof *data);
    // This walk only validates. It comes before the assignment so that malformed data raises while
    // the old path is intact.
    forEachSegment(words, [](PDEPathSegment, std::span<const BXFixed>) {});
    path->data.assign(words.begin(), words.end());
    path->unscaled.reset();
  });
}

uint32_t PDEPathGetPaintOp(PDEPath path) {
  return edge([&] { return checked(path).paintOp; });
}

void PDEPathSetPaintOp(PDEPath path, uint32_t paintOp) {
  edge([&] { checked(path).paintOp = paintOp; });
}
