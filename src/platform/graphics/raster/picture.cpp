/*
 * Fills surface rows with colors and opacities sampled from a picture through a matrix. `row` maps
 * the center of its first pixel and picks a plain copy, nearest sampling or bilinear sampling. The
 * two samplers reach the following pixels by adding the matrix's `a` and `b`, and pass each index
 * through `column` and `line`, which tile or clamp it so that reads stay inside the picture. If
 * bounds were set with `endAt`, sampled rows are trimmed afterwards, so the samplers need not know
 * about them.
 */
#include "platform/graphics/raster/picture.h"

#include <cstring>

namespace tovk::graphics {
namespace {

/* Positions in the picture are in fixed point, so fine that rounding errors do not add up along a row. The
 * limits keep every position within 64 bits, whatever the matrix. */
constexpr int fractionBits = 32;
// A start is at most 2^60 in fixed point and a step at most 2^44, so rows shorter than 458,752
// pixels cannot overflow.
constexpr double farthest = 1 << 28, longestStep = 1 << 12;

// NaN fails `v == v` and becomes 0; converting it to an integer would be undefined.
int64_t fixed(double v, double most) {
  return v == v ? static_cast<int64_t>(std::clamp(v, -most, most) * (int64_t{1} << fractionBits)) : 0;
}

}  // namespace

// With `a` 1 and `b` 0, one pixel to the right is also one to the right in the picture. Smoothing
// would still blend at a fractional offset, so it allows only the identity.
PictureShader::PictureShader(Surface picture, const Matrix& toPicture, bool smooth, bool repeats)
    : picture_(std::move(picture)),
      toPicture_(toPicture),
      smooth_(smooth),
      repeats_(repeats),
      rowForRow_(toPicture.a == 1 && toPicture.b == 0 && (!smooth || toPicture == Matrix{})) {}

void PictureShader::row(int x, int y, int count, uint8_t* colors, uint8_t* alpha) {
  const Point from = toPicture_.map(Point{x + 0.5, y + 0.5});
  if (rowForRow_) {
    const int px = pixelBelow(from.x), py = pixelBelow(from.y);
    // `copied` neither clamps nor tiles, so the whole run must lie inside the picture; other runs
    // take the general path.
    if (picture_.bounds.contains({px, py, px + count, py + 1})) return copied(px, py, count, colors, alpha);
  }
  if (smooth_)
    mixed(from, count, colors, alpha);
  else
    nearest(from, count, colors, alpha);
  if (ends_) cutOff(from, count, alpha);
}

void PictureShader::cutOff(Point at, int count, uint8_t* alpha) const {
  const Point step{toPicture_.a, toPicture_.b};
  /* Widen `ends_` by the size of one surface pixel, measured in picture pixels. A surface pixel that the
   * border crosses must stay visible even if its center lies outside. */
  const double x = std::fabs(toPicture_.a) + std::fabs(toPicture_.c),
               y = std::fabs(toPicture_.b) + std::fabs(toPicture_.d);
  const Rect seen{ends_->x0 - x, ends_->y0 - y, ends_->x1 + x, ends_->y1 + y};
  // The points lie on a straight line, so those inside the rectangle form one stretch. Trimming
  // from both ends is therefore enough.
  auto isSeen = [&](int i) {
    const Point p = at + step * i;
    return p.x >= seen.x0 && p.x <= seen.x1 && p.y >= seen.y0 && p.y <= seen.y1;
  };
  int first = 0;
  while (first < count && !isSeen(first)) alpha[first++] = 0;
  while (count > first && !isSeen(count - 1)) alpha[--count] = 0;
}

/* Copies pixels one-to-one from the picture. */
void PictureShader::copied(int x, int y, int count, uint8_t* colors, uint8_t* alpha) const {
  if (picture_.alpha)
    std::memcpy(alpha, picture_.at(picture_.alpha, x, y), count);
  else
    std::memset(alpha, 255, count);
  const int inks = picture_.inks.count();
  int first = 0;
  for (const Plane& plane : picture_.colors) {
    const int n = plane.components;
    const uint8_t* from = picture_.at(plane, x, y);
    if (n == inks)
      std::memcpy(colors, from, static_cast<size_t>(count) * n);
    else
      for (int i = 0; i < count; ++i) std::memcpy(colors + i * inks + first, from + i * n, n);
    // Planes are interleaved in the output. After a plane of 3 components, a plane of 1 puts pixel
    // 2 at 2 * 4 + 3 = 11.
    first += n;
  }
}

void PictureShader::nearest(Point from, int count, uint8_t* colors, uint8_t* alpha) const {
  /* Moved off the borders between pixels, on which many points lie in simple pictures. Rounding would give
   * such a point another color in each row that starts elsewhere. */
  constexpr double offset = 1.0 / 512;
  int64_t u = fixed(from.x + offset, farthest), v = fixed(from.y + offset, farthest);
  const int64_t du = fixed(toPicture_.a, longestStep), dv = fixed(toPicture_.b, longestStep);
  const int inks = picture_.inks.count();
  for (int i = 0; i < count; ++i, u += du, v += dv, colors += inks) {
    // The shift rounds down, also below zero: -0.25 gives -1, which becomes the last column when
    // tiling and the first one otherwise.
    const int px = column(u >> fractionBits);
    const int py = line(v >> fractionBits);
    uint8_t* to = colors;
    for (const Plane& plane : picture_.colors) {
      const uint8_t* pixel = picture_.at(plane, px, py);
      if (plane.components == 3)
        std::memcpy(to, pixel, 3);
      else if (plane.components == 1)
        to[0] = pixel[0];
      else
        std::memcpy(to, pixel, plane.components);
      to += plane.components;
    }
    alpha[i] = picture_.alpha ? *picture_.at(picture_.alpha, px, py) : 255;
  }
}

/* Bilinear interpolation, weighted by opacity. */
void PictureShader::mixed(Point from, int count, uint8_t* colors, uint8_t* alpha) const {
  // Pixel centers lie at halves. Position 3.5 becomes 3.0, so pixel 3 gets the full weight.
  int64_t u = fixed(from.x - 0.5, farthest), v = fixed(from.y - 0.5, farthest);
  const int64_t du = fixed(toPicture_.a, longestStep), dv = fixed(toPicture_.b, longestStep);
  for (int i = 0; i < count; ++i, u += du, v += dv) {
    const int64_t px = u >> fractionBits, py = v >> fractionBits;
    const int fx = static_cast<int>(u >> (fractionBits - 8) & 255),
              fy = static_cast<int>(v >> (fractionBits - 8) & 255);
    const int xs[2] = {column(px), column(px + 1)};
    const int ys[2] = {line(py), line(py + 1)};
    // The weights add up to 65536. At a fraction of 0.25 across and 0 down, they are 49152, 16384,
    // 0 and 0.
    uint32_t weights[4] = {static_cast<uint32_t>((256 - fx) * (256 - fy)),
                           static_cast<uint32_t>(fx * (256 - fy)), static_cast<uint32_t>((256 - fx) * fy),
                           static_cast<uint32_t>(fx * fy)};
    uint32_t total = 65536;
    alpha[i] = 255;
    if (picture_.alpha) {
      uint32_t opacity = 0, sum = 0;
      for (int k = 0; k < 4; ++k) {
        const uint32_t a = *picture_.at(picture_.alpha, xs[k % 2], ys[k / 2]);
        opacity += weights[k] * a;
        // Scaling by opacity keeps the colors of transparent neighbors from bleeding in.
        weights[k] = weights[k] * a / 255;
        sum += weights[k];
      }
      alpha[i] = static_cast<uint8_t>((opacity + 32768) >> 16);
      // Where all four pixels are transparent, this avoids a division by zero and the color
      // becomes 0.
      total = std::max(sum, 1u);
    }
    for (const Plane& plane : picture_.colors) {
      const uint8_t* corners[4];
      for (int k = 0; k < 4; ++k) corners[k] = picture_.at(plane, xs[k % 2], ys[k / 2]);
      for (int c = 0; c < plane.components; ++c) {
        // Starting at half the total rounds the result to the nearest value.
        uint32_t sum = total / 2;
        for (int k = 0; k < 4; ++k) sum += weights[k] * corners[k][c];
        *colors++ = static_cast<uint8_t>(total == 65536 ? sum >> 16 : sum / total);
      }
    }
  }
}

}  // namespace tovk::graphics
