/* A port that records calls, to replay them on other ports: for pattern cells, soft masks and pages that are
 * drawn more than once. Objects are kept by reference, not copied. */
#pragma once

#include <functional>

#include "platform/graphics/ports/state_port.h"

namespace tovk::graphics {

/* Appends the path to the port's current path. */
void drawPath(const Path& path, Port& port);

class DisplayListPort : public Port {
 public:
  /* Replays all calls under the target's current matrix and clip. Afterwards, closes any GSave or
   * transparency group that the list left open. Those that the target had open before stay open. */
  void PlayDisplayList(Port& target) const;
  size_t size() const { return calls_.size(); }

  Type GetPortType() const override { return recording; }

  const DrawingState* drawingState() const override { return state_.drawingState(); }
  void SetMatrix(const Matrix& matrix) override;

  void GSave() override;
  void GRestore() override;
  void StartTransparencyGroup(const Rect& bounds, ColorSpaceRef space, bool isolated, bool knockout) override;
  void EndTransparencyGroup() override;

  /* Path segments are collected, and recorded together at the next call of another kind. */
  void MoveTo(Point p) override { state_.MoveTo(p); }
  void RMoveTo(Point p) override { state_.RMoveTo(p); }
  void LineTo(Point p) override { state_.LineTo(p); }
  void CurveTo(Point p, Point q, Point r) override { state_.CurveTo(p, q, r); }
  void CurveToV(Point q, Point r) override { state_.CurveToV(q, r); }
  void ClosePath() override { state_.ClosePath(); }
  void Rectangle(double x0, double y0, double x1, double y1) override { state_.Rectangle(x0, y0, x1, y1); }

  uint32_t PortOptions(OptionsChange change, uint32_t bits) override;
  void Concat(const Matrix& m) override { call(&Port::Concat, m); }
  void NewPath() override { call(&Port::NewPath); }
  void Fill() override { call(&Port::Fill); }
  void EOFill() override { call(&Port::EOFill); }
  void Stroke() override { call(&Port::Stroke); }
  void Clip() override { call(&Port::Clip); }
  void EOClip() override { call(&Port::EOClip); }
  void SetLineWidth(double v) override { call(&Port::SetLineWidth, v); }
  void SetLineCap(LineCap v) override { call(&Port::SetLineCap, v); }
  void SetLineJoin(LineJoin v) override { call(&Port::SetLineJoin, v); }
  void SetMiterLimit(double v) override { call(&Port::SetMiterLimit, v); }
  void SetLineDash(double phase, std::vector<double> v) override { call(&Port::SetLineDash, phase, v); }
  void SetFlat(double v) override { call(&Port::SetFlat, v); }
  void SetSmoothness(double v) override { call(&Port::SetSmoothness, v); }
  void SetStrokeAdjust(bool v) override { call(&Port::SetStrokeAdjust, v); }
  void SetHalftone(HalftoneRef v) override { call(&Port::SetHalftone, v); }
  void SetTransfer(FunctionList v) override { call(&Port::SetTransfer, v); }
  void SetColorServer(PaintRef p, const Matrix& m, bool s) override { call(&Port::SetColorServer, p, m, s); }
  void SetAlphaServer(PaintRef p, const Matrix& m, bool s) override { call(&Port::SetAlphaServer, p, m, s); }
  void SetAlpha(double v, bool s) override { call(&Port::SetAlpha, v, s); }
  void SetBlendingMode(BlendMode v) override { call(&Port::SetBlendingMode, v); }
  void SetOverPrint(bool v) override { call(&Port::SetOverPrint, v); }
  void SetOverPrintMode(int v) override { call(&Port::SetOverPrintMode, v); }
  void SetRenderIntent(color::Intent v) override { call(&Port::SetRenderIntent, v); }
  void SetUnderColorRemoval(FunctionRef v) override { call(&Port::SetUnderColorRemoval, v); }
  void SetBlackGeneration(FunctionRef v) override { call(&Port::SetBlackGeneration, v); }
  void SetColorConvertOptions(DictionaryRef v) override { call(&Port::SetColorConvertOptions, v); }
  DictionaryRef GetColorConvertOptions() override { return state_.GetColorConvertOptions(); }
  void SetLinearizationFunction(FunctionRef v) override { call(&Port::SetLinearizationFunction, v); }
  void DrawImage(ImageRef i, const Matrix& m, uint32_t flags) override {
    call(&Port::DrawImage, i, m, flags);
  }
  void ShadingFill(PaintRef v) override { call(&Port::ShadingFill, v); }
  void Show(const TextList& t, ShowMode mode, const Matrix& m) override { call(&Port::Show, t, mode, m); }
  void TextClip(const TextList& t) override { call(&Port::TextClip, t); }
  void BeginGroup(const CTAVStringAtom& key, CTAVContainer v) override { call(&Port::BeginGroup, key, v); }
  void EndGroup(const CTAVStringAtom& key) override { call(&Port::EndGroup, key); }

 private:
  struct Replay {
    Port& port;
    Matrix start; /* the target's matrix when the replay began */
  };

  /* Records the call, and applies it to this port's own graphics state. */
  template <class... Parameters, class... Arguments>
  void call(void (Port::*method)(Parameters...), const Arguments&... arguments) {
    keepError([&] {
      recordPath();
      calls_.emplace_back([=](const Replay& replay) { (replay.port.*method)(arguments...); });
      (static_cast<Port&>(state_).*method)(arguments...);
      pathRecorded();
    });
  }
  void recordPath();
  void pathRecorded();

  std::vector<std::function<void(const Replay&)>> calls_;
  StatePort state_;
  size_t steps_ = 0, points_ = 0; /* how much of the current path has been recorded */
  enum class Open : uint8_t { state, group };
  std::vector<Open> open_;
};

}  // namespace tovk::graphics
