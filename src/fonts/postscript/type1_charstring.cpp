/*
 * Turns an outline into Type 1 charstring bytes in a single pass and encrypts them at the end.
 * Each step takes its points from the flat point array in order, and the writer turns them into
 * offsets from the last point it wrote. Encryption comes last because each byte's key depends on
 * the encrypted bytes before it.
 */
#include "fonts/postscript/type1_charstring.h"

#include <algorithm>
#include <cmath>

#include "fonts/cff/numbers.h"

namespace tovk {
namespace {

enum Operator : uint8_t {
  lineTo = 5,
  curveTo = 8,
  closePath = 9,
  sidebearingAndWidth = 13,
  endGlyph = 14,
  moveTo = 21
};

class Writer {
 public:
  /* The charstring starts with four padding bytes (the default lenIV). */
  explicit Writer(int unitsPerEm) : scale_(unitsPerEm) { out_.u32(0); }

  void add(std::initializer_list<int32_t> operands, Operator op) {
    for (int32_t value : operands) number(value);
    out_.u8(op);
  }
  void addSteps(Operator op, const graphics::Point* points, size_t count) {
    for (size_t i = 0; i < count; ++i) {
      // Rounds positions before subtracting, so that errors don't add up. At 1000 units, x of
      // 0.0014, 0.0028 and 0.0042 becomes 1, 3 and 4, giving steps 1, 2 and 1; rounded steps would
      // total 3.
      const int32_t x = units(points[i].x), y = units(-points[i].y);
      number(x - x_);
      number(y - y_);
      x_ = x;
      y_ = y;
    }
    out_.u8(op);
  }
  int32_t units(double ems) const {
    return static_cast<int32_t>(std::lround(std::clamp(ems * scale_, -32000.0, 32000.0)));
  }

  // Empties the buffer, so call it once, after the last operator.
  Vector<uint8_t> encrypted() {
    constexpr uint32_t charstringKey = 4330, multiplier = 52845, increment = 22719;
    uint16_t key = charstringKey;
    for (uint8_t& byte : out_.data) {
      byte ^= static_cast<uint8_t>(key >> 8);
      // The unsigned constants matter: the product can exceed the range of a signed int.
      key = static_cast<uint16_t>((byte + key) * multiplier + increment);
    }
    return std::move(out_.data);
  }

 private:
  void number(int32_t value) {
    constexpr uint8_t int32Prefix = 255;
    if (std::abs(value) <= cffNumbers::largestInTwoBytes) {
      cffNumbers::writeInteger(out_, value);
    } else {
      out_.u8(int32Prefix);
      out_.u32(static_cast<uint32_t>(value));
    }
  }

  const int scale_;
  int32_t x_ = 0, y_ = 0;
  ByteWriter out_;
};

}  // namespace

Vector<uint8_t> Type1Charstring(const graphics::Path& path, double width, int unitsPerEm) {
  Writer writer(unitsPerEm);
  // A zero sidebearing starts the current point at the origin, matching the writer's initial
  // position.
  writer.add({0, writer.units(width)}, sidebearingAndWidth);
  const graphics::Point* next = path.points.data();
  for (graphics::Path::Step step : path.steps) {
    if (step == graphics::Path::close) {
      // Takes no points and leaves the writer's position alone, since closepath does not move the
      // current point.
      writer.add({}, closePath);
      continue;
    }
    const size_t count = step == graphics::Path::curve ? 3 : 1;
    writer.addSteps(step == graphics::Path::move   ? moveTo
                    : step == graphics::Path::line ? lineTo
                                                   : curveTo,
                    next, count);
    next += count;
  }
  writer.add({}, endGlyph);
  return writer.encrypted();
}

}  // namespace tovk
