/* The parser's operators that build, paint and clip with paths. */
#include "content/parser/parser.h"

namespace tovk {
namespace {

constexpr double largestCoordinate = 32767;
/* If coordinates are scaled down further than this, their rounding to 16.16 would be visible. */
constexpr double smallestExactScale = 1.0 / 64;
/* If the CTM scales by more than this, the rounding of 16.16 coordinates would be visible. */
constexpr double largestEnlargement = 1024;

/* Returns a power of two to multiply the path's coordinates by; nearly always 1. It is below 1 if the
 * coordinates or the line width would overflow 16.16 numbers, and above 1 if `ctm` would make their
 * rounding visible. */
double scaleToFit(std::span<const double> operands, const PDEDoubleMatrix& ctm, double lineWidth) {
  double extent = lineWidth;
  for (double operand : operands) extent = std::max(extent, std::fabs(operand));
  double scale = 1;
  while (extent * scale > largestCoordinate) scale /= 2;
  extent = std::max(extent, 1 / largestCoordinate);
  while (enlargement(ctm) > largestEnlargement * scale && extent * scale * 2 <= largestCoordinate) scale *= 2;
  return scale;
}

}  // namespace

void PDEContentParser::PDEParserAddPathSegment(PDEPathSegment segment) {
  const size_t count = pathSegmentKinds[segment].operands;
  require(operands_.size() >= count, err::tooFewPathOperands);
  charge((count + 1) * (sizeof(double) + sizeof(int32_t)));
  double numbers[mostPathOperands];
  for (size_t i = count; i > 0; --i) numbers[i - 1] = operands_.popNumber();
  if (segment == kPDEMoveTo) dropLastMove();
  path_.segments.push_back(segment);
  for (size_t i = 0; i < count; ++i) path_.operands.push_back(numbers[i]);
}

/* Removes a trailing moveto, which has no effect. */
void PDEContentParser::dropLastMove() {
  if (path_.segments.empty() || path_.segments.back() != kPDEMoveTo) return;
  path_.segments.pop_back();
  path_.operands.resize(path_.operands.size() - pathSegmentKinds[kPDEMoveTo].operands);
}

void PDEContentParser::closeAndPaint(uint32_t paintOp) {
  if (!path_.segments.empty()) PDEParserAddPathSegment(kPDEClosePath);
  PDEParserPaintPath(paintOp);
}

bool PDEContentParser::hasLongDashes() const {
  return state_.dash && std::ranges::max(state_.dash->lengths) > largestCoordinate;
}

/* Returns the CTM, for a path element. Far down a long web page, browsers print with a translation that 16.16
 * numbers cannot hold. The path's origin is then moved to that of the content, and the points with it. */
PDEDoubleMatrix PDEContentParser::takeMatrix() {
  constexpr double farthestOrigin = 1e15; /* beyond that, a double cannot hold the points exactly enough */
  const PDEDoubleMatrix& ctm = state_.ctm;
  if (std::max(std::fabs(ctm.e), std::fabs(ctm.f)) <= largestCoordinate) return ctm;
  const auto inverse = ctm.inverse();
  if (!inverse || !(std::hypot(inverse->e, inverse->f) <= farthestOrigin)) return ctm;
  const PDEDoublePoint origin = {std::round(inverse->e), std::round(inverse->f)};
  auto operand = path_.operands.begin();
  for (PDEPathSegment segment : path_.segments) {
    const size_t count = pathSegmentKinds[segment].operands;
    const size_t inPoints = segment == kPDERect ? 2 : count; /* the others are a width and a height */
    for (size_t i = 0; i < inPoints; ++i) operand[i] -= i % 2 ? origin.y : origin.x;
    operand += count;
  }
  return PDEDoubleMatrix{1, 0, 0, 1, origin.x, origin.y} * ctm;
}

/* Turns the segments collected so far into a path element, with coordinates multiplied by `scale`. `strokes`
 * says whether the path will be stroked. */
PDERef<PDEPathRec> PDEContentParser::takePath(double scale, bool strokes) {
  const auto path = PDEObjectCreate<PDEPathRec>();
  path->data.reserve(path_.segments.size() + path_.operands.size());
  auto operand = path_.operands.begin();
  for (PDEPathSegment segment : path_.segments) {
    path->data.push_back(segment);
    for (size_t i = 0; i < pathSegmentKinds[segment].operands; ++i)
      path->data.push_back(BXFloatToFixed(*operand++ * scale));
  }
  if (scale < smallestExactScale && exactLineWidth() <= largestCoordinate && !(strokes && hasLongDashes()))
    path->unscaled = std::make_shared<UnscaledPath>(
        UnscaledPath{scale, path_.operands, graphics(), scaledGraphics(scale)});
  path_.segments.clear();
  path_.operands.clear();
  return path;
}

void PDEContentParser::PDEParserPaintPath(uint32_t paintOp) {
  const uint32_t clipOp = std::exchange(path_.clipOp, 0);
  if (path_.segments.empty()) return;
  if (path_.segments.size() > 1) dropLastMove();

  const double lineWidth = paintOp & kPDEStroke ? std::max(exactLineWidth(), 0.0) : 0;
  const PDEDoubleMatrix matrix = takeMatrix();
  const double scale = scaleToFit(path_.operands, matrix, lineWidth);
  const PDERef<PDEPathRec> path = takePath(scale, paintOp & kPDEStroke);
  const bool isElement = paintOp != kPDEInvisible || clipOp == 0;
  if (isElement) {
    path->paintOp = paintOp;
    appendPainted(*path);
    if (scale != 1) path->gstate = scaledGraphics(scale);
  }
  path->matrix = scale == 1 ? matrix : PDEDoubleMatrix{1 / scale, 0, 0, 1 / scale, 0, 0} * matrix;
  if (clipOp == 0) return;
  const ElementRef outline = isElement ? path->copy(kPDECopyForClip) : ElementRef(path.get());
  static_cast<PDEPathRec&>(*outline).paintOp = clipOp;
  setClip(clipList().with(outline));
}

}  // namespace tovk
