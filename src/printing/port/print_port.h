/* The graphics port that writes PostScript; each job has one.
 *
 * Line styles and the matrix are written when they change. Paths and colors are written only when
 * something is painted, because a flattened page sets many that it never uses.
 *
 * The overrides of Port never raise: the first error is stored, later calls do nothing, and `writePage`
 * raises it at the end. The other methods are for the code in color/, text/, images/ and shadings/, and do
 * raise. */
#pragma once

#include <functional>

#include "graphics/interpreter/print_port.h"
#include "printing/job/print_job.h"
#include "printing/port/print_state.h"

namespace tovk {

struct PrinterGroup;

/* A path or a text that is about to be painted. */
class MarkingOp {
 public:
  /* Paints the path or text in the current color, which has been written already. */
  virtual void Mark() = 0;
  /* Intersects the clip with the shape of the path or text, and paints nothing. */
  virtual void Clip() = 0;
  /* Returns false if `Clip` may exclude something that `Mark` would paint. */
  virtual bool clipsExactly() const { return true; }

 protected:
  ~MarkingOp() = default;
};

struct PlacedImage {
  graphics::ImageRef image;
  graphics::Matrix toUser; /* maps image space to user space */
  uint32_t flags = 0;      /* Port::ImageFlags bits */
};

/* Options for writing a "body": a PostScript procedure that paints when it is run later, such as the
 * procedure of a form, pattern cell or Type 3 glyph. */
struct BodyOptions {
  bool isPatternCell = false;
  bool isGlyph = false;
  bool colorForbidden = false;
  /* An estimate of the matrix from the body's user space to device space, for choosing resolutions. Empty
   * means the port's current matrix. */
  std::optional<graphics::Matrix> toDevice;
  graphics::Rect bounds = unboundedRect; /* the area that can be visible, in the body's user space */
};

class PDPSPrintPortImpl final : public PrintPort {
 public:
  using Point = graphics::Point;
  using Matrix = graphics::Matrix;
  using Rect = graphics::Rect;

  explicit PDPSPrintPortImpl(PrintJob& job);

  PrintJob& job;
  PSOutput& out;
  bool flattening = false;                /* the page goes through the flattener */
  graphics::ColorSpaceRef flattenerSpace; /* the space of flattened images; written as a device space */
  /* Spot colors, and the spaces in which a flattened page sends them. */
  std::vector<std::pair<graphics::ColorSpaceRef, graphics::ColorSpaceRef>> mixedInks;
  double sampledSteps = 0; /* what the page has spent on sampling functions */
  /* True while writing trapping hints (trapping.h), in which images and shadings become placeholders. */
  bool trappingProxy = false;
  /* The `state` (0 or 1) that the flattener passed to NewTrappingDataPort for the hints being written.
   * Shadings become placeholders only for 0. */
  int trappingState = 0;
  /* Bounds of the image that the trapping hints describe, in user space. */
  Rect trappingBounds;

  /* ---- The port (state.cpp, paths.cpp, painting.cpp) ---- */

  Type GetPortType() const override { return postScript; }
  bool IsSpotColorCs(const graphics::ColorSpace& space) override;
  graphics::ColorSpaceRef conversionSpace() const override { return conversionSpace_; }

  void GSave() override;
  void GRestore() override;
  void StartTransparencyGroup(const Rect&, graphics::ColorSpaceRef, bool, bool) override { GSave(); }
  void EndTransparencyGroup() override { GRestore(); }
  void Concat(const Matrix& matrix) override;
  void SetMatrix(const Matrix& matrix) override;
  void SetLineWidth(double width) override;
  void SetLineCap(graphics::LineCap cap) override;
  void SetLineJoin(graphics::LineJoin join) override;
  void SetMiterLimit(double limit) override;
  void SetLineDash(double phase, std::vector<double> dashes) override;
  void SetFlat(double flatness) override;
  void SetSmoothness(double smoothness) override;
  void SetStrokeAdjust(bool on) override;
  void SetOverPrint(bool on) override;
  void SetAlphaServer(graphics::PaintRef mask, const Matrix& toUser, bool alphaIsShape) override;

  /* Appends `more`, mapped to user space by `toUser`, to the current path. */
  void appendPath(const graphics::Path& more, const Matrix& toUser) { path().append(more, toUser); }
  void NewPath() override;
  void Clip() override;
  void EOClip() override;
  void Fill() override;
  void EOFill() override;
  void Stroke() override;
  void RectFill(const Rect& rect) override;
  void DrawImage(graphics::ImageRef image, const Matrix& toUser, uint32_t imageFlags) override;

  /* ---- Overrides implemented in the folder or file named ---- */

  /* Defined in text/. */
  void Show(const graphics::TextList& texts, ShowMode mode, const Matrix& toUser) override;
  void TextClip(const graphics::TextList& texts) override;
  bool ShowType3(const IETextInstance& text, Type3Source& glyphs) override;
  void SetHalftone(graphics::HalftoneRef halftone) override; /* defined in color/ */
  void SetTransfer(graphics::FunctionList functions) override;
  void ShadingFill(graphics::PaintRef shading) override; /* defined in shadings/ */
  bool DoFormXObject(KelObj form) override;              /* defined in resources.cpp */
  void DoPSXObject(KelObj stream) override;
  bool StartOPI(KelObj opi) override; /* defined in opi/ */
  void EndOPI(KelObj opi) override;
  /* Defined in printer_groups.cpp. */
  void BeginGroup(const CTAVStringAtom& tag, CTAVContainer properties) override;
  void EndGroup(const CTAVStringAtom& tag) override;

  /* ---- For the code in color/, text/, images/ and shadings/ ---- */

  /* Runs `work`, the implementation of a Port override, unless an error is pending. An error that `work`
   * raises is stored, not propagated. */
  template <class F>
  void guarded(F&& work) {
    if (!PeekRealError()) storeRaised(raisedBy(work));
  }
  /* Stores `code` as the pending error, unless it is 0 or an error is pending already. */
  void SetRealError(BXErrorCode code);
  /* Returns the pending error, or 0, and clears it. */
  BXErrorCode GetRealError();
  BXErrorCode PeekRealError() const { return pendingError_; }
  void raisePendingError() const;
  /* Raises err::userCanceled if the client has cancelled the job. Call it during long operations. */
  void checkCancel();

  PrintGStateRec& written() { return records_.back(); }
  const PrintGStateRec& written() const { return records_.back(); }

  /* Whether painting is allowed. False while the matrix is singular (such a matrix is never written), and
   * inside a form that the client's OPI procedure has replaced. */
  bool canMark() const { return printerHasMatrix() && !written().isHidden; }
  /* Converts a matrix that maps to device space, such as a paint's, into one that maps to the current user
   * space. */
  Matrix toUser(const Matrix& toDevice) const;
  /* A bounding box of the clip, in user space; may be `unboundedRect`. */
  Rect clipBounds() const { return unmapBounds(written().clipBox, state().matrix); }
  graphics::ColorOptions colorOptions() const;
  void WriteRenderIntent(color::Intent intent);

  /* Paints `op` with the current color and mask, of any type, and clears the path. */
  void Paint(MarkingOp& op);
  /* Calls `mark` to write a painting operator: once, or in host-based separation once for each plate that
   * the current color paints or knocks out. The other plates get the PostScript text `untouched`, which
   * must have the operator's side effects, such as clearing the path. */
  void markPlates(const std::function<void()>& mark, std::string_view untouched = {});

  /* Writes a body: "{", the output of `write`, and "}". The body starts with an unknown graphics state and
   * its caller's color, has its own save level, and has any unmatched "q" closed. If `write` raises, the
   * body is not written. Raises err::tooComplex if bodies nest too deeply. */
  void writeBody(const BodyOptions& options, const std::function<void()>& write);
  /* Runs `write` to define a font, glyphs or a resource. The output is placed at page level, before all
   * bodies that are still being written. The definition lasts until the page's save level is restored. The
   * PostScript may read `currentfile`, and must not change the operand stack or the graphics state. */
  void writeAhead(const std::function<void()>& write);
  /* Like `writeBody`, but without braces and keeping the known graphics state; for code that the printer
   * may skip. `announce` receives the code's length in bytes and writes what precedes it. If `announce` is
   * null the code is discarded, and only definitions made with `writeAhead` remain. */
  void writeSkippable(const std::function<void()>& write, const std::function<void(size_t)>& announce);
  /* Writes the output of `write` and returns true. If `write` finds a damaged object, discards the output
   * and returns false. Like a body, the output is buffered and has its own save level; unlike a body, the
   * printer runs it at once. */
  bool writeUnlessDamaged(const std::function<void()>& write);

  /* Runs `write` for one page, starting from the state that `initgs` sets. Raises the pending error at the
   * end. */
  void writePage(const std::function<void()>& write);

 private:
  class GStackPusher;
  void storeRaised(std::optional<BXErrorCode> code);
  struct OpenOPI {
    bool isVersion2 = false;
    /* The state to restore at the end; empty if no OPI comments were written. */
    std::optional<PrintGStateRec> before;
  };

  bool printerHasMatrix() const { return written().matrix == state().matrix; }
  void pushState();
  void popState();
  void writeMatrix(const Matrix& change);
  template <class T>
  bool changes(std::optional<T> PrintGStateRec::* field, const T& value);

  class SimpleOp;
  void writePath();
  void clipWith(const char* op);
  void paintPath(const char* markOp, const char* clipOp, bool closesSubpaths);
  void confinePath(bool closesSubpaths);
  void paintImagePaint(MarkingOp& op);
  void paintThroughClip(MarkingOp& op);
  void paintComposite(MarkingOp& op);
  void paintParts(MarkingOp& op, const graphics::CompositePaint& composite, const Matrix& paintToUser);
  void paintStencil(const PlacedImage& stencil);
  void paintImage(const PlacedImage& image, const std::optional<PlacedImage>& mask);
  std::optional<PlacedImage> placedImage(const graphics::PaintRef& paint, const Matrix& toDevice) const;

  bool beginOPI(const PDOPIInfo& info);
  void endOPI();

  enum class GroupEnd { nothing, opi, hiddenMarks, trapNetwork };
  GroupEnd beginPrinterGroup(const PrinterGroup& group);

  graphics::ColorSpaceRef conversionSpace_;
  Vector<PrintGStateRec> records_;
  size_t floor_ = 1;       /* GRestore never pops `records_` below this size */
  uint32_t pageDepth_ = 0; /* the printer's save level outside the outermost open body */
  int bodies_ = 0;
  Vector<OpenOPI> openOPIs_;
  Vector<GroupEnd> openGroups_;
  BXErrorCode pendingError_ = 0;
};

TAVRef<PDPSPrintPortImpl> NewPDPSPrintPort(PrintJob& job);

using graphics::SavedPortState;

}  // namespace tovk
