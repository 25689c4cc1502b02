/* A port that tracks the graphics state and draws nothing. Ports that draw or record derive from it. */
#pragma once

#include "platform/graphics/ports/port.h"
#include "platform/graphics/raster/shape.h"

namespace tovk::graphics {

/* The clip region in pixels: a box, plus a shape when the clip is not rectangular. */
struct ClipArea {
  IntRect box;
  std::shared_ptr<const Shape> shape;
  size_t savedBytes = 0; /* memory of the enclosing clip shapes that saved states still hold */
};

struct DrawingState {
  Matrix matrix; /* user space to device */
  Path path;     /* in user space */
  ClipArea clip; /* used by ports that have pixels */

  LineStyle line;
  double flatness = 0;
  bool strokeAdjust = false;

  PaintRef color;
  Matrix colorMatrix; /* the paint's space to the device */
  PaintRef mask;
  Matrix maskMatrix;
  bool maskIsShape = false;
  double alpha = 1;
  bool alphaIsShape = false;
  BlendMode blend = BlendMode::normal;

  bool overprint = false;
  std::optional<int> overprintMode;
  std::optional<color::Intent> intent;
  std::optional<FunctionRef> undercolorRemoval, blackGeneration;
  DictionaryRef colorOptions;
  FunctionList transfer;

  uint64_t colorSerial = 0; /* states with equal serials paint equal colors, soft mask aside */
};

/* Overrides the options by the color conversion settings of the state. */
void takeColorOptions(const DrawingState& state, ColorOptions& options);

class StatePort : public Port {
 public:
  StatePort() { states_.emplace_back(); }

  const DrawingState& state() const { return states_.back(); }
  const DrawingState* drawingState() const override { return &state(); }
  /* Replaces the matrix; the current path keeps its position on the device. */
  void SetMatrix(const Matrix& matrix) override;

  uint32_t PortOptions(OptionsChange change, uint32_t bits) override;
  void GSave() override;
  void GRestore() override;
  void Concat(const Matrix& matrix) override { SetMatrix(matrix * state().matrix); }

  void NewPath() override { path().clear(); }
  void MoveTo(Point p) override {
    keepError([&] { path().moveTo(p); });
  }
  void RMoveTo(Point p) override {
    keepError([&] { path().moveTo(path().current() + p); });
  }
  void LineTo(Point p) override {
    keepError([&] { path().lineTo(p); });
  }
  void CurveTo(Point p, Point q, Point r) override {
    keepError([&] { path().curveTo(p, q, r); });
  }
  void CurveToV(Point q, Point r) override {
    keepError([&] { path().curveTo(path().current(), q, r); });
  }
  void ClosePath() override {
    keepError([&] { path().closePath(); });
  }
  void Rectangle(double x0, double y0, double x1, double y1) override {
    keepError([&] { path().rect(x0, y0, x1, y1); });
  }
  void Fill() override { NewPath(); }
  void EOFill() override { NewPath(); }
  void Stroke() override { NewPath(); }

  void SetLineWidth(double width) override { changed().line.width = width; }
  void SetLineCap(LineCap cap) override { changed().line.cap = cap; }
  void SetLineJoin(LineJoin join) override { changed().line.join = join; }
  void SetMiterLimit(double limit) override { changed().line.miterLimit = limit; }
  void SetLineDash(double phase, std::vector<double> dashes) override;
  void SetFlat(double flatness) override { changed().flatness = flatness; }
  void SetStrokeAdjust(bool on) override { changed().strokeAdjust = on; }
  void SetTransfer(FunctionList functions) override;

  void SetColorServer(PaintRef paint, const Matrix& matrix, bool alphaIsShape) override;
  void SetAlphaServer(PaintRef paint, const Matrix& matrix, bool alphaIsShape) override;
  void SetAlpha(double alpha, bool isShape) override;
  void SetBlendingMode(BlendMode mode) override { recolored().blend = mode; }
  void StartTransparencyGroup(const Rect& bounds, ColorSpaceRef space, bool isolated, bool knockout) override;
  void EndTransparencyGroup() override;

  void SetOverPrint(bool on) override { recolored().overprint = on; }
  void SetOverPrintMode(int mode) override { recolored().overprintMode = mode; }
  void SetRenderIntent(color::Intent intent) override { recolored().intent = intent; }
  void SetUnderColorRemoval(FunctionRef function) override {
    recolored().undercolorRemoval = std::move(function);
  }
  void SetBlackGeneration(FunctionRef function) override {
    recolored().blackGeneration = std::move(function);
  }
  void SetColorConvertOptions(DictionaryRef options) override;
  DictionaryRef GetColorConvertOptions() override { return state().colorOptions; }

 protected:
  DrawingState& changed() { return states_.back(); }
  /* Returns the state for a change that affects color, with a new colorSerial, so that ports notice that
   * their cached colors are stale. */
  DrawingState& recolored() {
    changed().colorSerial = ++colorSerials_;
    return changed();
  }
  /* Whether one of the most recently saved states has this colorSerial. */
  bool colorIsSaved(uint64_t serial) const;
  Path& path() { return states_.back().path; }
  uint32_t options() const { return options_; }

 private:
  std::vector<DrawingState> states_; /* a stack; the current state is last */
  /* For each open transparency group, the size of `states_` at its start. */
  std::vector<size_t> groups_;
  uint64_t colorSerials_ = 0;
  uint32_t options_ = smoothText | smoothLines | smoothImages;
};

}  // namespace tovk::graphics
