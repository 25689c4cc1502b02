/* A port is a drawing target: a bitmap, a display list, a printer, or nothing. The same page code drives
 * every kind.
 *
 * The methods are the operators of the PDF imaging model. None raises: the port stores the error, and
 * callers check it after each image, run of text and page. This base class ignores every call, so it
 * serves as the null port for callers that only traverse a page. */
#pragma once

#include "platform/graphics/halftone.h"
#include "platform/graphics/paints/paint.h"
#include "platform/graphics/raster/composite.h"
#include "platform/graphics/raster/stroke.h"
#include "platform/graphics/text.h"
#include "support/errors.h"

namespace tovk::graphics {

/* A dictionary of color conversion settings: names with objects or flags. */
class Dictionary : public TAVObject {
 public:
  struct Entry {
    CTAVContainer object;
    int64_t number = 0;
  };
  void Set(const CTAVStringAtom& key, Entry entry);
  const Entry* Get(const CTAVStringAtom& key) const;
  void CopyEntries(const Dictionary& other);

 private:
  std::vector<std::pair<CTAVStringAtom, Entry>> entries_;
};
using DictionaryRef = TAVRef<Dictionary>;

struct DrawingState;

/* The empty default methods keep their parameter names as documentation. */
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

class Port : public Dictionary {
 public:
  /* Callers adapt to the type. They skip painting calls for a null port. They give a recording port
   * everything that any other port may need, such as the characters of a text. */
  enum Type { raster = 0, postScript = 1, recording = 3, null = 4, plainPrinter = 5 };

  virtual Type GetPortType() const { return null; }
  /* The first error since the last takeError(); empty when there was none. */
  const CTAVError& GetTAVError() const { return error_; }
  bool HasError() const { return static_cast<bool>(error_); }
  CTAVError takeError() { return std::exchange(error_, {}); }

  /* Flags for anti-aliasing and pixel rules. */
  enum Options { smoothText = 0x1, smoothLines = 0x2, smoothImages = 0x10, wholePixels = 0x400000 };
  enum class OptionsChange { read, replace, turnOn, turnOff };
  virtual uint32_t PortOptions(OptionsChange change, uint32_t options) { return 0; }

  /* Ports that keep a graphics state return it, and allow the current matrix to be replaced. */
  virtual const DrawingState* drawingState() const { return nullptr; }
  virtual void SetMatrix(const Matrix& matrix) {}

  virtual void GSave() {}
  virtual void GRestore() {}
  /* Multiplies as the cm operator does: `matrix` applies before the current matrix. */
  virtual void Concat(const Matrix& matrix) {}
  void Translate(double x, double y) { Concat({1, 0, 0, 1, x, y}); }
  void Scale(double x, double y) { Concat({x, 0, 0, y, 0, 0}); }
  void Rotate(double degrees);

  virtual void NewPath() {}
  virtual void MoveTo(Point to) {}
  virtual void RMoveTo(Point offset) {}
  virtual void LineTo(Point to) {}
  virtual void CurveTo(Point control1, Point control2, Point to) {}
  /* The current point is the first control point. */
  virtual void CurveToV(Point control2, Point to) {}
  virtual void ClosePath() {}
  /* Adds a rectangle, given by two opposite corners, to the path. */
  virtual void Rectangle(double x0, double y0, double x1, double y1) {}
  virtual void Fill() {} /* Fill, EOFill and Stroke paint the path and clear it */
  virtual void EOFill() {}
  virtual void Stroke() {}
  virtual void Clip() {} /* does not clear the path */
  virtual void EOClip() {}

  virtual void SetLineWidth(double width) {}
  virtual void SetLineCap(LineCap cap) {}
  virtual void SetLineJoin(LineJoin join) {}
  virtual void SetMiterLimit(double limit) {}
  virtual void SetLineDash(double phase, std::vector<double> dashes) {}
  virtual void SetFlat(double flatness) {}
  virtual void SetSmoothness(double smoothness) {}
  virtual void SetStrokeAdjust(bool on) {}
  virtual void SetHalftone(HalftoneRef halftone) {}
  /* Takes four transfer functions: for red, green and blue (or cyan, magenta and yellow), then for gray
   * (or black). Null is the identity. */
  virtual void SetTransfer(FunctionList functions) {}

  /* `toUser` maps the paint's space to user space. */
  virtual void SetColorServer(PaintRef paint, const Matrix& toUser, bool alphaIsShape) {}
  /* Sets the soft mask; null removes it. */
  virtual void SetAlphaServer(PaintRef mask, const Matrix& toUser, bool alphaIsShape) {}
  virtual void SetAlpha(double alpha, bool alphaIsShape) {}
  virtual void SetBlendingMode(BlendMode mode) {}
  virtual void StartTransparencyGroup(const Rect& bounds, ColorSpaceRef space, bool isolated, bool knockout) {
  }
  virtual void EndTransparencyGroup() {}

  virtual void SetOverPrint(bool on) {}
  virtual void SetOverPrintMode(int mode) {}
  virtual void SetRenderIntent(color::Intent intent) {}
  virtual void SetUnderColorRemoval(FunctionRef function) {}
  virtual void SetBlackGeneration(FunctionRef function) {}
  virtual void SetColorConvertOptions(DictionaryRef options) {}
  virtual DictionaryRef GetColorConvertOptions() { return {}; }
  virtual void SetLinearizationFunction(FunctionRef function) {}

  enum ImageFlags : uint32_t { imageIsStencil = 0x1, imageInterpolated = 0x4 };
  virtual void DrawImage(ImageRef image, const Matrix& toUser, uint32_t imageFlags) {}
  virtual void ShadingFill(PaintRef shading) {}
  /* showDeviceDependent may be added to showFill. It allows a port to fit the glyphs to its pixels. */
  enum ShowMode {
    showNothing = 0,
    showFill = 1,
    showStroke = 2,
    showFillAndStroke = 3,
    showDeviceDependent = 0x40
  };
  virtual void Show(const TextList& texts, ShowMode mode, const Matrix& toUser) {}
  virtual void TextClip(const TextList& texts) {}

  /* Begin and end a marked-content sequence. */
  virtual void BeginGroup(const CTAVStringAtom& tag, CTAVContainer properties) {}
  virtual void EndGroup(const CTAVStringAtom& tag) {}

  /* Whether this port has a separate plane for the spot color. */
  virtual bool IsSpotColorCs(const ColorSpace& space) { return false; }

 protected:
  /* Runs `work`, and stores what it raises as the port's error. */
  template <class F>
  void keepError(F&& work) {
    if (const BXErrorCode code = attempt(work); code && !error_) error_ = errorOf(code);
  }

 private:
  static CTAVError errorOf(BXErrorCode code);
  CTAVError error_;
};

#pragma GCC diagnostic pop

using PortRef = TAVRef<Port>;

/* Calls the port's GSave, and GRestore on destruction. */
class SavedPortState : NotCopied {
 public:
  explicit SavedPortState(Port& port) : port_(port) { port.GSave(); }
  ~SavedPortState() { port_.GRestore(); }

 private:
  Port& port_;
};

}  // namespace tovk::graphics
