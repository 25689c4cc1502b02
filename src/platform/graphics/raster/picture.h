/* A shader that samples a surface (the "picture") through a matrix. Images, pattern cells and masks are
 * painted this way. */
#pragma once

#include "platform/graphics/paints/paint.h"

namespace tovk::graphics {

class PictureShader : public Shader {
 public:
  /* `toPicture` maps pixels of the target surface to pixels of the picture. Outside the picture, `repeats`
   * tiles the whole picture; otherwise its edge pixels are extended. `smooth` selects bilinear
   * interpolation. */
  PictureShader(Surface picture, const Matrix& toPicture, bool smooth, bool repeats = false);
  /* Makes everything outside `bounds` transparent, except for a margin for anti-aliased edges. `bounds` is
   * in pixels of the picture. */
  void endAt(const Rect& bounds) { ends_ = bounds; }
  void setTranslucent(bool translucent) { translucent_ = translucent; }
  bool alphaIsShape() const override { return !translucent_ && !picture_.shape; }
  /* Only a picture that lies on the surface pixel by pixel may have a shape. */
  const uint8_t* shape(int x, int y) const override {
    return picture_.shape ? picture_.at(picture_.shape, x, y) : nullptr;
  }
  void row(int x, int y, int count, uint8_t* colors, uint8_t* alpha) override;

 private:
  int column(int64_t x) const { return inside(x, picture_.bounds.x0, picture_.bounds.x1); }
  int line(int64_t y) const { return inside(y, picture_.bounds.y0, picture_.bounds.y1); }
  int inside(int64_t v, int low, int high) const {
    if (v >= low && v < high) return static_cast<int>(v);
    if (!repeats_) return v < low ? low : high - 1;
    const int64_t size = high - low, at = (v - low) % size;
    return static_cast<int>(low + (at < 0 ? at + size : at));
  }
  void copied(int x, int y, int count, uint8_t* colors, uint8_t* alpha) const;
  void cutOff(Point from, int count, uint8_t* alpha) const;
  void nearest(Point from, int count, uint8_t* colors, uint8_t* alpha) const;
  void mixed(Point from, int count, uint8_t* colors, uint8_t* alpha) const;

  const Surface picture_;
  const Matrix toPicture_;
  const bool smooth_, repeats_;
  const bool rowForRow_;     /* each surface row is a plain copy of part of one picture row */
  std::optional<Rect> ends_; /* the bounds from endAt, in picture pixels */
  bool translucent_ = false; /* transparent pixels are covered all the same */
};

}  // namespace tovk::graphics
