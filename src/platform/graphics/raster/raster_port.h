/* A port that paints pixels.
 *
 * Every mark (a fill, stroke, glyph or image) becomes a Shape of coverage values. The shape is clipped,
 * multiplied by the soft mask and the opacity, colored by a paint, and composited onto the surface row by
 * row. A transparency group has its own surface, which is composited onto the one below when the group
 * ends. */
#pragma once

#include "platform/graphics/ports/state_port.h"
#include "platform/graphics/raster/composite.h"
#include "platform/graphics/raster/rasterizer.h"

namespace tovk::graphics {

class GlyphStrike;
struct PlacedGlyph;

class RasterPort : public StatePort {
 public:
  /* Returns null when the image cannot be painted on. The image is not erased. */
  static TAVRef<RasterPort> make(ImageRef image);
  /* Makes a port that paints on all images at once. The first image receives the process colors, and each
   * further image one spot ink. `mask` receives the opacity, and may be null. Alternatively, all images
   * are plates of single inks; `mask` must then be null. Returns null for unsuitable images. */
  static TAVRef<RasterPort> makeComposite(ImageList images, ImageRef mask);
  /* The surface's memory must outlive the port. `depth` is the number of enclosing pattern and mask
   * replays; `budget` is what they share, and null starts a new one. */
  explicit RasterPort(Surface surface, int depth = 0, std::shared_ptr<PaintBudget> budget = nullptr);
  ~RasterPort() override;

  Type GetPortType() const override { return raster; }
  ImageRef GetImage(size_t index); /* null when `index` is past the last image */
  /* Clears to white, or to transparent where the surface has opacity. */
  void Erase();
  /* Sets the profile of the image's device colors. Returns whether it was accepted. */
  bool SetDstProfile(ProfileRef profile);
  /* Like Fill, but colors of the surface's family are not converted. */
  void SourceCopy();
  /* Updates the images that are not painted in place: 1-bit images, and the plates of a port that has only
   * plates. */
  void Flush();

  void Fill() override { fillPath(false); }
  void EOFill() override { fillPath(true); }
  void Stroke() override;
  void Clip() override { clipPath(false); }
  void EOClip() override { clipPath(true); }
  void StartTransparencyGroup(const Rect& bounds, ColorSpaceRef space, bool isolated, bool knockout) override;
  void EndTransparencyGroup() override;
  void DrawImage(ImageRef image, const Matrix& matrix, uint32_t flags) override;
  void ShadingFill(PaintRef shading) override;
  void Show(const TextList& texts, ShowMode mode, const Matrix& matrix) override;
  /* Like Show with showFill, for a caller that has no Text object. */
  void FillGlyphs(const GlyphRun& run);
  void TextClip(const TextList& texts) override;
  bool IsSpotColorCs(const ColorSpace& space) override;

  /* Whether painting the current path would touch a pixel of `box`, which is in device space. Nothing is
   * painted, and the path is not cleared. For clients of the layer; nothing in the library calls these. */
  bool InFill(const IntRect& box) { return touches(box, false, false); }
  bool InEOFill(const IntRect& box) { return touches(box, true, false); }
  bool InStroke(const IntRect& box) { return touches(box, false, true); }

  /* Moves the surface out of the port, for shaders that draw a pattern cell or soft mask on a port of
   * their own. */
  Surface takeSurface() { return std::move(base_); }
  void setColorOptions(const ColorOptions& options) { givenOptions_ = options; }
  /* How many times larger the port draws than its picture is shown. Thin lines stay as visible. Lines of zero
   * width are shown `hairline` pixels wide. */
  void setFineness(double fineness, double hairline) {
    fineness_ = fineness;
    hairline_ = hairline;
  }
  /* Paints all marks with this paint and ignores later color changes, for uncolored patterns. */
  void lockColor(PaintRef paint, const Matrix& matrix);
  void SetColorServer(PaintRef paint, const Matrix& matrix, bool alphaIsShape) override;

 private:
  struct Group;
  struct Brush;
  struct Mask;
  struct ColorCache;
  struct Offset {
    int dx, dy;
  };
  enum class Masking { applied, ignored };

  /* Returns the innermost group's surface, or else the port's own. */
  Surface& target();
  ColorOptions colorOptions() const;
  ShaderTarget shaderTarget(const Inks& inks, const Matrix& matrix, const IntRect& area) const;

  void pathShape(bool evenOdd, const IntRect& area);
  /* `adjusts` allows lines to be moved to whole pixels, which would set some letters apart from others. */
  void strokeShape(const Path& path, const IntRect& area, bool adjusts);
  /* Makes each pixel of `shape` fully covered or empty, unless the anti-aliasing option `smoothing` is on. If
   * no pixel is half covered, every touched pixel is kept, so that thin shapes do not vanish. `isThick` says
   * that the shape has such a pixel, perhaps where the clip hides it. */
  void harden(Shape& shape, uint32_t smoothing = smoothLines, bool isThick = false) const;
  /* The clip's box. Without smoothing it has a margin, so that `harden` comes to the same result in tiles. */
  IntRect areaToShape() const;
  void fillPath(bool evenOdd);
  void clipPath(bool evenOdd);
  void clipTo(Shape shape);
  bool touches(const IntRect& box, bool evenOdd, bool stroked);

  void fillGlyphs(const GlyphRun& text, const Matrix& toDevice);
  bool showsTextAsOneShape() const;
  void paintGlyph(GlyphStrike& strike, const PlacedGlyph& placed, Masking masking);
  void outlineShape(const Path& outlines, const Matrix& toDevice);
  void textShape(const TextList& texts, const Matrix& matrix);
  bool hasThickGlyph(const TextList& texts, const Matrix& matrix) const;
  /* Paints the current mask through the glyph cache, if the mask is a small stencil that exactly covers
   * `filled` (in device space). Returns whether it was painted. */
  bool fillSmallStencil(const Rect& filled);

  /* Paints a shape with the current color. */
  void paint(const Shape& shape) { paint(shape, shape.bounds(), {0, 0}, Masking::applied); }
  /* Paints a shape moved by `offset` pixels; `bounds` are its bounds after the move. */
  void paint(const Shape& shape, const IntRect& bounds, Offset offset, Masking masking);
  void paintPixels(int x, int y, int count, Shader* mask);
  void prepareBrush(const IntRect& mark, const IntRect& sight);
  void makeConstantBrush(const ConstantPaint& paint);
  /* Discards the cached brushes. Call this when the target surface changes, or anything else that
   * DrawingState::colorSerial does not reflect. */
  void dropBrushes();
  Shader* maskShader(const IntRect& mark, const IntRect& sight);

  void openGroup(const Rect& bounds, ColorSpaceRef space, bool isolated, bool knockout);
  void takeShaderError();

  static TAVRef<RasterPort> makePlates(ImageList images);

  Surface base_;
  ImageList images_;
  std::vector<std::pair<int, int>> plates_; /* where each image's ink is: the surface's plane and component */
  const int depth_;
  double fineness_ = 1, hairline_ = 1;
  const std::shared_ptr<PaintBudget> budget_;
  std::vector<std::unique_ptr<Group>> groups_;
  int64_t groupBytes_ = 0;
  /* How many groups are open, from the first one that could not be given a surface. Nothing is painted in
   * them. */
  int lostGroups_ = 0;
  ProfileRef destination_;
  ColorOptions givenOptions_; /* defaults for what the state does not set */
  bool colorLocked_ = false, copiesColors_ = false, withoutBackground_ = false;

  Rasterizer rasterizer_;
  Polygons polygons_;
  Shape shape_;
  std::unique_ptr<Brush> brush_;      /* the current paint, prepared for the target surface */
  std::unique_ptr<Brush> savedBrush_; /* cached brush of a saved state */
  std::unique_ptr<ColorCache> colorCache_;
  std::unique_ptr<Mask> mask_;                                 /* the current soft mask */
  std::vector<uint8_t> coverage_, opacity_, colors_, maskRow_; /* buffers for the row being painted */
};

/* All pixels of a box. */
Shape boxShape(const IntRect& box);

}  // namespace tovk::graphics
