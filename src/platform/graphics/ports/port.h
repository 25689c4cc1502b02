/* A port is where drawing goes. The same page code drives every kind: pixels, a list for replay, a printer,
 * or nothing at all.
 *
 * The methods are the operators of the PDF imaging model. None raises: a failure stays in the port, and
 * callers ask for it after each picture, run of text and page. This class itself takes every call and does
 * nothing, which makes it the port of those who only want to walk through a page. */
#pragma once

#include "platform/graphics/raster/composite.h"
#include "platform/graphics/halftone.h"
#include "platform/graphics/paints/paint.h"
#include "platform/graphics/raster/stroke.h"
#include "platform/graphics/text.h"
#include "support/errors.h"

namespace tovk::graphics {

/* What says how colors convert, as callers hand it around: names with objects or flags. */
class Dictionary : public TAVObject {
 public:
  struct Entry {
    CTAVContainer object;
    int64_t number = 0;
  };
  void set(const CTAVStringAtom& key, Entry entry);
  const Entry* get(const CTAVStringAtom& key) const;
  void copyFrom(const Dictionary& other);

 private:
  std::vector<std::pair<CTAVStringAtom, Entry>> entries_;
};
using DictionaryRef = TAVRef<Dictionary>;

struct DrawingState;

class Port : public Dictionary {
 public:
  /* Who draws looks at these. A null port gets no marks, and one for recording gets all that some other port
   * may want to know, such as the characters of a text. */
  enum Type { raster = 0, postScript = 1, recording = 3, null = 4, plainPrinter = 5 };

  virtual Type GetPortType() const { return null; }
  const CTAVError& GetTAVError() const { return error_; }

  /* Smoothing and pixel rules, a word of bits. */
  enum Options { smoothText = 0x1, smoothLines = 0x2, smoothImages = 0x10, wholePixels = 0x400000 };
  enum class OptionsChange { read, replace, turnOn, turnOff };
  virtual uint32_t PortOptions(OptionsChange, uint32_t) { return 0; }

  /* Ports that keep a graphics state answer it, and take any matrix in place of the current one. */
  virtual const DrawingState* drawingState() const { return nullptr; }
  virtual void SetMatrix(const Matrix&) {}

  virtual void GSave() {}
  virtual void GRestore() {}
  /* First the argument, then the matrix as it was. */
  virtual void Concat(const Matrix&) {}
  void Translate(double x, double y) { Concat({1, 0, 0, 1, x, y}); }
  void Scale(double x, double y) { Concat({x, 0, 0, y, 0, 0}); }
  void Rotate(double degrees);

  virtual void NewPath() {}
  virtual void MoveTo(Point) {}
  virtual void RMoveTo(Point) {}
  virtual void LineTo(Point) {}
  virtual void CurveTo(Point, Point, Point) {}
  virtual void CurveToV(Point, Point) {} /* from the current point as its first control point */
  virtual void ClosePath() {}
  virtual void Rectangle(double, double, double, double) {}
  virtual void Fill() {} /* paint the path and clear it, as do the next two */
  virtual void EOFill() {}
  virtual void Stroke() {}
  virtual void Clip() {} /* the path stays */
  virtual void EOClip() {}

  virtual void SetLineWidth(double) {}
  virtual void SetLineCap(LineCap) {}
  virtual void SetLineJoin(LineJoin) {}
  virtual void SetMiterLimit(double) {}
  virtual void SetLineDash(double, std::vector<double>) {}
  virtual void SetFlat(double) {}
  virtual void SetSmoothness(double) {}
  virtual void SetStrokeAdjust(bool) {}
  virtual void SetHalftone(HalftoneRef) {}
  virtual void SetTransfer(FunctionList) {} /* four, empty for none: three colors, then gray */

  /* The matrix maps the paint's space to user space. */
  virtual void SetColorServer(PaintRef, const Matrix&, bool) {}
  virtual void SetAlphaServer(PaintRef, const Matrix&, bool) {} /* an empty paint removes it */
  virtual void SetAlpha(double, bool) {}
  virtual void SetBlendingMode(BlendMode) {}
  virtual void StartTransparencyGroup(const Rect&, ColorSpaceRef, bool, bool) {} /* isolated, knockout */
  virtual void EndTransparencyGroup() {}

  virtual void SetOverPrint(bool) {}
  virtual void SetOverPrintMode(int) {}
  virtual void SetRenderIntent(color::Intent) {}
  virtual void SetUnderColorRemoval(FunctionRef) {}
  virtual void SetBlackGeneration(FunctionRef) {}
  virtual void SetColorConvertOptions(DictionaryRef) {}
  virtual DictionaryRef GetColorConvertOptions() { return {}; }
  virtual void SetLinearizationFunction(FunctionRef) {}

  virtual void DrawImage(ImageRef, const Matrix&, uint32_t) {} /* flags: 1 stencil, 4 interpolate */
  virtual void ShadingFill(PaintRef) {}
  enum ShowMode { showFill = 1, showStroke = 2 };
  virtual void Show(const TextList&, uint32_t, const Matrix&) {}
  virtual void TextClip(const TextList&) {}

  virtual void BeginGroup(const CTAVStringAtom&, CTAVContainer) {} /* marked content */
  virtual void EndGroup(const CTAVStringAtom&) {}

  /* Whether the ink is a plane of this port. */
  virtual bool IsSpotColorCs(const ColorSpace&) { return false; }

 protected:
  /* Runs `work` and keeps its failure. */
  template <class F>
  void keepError(F&& work) {
    if (const BXErrorCode code = attempt(work); code && !error_) error_ = errorOf(code);
  }
  void setError(CTAVError error) {
    if (!error_) error_ = std::move(error);
  }

 private:
  static CTAVError errorOf(BXErrorCode code);
  CTAVError error_;
};

using PortRef = TAVRef<Port>;

}  // namespace tovk::graphics
