/* Unpacks the flags, points and colors of a mesh shading. */
#pragma once

#include "platform/graphics/paints/bit_reader.h"
#include "platform/graphics/paints/shading.h"

namespace tovk::graphics {

struct Vertex {
  Point at;                                /* on the surface */
  std::array<float, mostComponents> color; /* components, or the functions' parameter, from 0 to 1 */
};

class MeshReader {
 public:
  MeshReader(const MeshSource& source, int components, const Matrix& matrix)
      : source_(source),
        components_(components),
        matrix_(matrix),
        bits_(source.data.data(), source.data.size()) {}

  bool has(int points, int colors, bool flag) const {
    return bits_.has(static_cast<size_t>(points) * 2 * source_.coordinateBits +
                     static_cast<size_t>(colors) * components_ * source_.componentBits +
                     (flag ? source_.flagBits : 0));
  }
  int flag() { return static_cast<int>(bits_.read(source_.flagBits) & 3); }
  Point point() {
    const double highest = std::ldexp(1.0, source_.coordinateBits) - 1;
    auto value = [&](Interval to) {
      return to.low + bits_.read(source_.coordinateBits) * (double{to.high} - to.low) / highest;
    };
    const double x = value(source_.x), y = value(source_.y);
    return matrix_.map(Point{x, y});
  }
  /* Parts of the components' ranges; the decoding of parameters is the ramp's. */
  void color(const ColorSpace& space, bool isParameter, Vertex& vertex) {
    const double highest = std::ldexp(1.0, source_.componentBits) - 1;
    for (int c = 0; c < components_; ++c) {
      const double part = bits_.read(source_.componentBits) / highest;
      const Interval decode = source_.colors[c], range = space.rangeOf(c);
      vertex.color[c] =
          static_cast<float>(isParameter ? part
                                         : (decode.low + part * (decode.high - decode.low) - range.low) /
                                               (range.high - range.low));
    }
  }
  void alignToByte() { bits_.alignToByte(); }

 private:
  const MeshSource& source_;
  const int components_;
  const Matrix matrix_;
  BitReader bits_;
};

}  // namespace tovk::graphics
