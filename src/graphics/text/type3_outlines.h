/* Most Type 3 glyphs are one filled path or one stencil mask in the color of the text. Such a glyph is
 * turned into an outline once, and is then drawn and cached like the glyphs of other fonts. */
#pragma once

#include <array>

#include "graphics/interpreter/compiler/compiled_content.h"
#include "platform/graphics/text.h"

namespace tovk {

class Type3Outlines : public graphics::GlyphSource {
 public:
  /* Returns whether the glyph procedure can be drawn as an outline. The result is cached per code. */
  bool add(uint8_t code, const CompiledContent& procedure);
  bool outline(uint32_t code, graphics::Path& out) override;

  /* Returns the matrix from outline units to glyph space. Outlines are scaled so that the first glyph is
   * about one unit large, as the glyph cache expects. */
  graphics::Matrix toGlyphSpace() const { return {unit_, 0, 0, unit_, 0, 0}; }
  size_t byteCount() const { return bytes_; }

 private:
  /* A glyph's path or stencil mask. A mask is kept as a bitmap until its outline is requested, because the
   * bitmap takes far less memory than the outline. */
  struct Shape {
    graphics::Path path;
    std::vector<uint8_t> bits; /* a set bit is painted */
    int width = 0, height = 0;
    graphics::Matrix matrix; /* from the path's space, or the mask's unit square, to glyph space */
  };
  enum class Kind : uint8_t { unknown, shape, other };

  static bool readShape(const CompiledContent& procedure, Shape& shape);
  static bool readMask(const InlineImageRecord& image, Shape& shape);
  static void traceMask(const Shape& shape, graphics::Path& out);

  std::array<Kind, 256> kinds_ = {};
  std::array<std::unique_ptr<Shape>, 256> shapes_;
  double unit_ = 1;
  bool unitChosen_ = false;
  size_t bytes_ = 0;
};

}  // namespace tovk
