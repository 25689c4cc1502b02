/* Mesh shadings: all kinds become triangles with colors at their corners, painted once into a bitmap of
 * the visible area. Patches are first cut into a grid of small quadrilaterals. */
#include <bit>
#include <climits>
#include <cstring>

#include "platform/graphics/limits.h"
#include "platform/graphics/paints/mesh_reader.h"
#include "platform/graphics/raster/picture.h"
#include "support/errors.h"

namespace tovk::graphics {
namespace {

/* Fills triangles. A pixel takes the color of the triangle that contains its center, so adjacent triangles
 * leave no seam. The coverage of a pixel by the whole mesh is sampled at 4 x 4 points. */
class TrianglePainter {
 public:
  TrianglePainter(const MeshShading& paint, const ShaderTarget& target)
      : smooth_(target.smoothEdges),
        components_(paint.parts.functions.empty() ? paint.space->NumColorComponents() : 1),
        inks_(target.inks.count()),
        converter_(paint.space, target.inks, target.options),
        budget_(target.budget),
        workAtFirst_(std::min(
            limits::meshWork + limits::meshWorkPerPixel * target.area.width() * int64_t{target.area.height()},
            budget_ ? budget_->meshWork : INT64_MAX)),
        workLeft_(workAtFirst_) {
    if (!paint.parts.functions.empty()) ramp_ = paint.ramp(paint.source.colors[0], target);
    /* With a margin, from which smoothEdges may take a color: so parts of a page join without a seam. */
    const int margin = smooth_ ? 1 : 0;
    picture_.bounds = {target.area.x0 - margin, target.area.y0 - margin, target.area.x1 + margin,
                       target.area.y1 + margin};
    picture_.inks = target.inks;
    picture_.colors = {picture_.newPlane(inks_)};
    picture_.alpha = picture_.newPlane(1);
    if (smooth_) covered_.resize(static_cast<size_t>(picture_.bounds.width()) * picture_.bounds.height());
    if (!paint.parts.background.empty() && target.background) {
      background_.resize(inks_);
      converter_.one(paint.parts.background.data(), background_.data());
    }
  }

  int components() const { return components_; }
  bool exhausted() const { return workLeft_ <= 0; }
  /* Whether the bounding box of these points intersects the area being painted. */
  bool sees(std::span<const Point> points) const {
    return !(pixelsOf(boxOf(points)) & picture_.bounds).empty();
  }
  Surface take() {
    if (budget_) budget_->meshWork -= std::max<int64_t>(workAtFirst_ - workLeft_, 0);
    if (smooth_) smoothEdges();
    if (!background_.empty()) putBackgroundUnder();
    return std::move(picture_);
  }

  /* Allows for the work that a triangle or patch of ordinary size costs, as far as the port's budget reaches.
   * Called for each one in the data, so that a large mesh is painted whole. */
  void allowFor(int triangles) {
    if (!budget_ || budget_->replays < triangles) return;
    budget_->replays -= triangles;
    workLeft_ += limits::meshWorkPerTriangle * triangles;
  }

  void triangle(const Vertex& a, const Vertex& b, const Vertex& c) {
    workLeft_ -= 32;
    const double area = cross(b.at - a.at, c.at - a.at);
    const Point corners[] = {a.at, b.at, c.at};
    if (!(std::fabs(area) > 1e-12) || exhausted() || !sees(corners)) return;
    eachSpan(a.at, b.at, c.at, 1, [&](int y, int start, int end) { row(a, b, c, area, start, end, y); });
    if (smooth_) cover(a.at, b.at, c.at);
  }

 private:
  static constexpr int parts = 4; /* subpixels per pixel along each axis */

  /* Calls f(y, start, end) for each row of subpixels whose centers lie inside the triangle. A pixel has
   * `scale` subpixels along each axis. */
  template <class F>
  void eachSpan(Point a, Point b, Point c, int scale, F&& f) {
    for (Point* corner : {&a, &b, &c}) *corner = *corner * scale;
    const IntRect& in = picture_.bounds;
    const double top = std::min({a.y, b.y, c.y}), bottom = std::max({a.y, b.y, c.y});
    const int first = std::max(pixelAbove(top - 0.5), in.y0 * scale),
              last = std::min(pixelAbove(bottom - 0.5), in.y1 * scale);
    workLeft_ -= 16 * std::max(last - first, 0);
    struct Edge {
      /* Ordered top to bottom, so that both triangles of an edge compute the same crossings. */
      Point from, to;
      double slope;
    };
    auto edge = [](Point p, Point q) {
      if (p.y > q.y) std::swap(p, q);
      return Edge{p, q, p.y < q.y ? (q.x - p.x) / (q.y - p.y) : 0};
    };
    const Edge edges[] = {edge(a, b), edge(b, c), edge(c, a)};
    for (int y = first; y < last; ++y) {
      double left = farAway, right = -farAway;
      for (const Edge& e : edges) {
        if (!(e.from.y <= y + 0.5 && e.to.y > y + 0.5)) continue;
        const double x = e.from.x + e.slope * (y + 0.5 - e.from.y);
        left = std::min(left, x);
        right = std::max(right, x);
      }
      const int start = std::max(pixelAbove(left - 0.5), in.x0 * scale),
                end = std::min(pixelAbove(right - 0.5), in.x1 * scale);
      if (start < end) f(y, start, end);
    }
  }

  struct Span {
    int start = 0, end = 0;
    /* Returns one bit for each subpixel column of pixel `x`, set if that column lies in the span. */
    int within(int x) const {
      const int from = std::clamp(start - x * parts, 0, parts), to = std::clamp(end - x * parts, 0, parts);
      return from < to ? (1 << to) - (1 << from) : 0;
    }
  };

  /* Marks the sample points that lie in a triangle as covered. */
  void cover(Point a, Point b, Point c) {
    Span spans[parts];
    int line = INT_MIN;
    eachSpan(a, b, c, parts, [&](int y, int start, int end) {
      const int pixels = y >> 2;
      if (pixels != line && line != INT_MIN) coverLine(line, spans);
      line = pixels;
      spans[y & 3] = {start, end};
    });
    if (line != INT_MIN) coverLine(line, spans);
  }

  void coverLine(int y, Span (&spans)[parts]) {
    const IntRect& in = picture_.bounds;
    int left = in.x1, right = in.x0, fullFrom = in.x0, fullTo = in.x1;
    for (const Span& span : spans) {
      fullFrom = std::max(fullFrom, (span.start + parts - 1) >> 2);
      fullTo = std::min(fullTo, span.end >> 2);
      if (span.start == span.end) {
        fullTo = in.x0;
      } else {
        left = std::min(left, span.start >> 2);
        right = std::max(right, (span.end + parts - 1) >> 2);
      }
    }
    uint16_t* pixels = &covered_[static_cast<size_t>(y - in.y0) * in.width()];
    auto borders = [&](int from, int to) {
      for (int x = from; x < to; ++x)
        for (int i = 0; i < parts; ++i)
          pixels[x - in.x0] = static_cast<uint16_t>(pixels[x - in.x0] | spans[i].within(x) << i * parts);
    };
    if (fullFrom < fullTo) {
      borders(left, fullFrom);
      std::memset(pixels + fullFrom - in.x0, 255, sizeof *pixels * (fullTo - fullFrom));
      borders(fullTo, right);
    } else {
      borders(left, right);
    }
    for (Span& span : spans) span = {};
  }

  /* A partly covered pixel whose center lies outside the mesh takes the color of a neighbor. */
  void smoothEdges() {
    const IntRect& in = picture_.bounds;
    const uint16_t* covered = covered_.data();
    constexpr uint8_t borrowed = 1;
    for (int y = in.y0; y < in.y1; ++y)
      for (int x = in.x0; x < in.x1; ++x, ++covered) {
        uint8_t& alpha = *picture_.at(picture_.alpha, x, y);
        if (!*covered || alpha) continue;
        const IntRect near = IntRect{x - 1, y - 1, x + 2, y + 2} & in;
        for (int v = near.y0; v < near.y1 && !alpha; ++v)
          for (int u = near.x0; u < near.x1 && !alpha; ++u)
            if (*picture_.at(picture_.alpha, u, v) == 255) {
              std::memcpy(picture_.at(picture_.colors[0], x, y), picture_.at(picture_.colors[0], u, v),
                          inks_);
              alpha = borrowed;
            }
      }
    covered = covered_.data();
    for (int y = in.y0; y < in.y1; ++y) {
      uint8_t* alpha = picture_.at(picture_.alpha, in.x0, y);
      for (int x = 0; x < in.width(); ++x, ++covered)
        if (alpha[x]) alpha[x] = static_cast<uint8_t>(std::popcount(*covered) * 255 / (parts * parts));
    }
  }

  void putBackgroundUnder() {
    const IntRect& in = picture_.bounds;
    for (int y = in.y0; y < in.y1; ++y) {
      uint8_t *color = picture_.at(picture_.colors[0], in.x0, y),
              *alpha = picture_.at(picture_.alpha, in.x0, y);
      for (int x = 0; x < in.width(); ++x, color += inks_) {
        for (int ink = 0; ink < inks_ && alpha[x] != 255; ++ink)
          color[ink] =
              static_cast<uint8_t>((color[ink] * alpha[x] + background_[ink] * (255 - alpha[x]) + 127) / 255);
        alpha[x] = 255;
      }
    }
  }

  void row(const Vertex& a, const Vertex& b, const Vertex& c, double area, int x, int end, int y) {
    const int count = end - x;
    workLeft_ -= count + 4;
    /* The barycentric weights of b and c are linear along the row. */
    const Point p = Point{x + 0.5, y + 0.5} - a.at;
    const double ofB = cross(p, c.at - a.at) / area, ofC = cross(b.at - a.at, p) / area;
    const double stepB = (c.at.y - a.at.y) / area, stepC = -(b.at.y - a.at.y) / area;
    uint8_t* colors = picture_.at(picture_.colors[0], x, y);
    std::memset(picture_.at(picture_.alpha, x, y), 255, count);
    if (!ramp_) values_.resize(static_cast<size_t>(count) * components_);
    for (int k = 0; k < components_; ++k) {
      const double toB = b.color[k] - a.color[k], toC = c.color[k] - a.color[k];
      double v = a.color[k] + ofB * toB + ofC * toC;
      const double step = stepB * toB + stepC * toC;
      for (int i = 0; i < count; ++i, v += step) {
        if (ramp_)
          std::memcpy(colors + i * inks_, ramp_->at(v), inks_);
        else
          values_[i * components_ + k] = static_cast<uint8_t>(std::clamp(v, 0.0, 1.0) * 255 + 0.5);
      }
    }
    if (!ramp_) converter_.ConvertColors(values_.data(), colors, count);
  }

  const bool smooth_;
  const int components_, inks_;
  const Converter converter_;
  std::shared_ptr<const ColorRamp> ramp_; /* null unless the shading has functions */
  std::vector<uint8_t> background_;
  std::vector<uint16_t> covered_; /* per pixel, a bit for each covered sample point */
  Surface picture_;
  const std::shared_ptr<PaintBudget> budget_;
  const int64_t workAtFirst_;
  int64_t workLeft_;
  std::vector<uint8_t> values_;
};

/* A patch: sixteen control points, indexed [row][column]. `corners` holds the colors at the points [0][0],
 * [0][3], [3][3] and [3][0]. */
struct Patch {
  Point points[4][4];
  Vertex corners[4];
};

/* The row and column of each control point, in the order of the mesh data: around the border, then the
 * four inner points. */
constexpr int spiral[16][2] = {{0, 0}, {0, 1}, {0, 2}, {0, 3}, {1, 3}, {2, 3}, {3, 3}, {3, 2},
                               {3, 1}, {3, 0}, {2, 0}, {1, 0}, {1, 1}, {1, 2}, {2, 2}, {2, 1}};

/* Computes the four inner control points that turn a Coons patch into a tensor-product patch. */
void fillInner(Point (&p)[4][4]) {
  auto inner = [&](int r, int c) {
    /* `fr` and `fc` are the nearest border row and column; `or_` and `oc` are the opposite ones. */
    const int fr = r == 1 ? 0 : 3, or_ = 3 - fr, fc = c == 1 ? 0 : 3, oc = 3 - fc;
    p[r][c] = (p[fr][fc] * -4 + (p[fr][c] + p[r][fc]) * 6 - (p[fr][oc] + p[or_][fc]) * 2 +
               (p[or_][c] + p[r][oc]) * 3 - p[or_][oc]) *
              (1.0 / 9);
  };
  for (int r : {1, 2})
    for (int c : {1, 2}) inner(r, c);
}

Point onCurve(const Point (&p)[4], double t) {
  const double s = 1 - t;
  return p[0] * (s * s * s) + p[1] * (3 * s * s * t) + p[2] * (3 * s * t * t) + p[3] * (t * t * t);
}

constexpr int leastCells = 4, mostCells = 40; /* along one side of a patch */
constexpr int trianglesOfSmallPatch = 2 * leastCells * leastCells;

/* Goes from [r][0] to [r][3] in strips: where a patch folds over itself, the later part lies on top. */
void paintPatch(const Patch& patch, TrianglePainter& painter) {
  double reach = 0;
  for (int i = 1; i < 16; ++i) {
    const Point step =
        patch.points[spiral[i][0]][spiral[i][1]] - patch.points[spiral[i - 1][0]][spiral[i - 1][1]];
    reach = std::max(reach, length(step));
  }
  if (!std::isfinite(reach) || !painter.sees({&patch.points[0][0], 16})) return;
  const int cells = static_cast<int>(std::clamp(reach / 2, 1.0 * leastCells, 1.0 * mostCells));
  std::vector<Vertex> above(cells + 1), row(cells + 1);
  for (int i = 0; i <= cells; ++i) {
    const double v = static_cast<double>(i) / cells;
    Point curve[4];
    for (int r = 0; r < 4; ++r) curve[r] = onCurve(patch.points[r], v);
    for (int j = 0; j <= cells; ++j) {
      const double u = static_cast<double>(j) / cells;
      row[j].at = onCurve(curve, u);
      for (int k = 0; k < painter.components(); ++k) {
        const double start = patch.corners[0].color[k] * (1 - v) + patch.corners[1].color[k] * v;
        const double end = patch.corners[3].color[k] * (1 - v) + patch.corners[2].color[k] * v;
        row[j].color[k] = static_cast<float>(start * (1 - u) + end * u);
      }
    }
    for (int j = 0; i > 0 && j < cells; ++j) {
      painter.triangle(above[j], above[j + 1], row[j]);
      painter.triangle(above[j + 1], row[j + 1], row[j]);
    }
    above.swap(row);
  }
}

void paintFreeForm(MeshReader& reader, TrianglePainter& painter) {
  enum Flag { newTriangle, onSecondEdge };
  Vertex last[3];
  int known = 0;
  while (reader.has(1, 1, true) && !painter.exhausted()) {
    const int flag = reader.flag();
    if (known < 3 || flag == newTriangle) {
      known %= 3; /* the edge flags of a new triangle's second and third vertex are ignored */
    } else {
      if (flag == onSecondEdge) last[0] = last[1];
      last[1] = last[2];
      known = 2;
    }
    last[known++] = reader.vertex();
    if (known < 3) continue;
    painter.allowFor(1);
    painter.triangle(last[0], last[1], last[2]);
  }
}

void paintLattice(MeshReader& reader, size_t verticesPerRow, TrianglePainter& painter) {
  std::vector<Vertex> above, row;
  while (!painter.exhausted()) {
    row.clear();
    while (row.size() < verticesPerRow && reader.has(1, 1, false)) row.push_back(reader.vertex());
    if (row.size() < verticesPerRow) return;
    for (size_t i = 0; !above.empty() && i + 1 < row.size(); ++i) {
      painter.allowFor(2);
      painter.triangle(above[i], above[i + 1], row[i]);
      painter.triangle(above[i + 1], row[i + 1], row[i]);
    }
    above.swap(row);
  }
}

/* Copies edge `edge` (1 to 3) of the patch to its first edge, which the next patch shares. */
void continueAlong(int edge, Patch& patch) {
  const Patch before = patch;
  for (int i = 0; i < 4; ++i) {
    const int* from = spiral[(edge * 3 + i) % 12];
    patch.points[0][i] = before.points[from[0]][from[1]];
  }
  patch.corners[0] = before.corners[edge];
  patch.corners[1] = before.corners[(edge + 1) % 4];
}

void paintPatches(MeshReader& reader, MeshShading::Kind kind, TrianglePainter& painter) {
  const int points = kind == MeshShading::tensorPatches ? 16 : 12;
  Patch patch;
  for (bool isFirst = true; reader.has(0, 0, true) && !painter.exhausted(); isFirst = false) {
    const int flag = reader.flag(), edge = isFirst ? 0 : flag;
    const int sharedPoints = edge ? 4 : 0, sharedColors = edge ? 2 : 0;
    if (!reader.has(points - sharedPoints, 4 - sharedColors, false)) return;
    if (edge) continueAlong(edge, patch);
    for (int i = sharedPoints; i < points; ++i) patch.points[spiral[i][0]][spiral[i][1]] = reader.point();
    for (int i = sharedColors; i < 4; ++i) reader.color(patch.corners[i]);
    reader.alignToByte();
    if (kind == MeshShading::coonsPatches) fillInner(patch.points);
    painter.allowFor(trianglesOfSmallPatch);
    paintPatch(patch, painter);
  }
}

}  // namespace

TAVRef<MeshShading> MeshShading::make(ShadingParts parts, Kind kind, MeshSource source, int verticesPerRow) {
  if (!parts.space || parts.space->family == ColorSpace::indexed || kind < triangles || kind > tensorPatches)
    return {};
  if (!parts.background.empty() && std::ssize(parts.background) < parts.space->NumColorComponents())
    return {};
  if (!parts.functions.empty() && !suits(parts, 1)) return {};
  if (source.palette && (source.palette->base != parts.space || !parts.functions.empty())) return {};
  const size_t n =
      parts.functions.empty() && !source.palette ? static_cast<size_t>(parts.space->NumColorComponents()) : 1;
  if (source.colors.size() < n || !BitReader::isWidth(source.coordinateBits) ||
      !BitReader::isWidth(source.componentBits))
    return {};
  if (kind == lattice ? verticesPerRow < 2 || verticesPerRow > limits::latticeRow
                      : source.flagBits != 2 && source.flagBits != 4 && source.flagBits != 8)
    return {};
  return TAVMake<MeshShading>(std::move(parts), kind, std::move(source), verticesPerRow);
}

std::unique_ptr<Shader> MeshShading::unboundedShader(const ShaderTarget& target) const {
  if (target.area.empty()) return nullptr;
  TrianglePainter painter(*this, target);
  MeshReader reader(*this, parts.matrix * target.matrix);
  if (kind == triangles)
    paintFreeForm(reader, painter);
  else if (kind == lattice)
    paintLattice(reader, verticesPerRow, painter);
  else
    paintPatches(reader, kind, painter);
  if (painter.exhausted()) target.reportError(err::tooComplex);
  return std::make_unique<PictureShader>(painter.take(), Matrix{}, false);
}

}  // namespace tovk::graphics
