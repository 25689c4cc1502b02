/*
 * Turns simple Type 3 glyph procedures into outlines that can be filled like those of other fonts.
 * `add` reads a procedure once through readShape, which accepts a single filled path or small
 * image mask, and stores it with its matrix. `outline` later converts the stored shape, tracing a
 * mask into rectangles first. The first shape that is not empty sets the unit by which all
 * outlines are divided, so glyphs keep their relative sizes.
 */
#include "graphics/text/type3_outlines.h"

#include "graphics/interpreter/bounds.h"
#include "objects/type_tests.h"
#include "support/atoms.h"

namespace tovk {
namespace {

// A mask of 512 by 512 pixels, at 64 bytes a row, just fits.
constexpr uint64_t largestMask = 1 << 15; /* bytes */

void readPath(const CompiledContent& content, const PathRecord& record, graphics::Path& path) {
  content.EnumPathRecord(record, [&](Operator segment, const float* c) {
    switch (segment) {
      case Operator::moveTo: path.moveTo({c[0], c[1]}); break;
      case Operator::lineTo: path.lineTo({c[0], c[1]}); break;
      case Operator::curveTo: path.curveTo({c[0], c[1]}, {c[2], c[3]}, {c[4], c[5]}); break;
      // The current point doubles as the first control point, so it is read before the curve is
      // added.
      case Operator::curveToV: path.curveTo(path.current(), {c[0], c[1]}, {c[2], c[3]}); break;
      case Operator::curveToY: path.curveTo({c[0], c[1]}, {c[2], c[3]}, {c[2], c[3]}); break;
      // The operands are a corner and a size, but Path::rect takes two corners: 10 20 30 40
      // becomes (10, 20) and (40, 60).
      case Operator::rectangle: path.rect(c[0], c[1], c[0] + c[2], c[1] + c[3]); break;
      default: path.closePath();
    }
    return true;
  });
}

}  // namespace

bool Type3Outlines::add(uint8_t code, const CompiledContent& procedure) {
  if (kinds_[code] != Kind::unknown) return kinds_[code] == Kind::shape;
  // Recorded before reading, so a refused procedure is not read again; success changes it to
  // `shape` below.
  kinds_[code] = Kind::other;
  auto shape = std::make_unique<Shape>();
  if (!readShape(procedure, *shape)) return false;

  if (!unitChosen_ && (!shape->path.empty() || !shape->bits.empty())) {
    // A path's bounds come from paths[0], since readShape accepts no second path; a mask fills the
    // unit square. A box of 500 by 700 gives the unit 700. A zero, infinite or NaN size keeps the
    // previous unit, but still ends the choice.
    const graphics::Rect box = shape->matrix.map(shape->bits.empty() ? toRect(procedure.paths[0].bounds)
                                                                     : graphics::Rect{0, 0, 1, 1});
    const double size = std::max(box.width(), box.height());
    if (std::isnormal(size)) unit_ = size;
    unitChosen_ = true;
  }
  bytes_ += sizeof(Shape) + shape->bits.size() + shape->path.points.size() * sizeof(graphics::Point);
  shapes_[code] = std::move(shape);
  kinds_[code] = Kind::shape;
  return true;
}

/* Reads a glyph procedure into `shape`. Returns false for more than one mark, a mark after Q, a mark that is
 * neither a filled path nor a small image mask, a color without d1, and any operator that could change the
 * shape in another way. */
bool Type3Outlines::readShape(const CompiledContent& procedure, Shape& shape) {
  bool marked = false, restored = false, colorless = false;
  for (const Instruction& instruction : procedure.instructions) {
    const Operands m(procedure, instruction);
    switch (instruction.op) {
      case Operator::setCacheDevice: colorless = true; break;
      case Operator::setCharWidth:
      case Operator::setFlatness:
      case Operator::save: break;
      // The matrix is not put back here, so a later mark would get the wrong one and is refused.
      case Operator::restore: restored = true; break;
      case Operator::concat:
        // The new matrix applies before the earlier ones: after a scale by 2, a shift by 5 moves x
        // = 0 to 10. Once the mark is read, further changes cannot affect it.
        if (!marked) shape.matrix = graphics::Matrix{m[0], m[1], m[2], m[3], m[4], m[5]} * shape.matrix;
        break;
      case Operator::inlineImage:
        if (std::exchange(marked, true) || restored ||
            !readMask(procedure.IPParserGetInlineImage(instruction.record), shape))
          return false;
        break;
      case Operator::path: {
        const PathRecord& path = procedure.paths[instruction.record];
        if (std::exchange(marked, true) || restored || path.flags != PathRecord::fill) return false;
        readPath(procedure, path, shape.path);
        break;
      }
      case Operator::setFillGray:
      case Operator::setFillRGB:
      case Operator::setFillCMYK:
        // Colors are skipped only once setCacheDevice has been seen; before that, they would be
        // part of the glyph's look.
        if (!colorless) return false;
        break;
      default: return false;
    }
  }
  return true;
}

bool Type3Outlines::readMask(const InlineImageRecord& image, Shape& shape) {
  const ImageGeometry& geometry = image.data.geometry;
  // Incomplete samples are refused, since traceMask reads full rows by width and height.
  if (!isInlineImageMask(image.dict) || geometry.dataLength > largestMask ||
      image.data.samples.size() != geometry.dataLength)
    return false;
  const KelObj decode = inlineImageEntry(image.dict, atoms::Decode);
  const bool onesMark = lengthOf(decode) == 2 && asNumber(KelArrayGet(decode, 0)) == 1.0;
  shape.width = geometry.width;
  shape.height = geometry.height;
  shape.bits.assign(image.data.samples.begin(), image.data.samples.end());
  // Stored bits are 1 where the mask paints. Without a Decode array that starts with 1, zeros
  // paint, so 0x7F becomes 0x80, which marks only the leftmost pixel.
  if (!onesMark)
    for (uint8_t& byte : shape.bits) byte = static_cast<uint8_t>(~byte);
  return true;
}

/* Adds a rectangle to `out` for each horizontal run of set bits, in the mask's pixel coordinates. */
void Type3Outlines::traceMask(const Shape& shape, graphics::Path& out) {
  const size_t rowBytes = (static_cast<size_t>(shape.width) + 7) / 8;
  for (int y = 0; y < shape.height; ++y) {
    const uint8_t* row = &shape.bits[y * rowBytes];
    // The width test leaves out the padding bits at the row's end, which the inversion may have
    // set. A width of 10 takes 2 bytes and leaves 6 such bits.
    auto marks = [&](int x) { return x < shape.width && (row[x / 8] & 0x80 >> x % 8); };
    for (int x = 0; x < shape.width; ++x) {
      const int start = x;
      while (marks(x)) ++x;
      // Here x is the first pixel after the run, so pixels 1 and 2 give a rectangle from 1 to 3.
      // That pixel is unmarked, so the loop may step over it.
      if (x > start) out.rect(start, y, x, y + 1);
    }
  }
}

bool Type3Outlines::outline(uint32_t code, graphics::Path& out) {
  const Shape* shape = code < shapes_.size() ? shapes_[code].get() : nullptr;
  if (!shape) return false;
  const graphics::Matrix toOutline = shape->matrix * graphics::Matrix{1 / unit_, 0, 0, 1 / unit_, 0, 0};
  if (shape->bits.empty()) {
    out.append(shape->path, toOutline);
  } else {
    graphics::Path pixels;
    traceMask(*shape, pixels);
    // Scales pixels to the unit square and turns them over, because row 0 is the top of the mask.
    // With a height of 8, it covers y from 1 down to 0.875.
    out.append(pixels, graphics::Matrix{1.0 / shape->width, 0, 0, -1.0 / shape->height, 0, 1} * toOutline);
  }
  return !out.empty();
}

}  // namespace tovk
