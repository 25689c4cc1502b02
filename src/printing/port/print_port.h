/* The port that writes PostScript. There is one for each job.
 *
 * Line styles and the matrix are written when they are set, unless the printer has them already. Paths and
 * colors are written when a mark needs them: a flattened page sets many that it never uses.
 *
 * No method of a port raises. The first error stays, all later calls do nothing, and the page raises it at
 * its end. The methods that are no overrides are for the writers of the subjects (color/, text/, images/,
 * shadings/), and do raise. */
#pragma once

#include <functional>

#include "graphics/interpreter/print_port.h"
#include "printing/job/controller.h"
#include "printing/port/print_state.h"

namespace tovk {

struct PrinterGroup;

/* A path or a text that is about to be painted. */
class MarkingOp {
 public:
  /* Paints it in the current color, which has been written already. */
  virtual void Mark() = 0;
  /* Makes its shape the clip instead. */
  virtual void Clip() = 0;
  /* False when that clip may lack something that `Mark` paints. */
  virtual bool clipsExactly() const { return true; }

 protected:
  ~MarkingOp() = default;
};

struct PlacedImage {
  graphics::ImageRef image;
  graphics::Matrix toUser; /* from its samples */
  uint32_t flags = 0;      /* of Port::ImageFlags */
};

/* Text between braces that paints when it is run later: a form, a pattern cell, a glyph. */
struct BodyOptions {
  bool isPatternCell = false;
  bool isGlyph = false;
  bool colorForbidden = false;
  /* The best guess of the body's space, for choosing resolutions. Empty: the present user space. */
  std::optional<graphics::Matrix> toDevice;
  graphics::Rect bounds = unboundedRect; /* of what can show, in the body's space */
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
  graphics::ColorSpaceRef flattenerSpace; /* of its pictures; to be written as a device space */
  bool trappingProxy = false; /* images and shadings only stand for their areas, in trapping hints */
  int trappingState = 0;      /* as the flattener gave it */
  Rect trappingBounds;        /* in user space */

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

  /* Adds to the path, as a series of MoveTo, LineTo and CurveTo would. */
  void appendPath(const graphics::Path& more, const Matrix& toUser) { path().append(more, toUser); }
  void NewPath() override;
  void Clip() override;
  void EOClip() override;
  void Fill() override;
  void EOFill() override;
  void Stroke() override;
  void RectFill(const Rect& rect) override;
  void DrawImage(graphics::ImageRef image, const Matrix& toUser, uint32_t imageFlags) override;

  /* ---- Its subjects ---- */

  void Show(const graphics::TextList& texts, ShowMode mode, const Matrix& toUser) override; /* text/ */
  void TextClip(const graphics::TextList& texts) override;
  bool ShowType3(const IETextInstance& text, Type3Source& glyphs) override;
  void SetHalftone(graphics::HalftoneRef halftone) override; /* color/ */
  void SetTransfer(graphics::FunctionList functions) override;
  void ShadingFill(graphics::PaintRef shading) override; /* shadings/ */
  bool DoFormXObject(KelObj form) override;              /* resources.cpp */
  void DoPSXObject(KelObj stream) override;
  bool StartOPI(KelObj opi) override; /* opi/ */
  void EndOPI(KelObj opi) override;
  void BeginGroup(const CTAVStringAtom& tag, CTAVContainer properties) override; /* printer_groups.cpp */
  void EndGroup(const CTAVStringAtom& tag) override;

  /* ---- For the writers ---- */

  /* Runs the body of an override. It is skipped after an error; an error of its own is stored, not raised. */
  template <class F>
  void guarded(F&& work) {
    if (!pendingError_) SetRealError(attempt(work));
  }
  void SetRealError(BXErrorCode code);
  BXErrorCode PeekRealError() const { return pendingError_; }
  void raisePendingError() const;
  /* For long work: raises err::userCanceled when the client wants the job to end. */
  void checkCancel();

  PrintGStateRec& written() { return records_.back(); }
  const PrintGStateRec& written() const { return records_.back(); }
  /* The current record and all saved ones, to invalidate something in each. */
  std::span<PrintGStateRec> allWritten() { return records_; }

  /* False under a singular matrix, which the printer is never given, and for hidden marks. Nothing may be
   * painted then. */
  bool canMark() const { return printerHasMatrix() && !written().isHidden; }
  /* `toDevice`, as the state keeps it for paints, in terms of user space. */
  Matrix toUser(const Matrix& toDevice) const;
  /* A bounding box of the clip, in user space; may be `unboundedRect`. */
  Rect clipBounds() const { return unmapBounds(written().clipBox, state().matrix); }
  graphics::ColorOptions colorOptions() const;
  void WriteRenderIntent(color::Intent intent);

  /* Paints with the color and the mask of the state, whatever they are. Ends the path. */
  void Paint(MarkingOp& op);
  /* Writes a mark in the current color: once, or where the host separates, for each plate that it paints or
   * knocks out. The other plates get `untouched`, text that keeps them in step. */
  void markPlates(const std::function<void()>& mark, std::string_view untouched = {});

  /* Writes "{", what `write` writes, and "}". It begins with nothing known of the graphics state and with the
   * color of its caller, has a save level of its own, and cannot leave states open. When it raises, nothing
   * is written. Raises err::tooComplex for bodies that lie too deep inside each other. */
  void writeBody(const BodyOptions& options, const std::function<void()>& write);
  /* Has `write` define something where the page runs, ahead of all open bodies: a font and its glyphs, or a
   * resource. It then lasts as long as the page's save level, and may read `currentfile`. The text must leave
   * the operand stack and the graphics state alone. */
  void writeAhead(const std::function<void()>& write);
  /* As `writeBody` without braces and without forgetting the state, for text that the printer may skip.
   * `announce` gets its length, and writes before it. Without one the text is dropped, and only what it has
   * sent ahead remains. */
  void writeSkippable(const std::function<void()>& write, const std::function<void(size_t)>& announce);
  /* Writes all that `write` writes, or nothing when it meets a damaged object, and returns which. The text is
   * held back and has a save level as a body has, but runs where it stands. */
  bool writeUnlessDamaged(const std::function<void()>& write);

  /* Begins with the state that `initgs` sets. Raises the pending error at the end. */
  void writePage(const std::function<void()>& write);

 private:
  class GStackPusher;
  struct OpenOPI {
    bool isVersion2 = false;
    std::optional<PrintGStateRec> before; /* empty: no comments were written for it */
  };

  bool printerHasMatrix() const { return written().matrix == state().matrix; }
  void pushState();
  void popState();
  void writeMatrix(const Matrix& change);
  template <class T>
  bool changes(std::optional<T> PrintGStateRec::*field, const T& value);

  class SimpleOp;
  void writePath();
  void clipWith(const char* op);
  void paintPath(const char* markOp, const char* clipOp);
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
  size_t floor_ = 1;       /* GRestore leaves this many records */
  uint32_t pageDepth_ = 0; /* the save level outside the outermost open body */
  int bodies_ = 0;
  Vector<OpenOPI> openOPIs_;
  Vector<GroupEnd> openGroups_;
  BXErrorCode pendingError_ = 0;
};

TAVRef<PDPSPrintPortImpl> NewPDPSPrintPort(PrintJob& job);

/* Writes "q", and "Q" on destruction. */
class SavedPortState {
 public:
  explicit SavedPortState(graphics::Port& port) : port_(port) { port.GSave(); }
  ~SavedPortState() { port_.GRestore(); }
  SavedPortState(const SavedPortState&) = delete;
  SavedPortState& operator=(const SavedPortState&) = delete;

 private:
  graphics::Port& port_;
};

}  // namespace tovk
