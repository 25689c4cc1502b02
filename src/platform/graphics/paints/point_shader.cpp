#include "platform/graphics/paints/point_shader.h"

#include <cstring>

namespace tovk::graphics {
namespace {

/* Returns the index of the first zero from `first` on, or `count`. */
int nextZero(const uint8_t* bytes, int first, int count) {
  if (first == count || bytes[first] == 0) return first;
  const void* found = std::memchr(bytes + first, 0, count - first);
  return found ? static_cast<int>(static_cast<const uint8_t*>(found) - bytes) : count;
}

/* Whether the first `count` bytes of both rows all have one value. */
bool allEqual(const uint8_t* upper, const uint8_t* lower, int count) {
  return std::memcmp(upper, upper + 1, count - 1) == 0 && std::memcmp(upper, lower, count) == 0;
}

}  // namespace

PointShader::PointShader(const ShadingParts& parts, const Matrix& toShading, const ShaderTarget& target,
                         bool isConvex)
    : inks_(target.inks.count()),
      toShading_(toShading),
      smooth_(target.smoothEdges),
      isConvex_(isConvex),
      background_(parts.background.empty() || !target.background ? 0 : inks_) {
  if (!background_.empty())
    Converter(parts.space, target.inks, target.options).one(parts.background.data(), background_.data());
}

void PointShader::row(int x, int y, int count, uint8_t* colors, uint8_t* alpha) {
  paintCenters(x, y, count, colors, alpha);
  if (isConvex_ && hasColor(pointAt(x, y)) && hasColor(pointAt(x + count, y)) &&
      hasColor(pointAt(x, y + 1)) && hasColor(pointAt(x + count, y + 1)))
    return;
  for (int i = 0; (i = nextZero(alpha, i, count)) < count; ++i) {
    if (background_.empty()) {
      std::memset(colors + i * inks_, 0, inks_);
    } else {
      std::memcpy(colors + i * inks_, background_.data(), inks_);
      alpha[i] = 255;
    }
  }
  if (!smooth_) return;
  findCorners(x, y, count);
  constexpr int block = 32; /* most blocks of this many pixels have no edge, and are tested at once */
  for (int first = 0; first < count; first += block) {
    const int pixels = std::min(block, count - first);
    if (allEqual(&upper_[first], &lower_[first], pixels + 1)) continue;
    for (int i = first; i < first + pixels; ++i) {
      const int corners = upper_[i] + upper_[i + 1] + lower_[i] + lower_[i + 1];
      if (corners > 0 && corners < 4) paintEdge(x + i, y, colors + i * inks_, alpha[i]);
    }
  }
}

/* Fills `upper_` and `lower_` with whether the shading has a color at each top and bottom corner of a row
 * of pixels. When rows are requested from the top down, the previous row's bottom corners are reused. */
void PointShader::findCorners(int x, int y, int count) {
  auto find = [&](int line, std::vector<uint8_t>& covered) {
    covered.resize(static_cast<size_t>(count) + 1);
    findCovered(pointAt(x, line), count + 1, covered.data());
  };
  if (x == cornersX_ && y == cornersY_ && lower_.size() == static_cast<size_t>(count) + 1)
    upper_.swap(lower_);
  else
    find(y, upper_);
  find(y + 1, lower_);
  cornersX_ = x;
  cornersY_ = y + 1;
}

void PointShader::paintEdge(int x, int y, uint8_t* color, uint8_t& alpha) const {
  constexpr int side = 4, samples = side * side;
  uint8_t sample[mostComponents * 2];
  int sums[mostComponents * 2] = {}, counted = 0;
  for (int i = 0; i < samples; ++i) {
    const Point point = pointAt(x + (i % side + 0.5) / side, y + (i / side + 0.5) / side);
    if (hasColor(point))
      colorAt(point, sample);
    else if (!background_.empty())
      std::memcpy(sample, background_.data(), inks_);
    else
      continue;
    ++counted;
    for (int ink = 0; ink < inks_; ++ink) sums[ink] += sample[ink];
  }
  for (int ink = 0; counted && ink < inks_; ++ink)
    color[ink] = static_cast<uint8_t>((sums[ink] + counted / 2) / counted);
  alpha = static_cast<uint8_t>(counted * 255 / samples);
}

}  // namespace tovk::graphics
