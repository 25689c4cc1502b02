/* Paints: the sources of color and of masks, such as constant colors, images, shadings and patterns.
 *
 * A paint keeps the parameters that it was made from. For drawing, the paint makes a Shader for one
 * surface (pixel buffer). The shader computes rows of pixels in that surface's inks (color channels). A
 * mask is a paint too: its gray value is the opacity. */
#pragma once

#include <memory>

#include "platform/graphics/convert.h"
#include "platform/graphics/image.h"

namespace tovk::graphics {

class Shader {
 public:
  virtual ~Shader() = default;
  /* Computes `count` pixels of the surface, from (x, y) rightward. `colors` receives one byte per ink for
   * each pixel, and `alpha` one opacity for each pixel. */
  virtual void row(int x, int y, int count, uint8_t* colors, uint8_t* alpha) = 0;
  /* Whether what is transparent in `row` is not covered at all, as beside a shading. Only knockout groups
   * tell that from a mark of no opacity. */
  virtual bool alphaIsShape() const { return true; }
  /* If it is not: returns the shape values (coverage) of the pixels that `row` has just computed, the first
   * of which is at the given x and y. Null means full coverage. */
  virtual const uint8_t* shape(int, int) const { return nullptr; }
};

/* What patterns, soft masks and meshes may cost on one port, with the ports that draw their cells. */
struct PaintBudget {
  int64_t replays;  /* how many more display list calls may be replayed */
  int64_t meshWork; /* how many more steps meshes may take, beside what their triangles allow */
  /* The first error, or 0. A shader that cannot paint everything paints what it can, and sets this. */
  BXErrorCode error = 0;
};

struct ShaderTarget {
  Inks inks;
  Matrix matrix; /* from the paint's space to the surface */
  IntRect area;  /* the pixels that will be asked for */
  ColorOptions options;
  bool smoothImages = true;
  bool smoothEdges = true; /* anti-alias the edges of shadings */
  bool background = true;  /* whether a shading's Background is painted; not for the sh operator */
  bool wantsShape = false; /* the surface is that of a knockout group, or in one */
  std::shared_ptr<PaintBudget> budget; /* may be null; then nothing is replayed */
  int depth = 0;                       /* nesting depth of replayed pattern cells and mask groups */

  void reportError(BXErrorCode error) const {
    if (budget && !budget->error) budget->error = error;
  }
};

class Paint : public TAVObject {
 public:
  /* The values are part of the interface. */
  enum Type {
    constant = 0,
    image = 1,
    pattern = 3,
    functionShading = 4,
    axialShading = 5,
    radialShading = 6,
    meshShading = 7,
    latticeShading = 8,
    softMask = 9,
    composite = 10
  };
  const Type type;
  const ColorSpaceRef space; /* may be null for a pattern */

  /* Returns null when nothing would be painted. */
  virtual std::unique_ptr<Shader> shader(const ShaderTarget& target) const = 0;
  /* One bit for each ink of the surface that this paint sets. Overprinting preserves the others. */
  virtual uint64_t namedInks(const ShaderTarget& target) const;

 protected:
  Paint(Type type, ColorSpaceRef space) : type(type), space(std::move(space)) {}
};

using PaintRef = TAVRef<Paint>;

class ConstantPaint : public Paint {
 public:
  /* `values` has one number for each component, followed by the opacity if the space has one. */
  static TAVRef<ConstantPaint> make(ColorSpaceRef space, std::vector<float> values);
  const std::vector<float> values;

  float alpha() const { return space->HasAlpha() ? values.back() : 1; }
  std::unique_ptr<Shader> shader(const ShaderTarget& target) const override;

  ConstantPaint(ColorSpaceRef space, std::vector<float> values)
      : Paint(constant, std::move(space)), values(std::move(values)) {}
};

class ImagePaint : public Paint {
 public:
  enum Flags { interpolate = 4, alphaIsShape = 8 };
  static TAVRef<ImagePaint> make(ImageRef image, const Matrix& matrix, uint32_t flags);
  const ImageRef picture;
  const Matrix matrix; /* maps image samples to the paint's space */
  const uint32_t flags;

  std::unique_ptr<Shader> shader(const ShaderTarget& target) const override;

  ImagePaint(ImageRef picture, const Matrix& matrix, uint32_t flags)
      : Paint(image, picture->parts.space), picture(picture), matrix(matrix), flags(flags) {}
};

/* A color-separated rendering, as RasterPort::makeComposite draws it: an image of process colors, then one
 * for each spot ink. An ink whose decode range is empty is not shown. */
class CompositePaint : public Paint {
 public:
  static TAVRef<CompositePaint> make(ImageList images);
  const ImageList images;

  std::unique_ptr<Shader> shader(const ShaderTarget& target) const override;
  /* Returns image `index` as a separate paint; null past the last. The caller paints them in order. */
  PaintRef GetPaintServerFromComposite(size_t index) const {
    return index < images.size() ? ImagePaint::make(images[index], {}, 0) : TAVRef<ImagePaint>{};
  }
  /* One image of the process colors, with the spot inks mixed in. */
  ImageRef ConvertCompositeToProcess() const;

  explicit CompositePaint(ImageList images)
      : Paint(composite, images[0]->parts.space), images(std::move(images)) {}
};

}  // namespace tovk::graphics
