/* Unpacks the flags, points and colors of a mesh shading. */
#pragma once

#include "platform/graphics/paints/bit_reader.h"
#include "platform/graphics/paints/shading.h"

namespace tovk::graphics {

struct Vertex {
  Point at;                                /* position on the surface */
  std::array<float, mostComponents> color; /* components, or the parameter t; scaled to 0..1 */
};

class MeshReader {
 public:
  /* `matrix` is applied to all points. */
  MeshReader(const MeshShading& mesh, const Matrix& matrix)
      : source_(mesh.source),
        space_(*mesh.space),
        hasParameter_(!mesh.parts.functions.empty()),
        components_(hasParameter_ || source_.palette ? 1 : space_.NumColorComponents()),
        matrix_(matrix),
        bits_(source_.data.data(), source_.data.size()) {}

  /* Whether enough data remains for `points` points, `colors` colors and, if `flag` is set, an edge flag. */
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
  /* Reads a vertex color. If the shading has functions, the value is their parameter t; it is stored as
   * 0..1, and Decode is applied later. If the mesh has a palette, the value is an index and is looked up
   * there. */
  void color(Vertex& vertex) {
    const double highest = std::ldexp(1.0, source_.componentBits) - 1;
    for (int c = 0; c < components_; ++c) {
      const double part = bits_.read(source_.componentBits) / highest;
      const Interval decode = source_.colors[c];
      const float value = static_cast<float>(decode.low + part * (decode.high - decode.low));
      if (source_.palette) return lookUp(value, vertex);
      vertex.color[c] = hasParameter_ ? static_cast<float>(part) : space_.GetRange(c).partOf(value);
    }
  }
  /* Reads a point and a color, and skips the padding after them. */
  Vertex vertex() {
    Vertex read;
    read.at = point();
    color(read);
    alignToByte();
    return read;
  }
  void alignToByte() { bits_.alignToByte(); }

 private:
  void lookUp(float index, Vertex& vertex) const {
    const uint8_t* entry = source_.palette->entryAt(index + 0.5f);
    for (int c = 0; c < space_.NumColorComponents(); ++c) vertex.color[c] = entry[c] / 255.0f;
  }

  const MeshSource& source_;
  const ColorSpace& space_;
  const bool hasParameter_;
  const int components_;
  const Matrix matrix_;
  BitReader bits_;
};

}  // namespace tovk::graphics
