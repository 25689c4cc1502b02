/* A surface seen through a matrix: how images, pattern cells and masks reach the pixels of another surface.
 */
#pragma once

#include "platform/graphics/paint.h"

namespace tovk::graphics {

class PictureShader : public Shader {
 public:
  /* `toPicture` maps surface pixels to pixels of the picture. Beyond its borders the picture goes on as its
   * last pixels are. `smooth` mixes neighbours. */
  PictureShader(Surface picture, const Matrix& toPicture, bool smooth);
  void row(int x, int y, int count, uint8_t* colors, uint8_t* alpha) override;

 private:
  void nearest(Point from, int count, uint8_t* colors, uint8_t* alpha) const;
  void mixed(Point from, int count, uint8_t* colors, uint8_t* alpha) const;

  const Surface picture_;
  const Matrix toPicture_;
  const bool smooth_;
};

}  // namespace tovk::graphics
