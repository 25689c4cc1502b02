/* The machine (content interpreter) that runs compiled content into a port.
 *
 * Drawing, printing, measuring and text extraction all build one over a parser, set its settings and
 * callbacks, and call Draw. An operator's handler always updates the graphics state, and calls the port
 * only when the machine `draws`. Forms and glyphs run as nested contexts of the same machine; pattern
 * cells and soft masks get a machine of their own, which records into a display list.
 *
 * If a handler raises, only its operator is skipped: the error is reported and the run continues. So a
 * handler must restore the port on failure (SavedState, onExit). Errors not caused by the file, such as
 * out of memory, end the run. */
#pragma once

#include "graphics/interpreter/callbacks.h"
#include "graphics/interpreter/drawing_context.h"
#include "graphics/interpreter/exec_context.h"
#include "graphics/interpreter/run_budget.h"
#include "graphics/text/text_args.h"
#include "optional_content/contexts/visibility.h"

namespace tovk {

class EGState;
class Form;
class PrintPort;
class PageT3Usage;

struct RunSettings {
  bool measureBBox = false;  /* accumulate the bounds of the marks in IPMachine::markBBox */
  bool preloadFonts = false; /* visit all fonts, and note the codes of Type 3 fonts that are used */
  /* In a file that is still arriving, end the run at the first missing byte instead of waiting for it. */
  bool allowBytesNotReady = false;
  RunMode runMode = RunMode::normal;
  bool paintPageBackground = false;
  bool pageGroupOn = false; /* enclose the content in its transparency group */
  bool overprintPreview = false;
  bool printing = false;
  bool useRectFill = false; /* fill rectangles with PrintPort::RectFill */
  bool zeroWidthLines = false;
  bool usePrinterProfile = false;   /* convert colors through the printer's profile */
  bool paperThroughProfile = false; /* convert the paper white through the printer's profile too */
  uint32_t fontRealizeFlags = 0;    /* which temporary fonts a printer without PostScript must not get */
  /* Nothing in the library sets the rest. */
  bool ignoreWorkingSpaces = false; /* take device colors as they are */
  bool keepBlendingFamily = false;  /* do not convert device colors of the port's blending family */
  /* Which information is sent to the port as groups (group_reports.h). No groups are sent unless
   * reportMetadata or reportMarkedContent is set. */
  bool reportMetadata = false;
  bool reportMarkedContent = false;
  bool reportOPI = false;
};

struct PDContentDrawResult {
  bool interrupted = false; /* ended by the cancel callback, or by another callback that returned false */
  bool finished = false;    /* false also when the run ended at bytes that have not arrived */
};

class IPMachine : public BXAlloc {
 public:
  /* `resources` is used when neither the parser's owner nor its parents have any. Optional content is
   * evaluated in a copy of `ocContext`, or with `shareOC` in that context itself; null means the
   * document's. */
  IPMachine(ParserRef parser, DrawingContext drawing, KelObj resources = {}, PDOCContext ocContext = nullptr,
            bool shareOC = false);
  /* Makes a machine for a pattern cell or a soft mask used by `parent`. The new machine inherits the
   * parent's settings, error and cancel callbacks, output intent and budget. It also inherits the parent's
   * resources, unless the stream has its own. A null `ocContext` means a copy of the parent's context. The
   * graphics state is the default one, and may be changed before Draw. */
  IPMachine(IPMachine& parent, ParserRef parser, graphics::PortRef port, PDOCContext ocContext = nullptr);
  ~IPMachine();

  /* Parses if need be, sets up colors and port, runs the content once, and closes what the content left
   * open on the port. Only marks that touch `bounds` need be painted. `bounds` is in base space, the user
   * space that the run starts in. */
  PDContentDrawResult Draw(const graphics::Rect& bounds = unboundedRect);

  RunSettings settings;
  RunCallbacks callbacks;
  DrawingContext drawingContext;
  graphics::ColorSpaceRef outputIntentSpace; /* empty when there is none */
  graphics::Matrix clientMatrix;             /* base space to the page, for an annotation's appearance */
  graphics::Rect markBBox = noBounds;        /* bounding box of the marks, in base space */
  uint32_t shownCharCount = 0;               /* the bytes of all strings met so far, painted or not */
  PageT3Usage* type3Usage = nullptr;         /* filled while fonts are preloaded */
  String actualText;          /* ActualText of the current Span; set only on a recording port */
  bool lacksImage = false;    /* an image is missing, since it is too large to be decoded */
  bool lacksResource = false; /* a named resource, or the font of a text, was not found */
  RunBudget* budget;          /* never null; may be shared by the machines of one page */
  /* What one replay of the pattern cell or soft mask that this machine records will cost, in RunBudget
   * units. */
  double replayCost = 0;
  /* Set for a soft mask: what its painting costs. Marks that use it pay for that, each for its own area. */
  std::optional<double> maskPaintCost;

  /* ---- For handlers and callbacks ---- */

  /* False on a null port (one that discards all marks). Handlers then create no paint, image, pattern or
   * color transform. */
  bool draws() const { return draws_; }
  graphics::Port& port() const { return *drawingContext.port; }
  PrintPort* printPort() const { return printPort_; } /* null unless the port is a PrintPort */
  IPExecContext& execContext() const { return *execContext_; }
  const IPExecContext& topContext() const { return topContext_; }
  KelDoc document() const { return execContext_->parser->document(); }
  PDOCContext ocContext() const { return ocContext_; }

  /* changeState() invalidates references returned by state(). */
  const IEGStateRec& state() const { return gstateStack.Top(); }
  IEGStateRec& changeState() { return gstateStack.ChangeTop(); }
  /* These three do what q, Q and cm do, to both the graphics state and the port. */
  void GSave();
  void GRestore();
  void IPMachineConcat(const graphics::Matrix& matrix);
  /* Clips both the graphics state and the port to a rectangle in user space. */
  void ClipToRect(const graphics::Rect& rect);

  /* Looks up `name` under `category` in the resources of the current content, then of the enclosing ones.
   * Returns the null object when it is not found. */
  KelObj IPMachineLookupResource(BXAtom category, KelObj name);
  /* Calls the error callback, or raises `code` when there is none. */
  void ReportError(BXErrorCode code, const char* detail = nullptr);
  void ReportError(BXErrorCode code, KelObj name);
  /* Calls the cancel callback, unless it was called very recently and `force` is false. If the callback
   * cancels, the run ends and this returns true. */
  bool CheckCancel(bool force = false);
  /* The error with which the cancel callback ended the run; 0 if it raised none. */
  BXErrorCode cancelError() const { return run_->cancelError; }

  /* Whether the current operator is visible, that is, not hidden by optional content. */
  bool contentVisible() const { return contentVisible_; }
  /* Returns the bounding box in base space of a rectangle in user space. */
  graphics::Rect IPMachineRectToDevice(const graphics::Rect& rect) const { return state().ctm.map(rect); }
  /* Adds a mark's bounds, in user space, to markBBox if settings.measureBBox is set. */
  void IPMachineAddToMarkBBox(const graphics::Rect& bounds);
  /* Whether a mark with these bounds, in user space, is entirely outside the visible area. */
  bool IPRectOutsideVisible(const graphics::Rect& bounds) const;
  /* Returns the bounds, in current user space, of the marks that `run` makes. Neither the port nor the
   * callbacks are called, and the graphics state is restored. */
  graphics::Rect MeasureSilently(const std::function<void()>& run);
  /* Charges the budget, here and for each replay of what this machine records. Ends the run and raises when
   * the budget is used up. */
  void charge(double units);
  /* Charges the budget for painting `count` areas of the size of `bounds`, which is in user space.
   * `costOfPage` is the cost of painting the whole page with the same kind of paint. */
  void chargeForArea(const graphics::Rect& bounds, double costOfPage, double count = 1);
  /* Charges the budget for copying `calls` of a display list. */
  void chargeForCopy(size_t calls);
  /* Charges the budget for building a resource of that size. */
  void chargeForResource(const CacheKey& key, size_t bytes);

  /* ---- Color (color_*.cpp) ---- */

  /* A color that has no color space yet becomes black in DeviceGray; alpha stays. */
  void ResetColors();
  /* Each makes the fill or stroke color the port's current one, with its overprint and alpha, and notes
   * that in state().installedColor. The Text variants apply the color replacement for text. */
  void SendFillColor(bool send = true); /* with `send` false, sets only overprint and alpha */
  void SendStrokeColor();
  void SendFillColorText();
  void SendStrokeColorText();
  void SendPathFillColor(bool coversPage);
  /* Sends a DeviceGray, DeviceRGB or DeviceCMYK color to the port, and resets state().installedColor. */
  void SendDeviceColor(std::span<const float> components, BXAtom family);
  void PaintPageBackground(const graphics::Rect& userRect, bool widen);
  bool PortWantsOverprint() const;
  /* Whether the fill color is black, or an RGB color whose components are each 0 or 1. */
  bool IPFillColorIsPrimary() const;

  void OpSetFillColorSpace(Operands operands);
  void OpSetStrokeColorSpace(Operands operands);
  void OpSetFillGray(Operands operands);
  void OpSetStrokeGray(Operands operands);
  void OpSetFillRGB(Operands operands);
  void OpSetStrokeRGB(Operands operands);
  void OpSetFillCMYK(Operands operands);
  void OpSetStrokeCMYK(Operands operands);
  void DoSetFillColor(Operands operands);
  void DoSetStrokeColor(Operands operands);
  void OpSetFillColorN(Operands operands);
  void OpSetStrokeColorN(Operands operands);
  void OpShFill(Operands operands);

  /* ---- Images (graphics/images). Called only when the machine draws and the image can be seen. ---- */

  void DoImageXObject(KelObj stream);
  void DrawInlineImage(InlineImageRecord& record);

 private:
  friend class KnockoutGroup;
  friend class NestedContent;
  friend class TextPainter;
  using Handler = void (IPMachine::*)(Operands);
  static const Handler handlers[];

  /* The run state that a machine shares with the machines of its pattern cells and soft masks. */
  struct Run {
    std::optional<uint32_t> lastCancelCheck; /* a BXTickCount value */
    bool stopped = false;
    BXErrorCode failure = 0;     /* the error that stopped the run; 0 if it was stopped on request */
    BXErrorCode cancelError = 0; /* what the cancel callback raised */
  };
  struct PaintedMask {
    Resource<SoftMask> mask;
    graphics::Matrix matrix;
    graphics::Rect clip;
    double pages = 0; /* the area of its largest mark, as a part of the page */
  };

  /* ---- Running (machine.cpp, run_loop.cpp) ---- */
  void UpdateRunFlags();
  void IPMachineSetupOCContext(PDOCContext ocContext, bool shareOC);
  void PushExecContext(IPExecContext& context, ContentKind kind, KelObj owner);
  void PopExecContext() { execContext_ = execContext_->outer; }
  void Step(const graphics::Rect& bounds);
  void BeginContent(const graphics::Rect& bounds);
  bool BeginPageGroup();
  PDContentDrawResult IPMachineGetRunState(BXErrorCode error) const;
  void Parse(IPParser& parser);
  void ExecuteParsed();
  void PDContentInterpRun(std::span<const Instruction> instructions);
  void execute(const Instruction*& next, const Instruction* end);
  void EndContent() noexcept;
  void tellErrorProc(BXErrorCode code, const char* detail);
  /* Stops the run if a callback raised `failure`, or returned false for `goOn`. */
  void stopUnless(BXErrorCode failure, bool goOn);
  bool monitors() const { return callbacks.monitorProc && contentVisible_; }
  void Monitor(const MonitorEvent& event);
  void Monitor(MonitorEvent::Kind kind, Operands operands) { Monitor({kind, operands, noBounds, 0, {}}); }
  void OpNothing(Operands) {}

  /* ---- The budget (run_budget.cpp) ---- */
  bool isRecording() const { return run_ != &ownRun_; } /* true for a pattern cell or a soft mask */
  double budgetedPage() const;
  double newlyMasked(double pages);
  void chargeForPaint(double units);
  void spend(double units);
  void compileAndCharge(IPParser& parser);

  /* ---- The graphics state (state_operators.cpp, ext_gstate_operator.cpp) ---- */
  void OpGSave(Operands operands);
  void OpGRestore(Operands operands);
  void DoConcat(Operands operands);
  void DoSetLineWidth(Operands operands);
  void OpSetLineCap(Operands operands);
  void OpSetLineJoin(Operands operands);
  void OpSetMiterLimit(Operands operands);
  void OpSetDash(Operands operands);
  void OpSetFlat(Operands operands);
  void DoSetRenderIntent(Operands operands);
  void OpSetExtGState(Operands operands);
  void ApplyExtGState(const EGState& parameters);
  void applySoftMask(const EGState& parameters);
  void SendSoftMask();

  /* ---- Paths (path_painting.cpp) ---- */
  void OpPaintPath(Operands operands);
  graphics::Rect IPMachineMeasurePath(const PathRecord& path, bool strokes) const;
  void RunPathSegments(const PathRecord& path);
  void FillPath(const PathRecord& path);
  void StrokePath(const PathRecord& path);
  void FillAndStrokePath(const PathRecord& path);
  void ClipPath(const PathRecord& path);
  void chargeForPath(const PathRecord& path, const graphics::Rect& bounds);
  bool fillAsHairline(const PathRecord& path);
  bool isLetterOutline(const PathRecord& path) const;
  bool isBorder(const PathRecord& path) const;
  double visibleLineWidth(double width) const;
  bool dropsClip(const PathRecord& path) const;
  bool IPPathCoversDeviceBounds(const PathRecord& path) const;

  /* ---- XObjects and inline images (xobjects.cpp) ---- */
  void OpDo(Operands operands);
  void ExecInlineImage(Operands operands);
  KelObj ResolveXObject(KelObj name);
  void DoXObject(KelObj stream, Operands operands);
  void noteXObjectBounds(const graphics::Rect& bounds);
  bool IPVisibleRectsIntersect(const graphics::Rect& bounds) const;
  void DoImage(KelObj stream, Operands operands);
  void chargeForImage(double costOfSamples);
  void DoForm(KelObj stream, Operands operands);
  void RunForm(const Form& form);
  void runFormContent(const Form& form);

  /* ---- Marked content (marked_content.cpp) ---- */
  void OpBMC(Operands operands);
  void OpMP(Operands operands);
  void OpBDC(Operands operands);
  void OpDP(Operands operands);
  void OpEMC(Operands operands);
  void OpBDCDP(Operands operands, bool isPoint);
  void endMarkedContent();
  void tellSequenceProc(MonitorEvent::Kind kind, KelObj tag = {}, KelObj properties = {});
  void IPMachinePushOCMD(PDOCMD membership);
  void IPMachinePopOCMD();
  bool IPMachineOCDrawsAll() const;

  /* ---- Text (graphics/text) ---- */
  void OpBeginText(Operands operands);
  void OpEndText(Operands operands);
  void OpSetCharSpacing(Operands operands);
  void OpSetWordSpacing(Operands operands);
  void OpSetHorizScale(Operands operands);
  void OpSetLeading(Operands operands);
  void OpSetTextRise(Operands operands);
  void OpSetFont(Operands operands);
  void OpSetRenderMode(Operands operands);
  void OpSetTextMatrix(Operands operands);
  void OpMoveText(Operands operands);
  void OpMoveTextSetLeading(Operands operands);
  void OpNextLine(Operands operands);
  void OpSetCharWidth(Operands operands);
  void OpSetCacheDevice(Operands operands);
  void OpShowText(Operands operands);
  void OpShowTextArray(Operands operands);
  void OpNextLineShowText(Operands operands);
  void OpSetSpacingNextLineShowText(Operands operands);
  PDFontRec* GetPageFont(KelObj name);
  void preloadFonts();
  void beginTextKnockout(const Instruction& begin);
  void endTextKnockout();
  void QueueTextClip(graphics::TextRef text, size_t glyphCount);
  void ApplyTextClip();
  void IPMachineMeasureText();
  void ShowText(Operands operands, MonitorEvent::Kind kind);
  void ShowString();
  void ShowTextArrayElements(bool fromArray);

  IEGStackRec gstateStack;
  IPExecContext topContext_;
  IPExecContext* execContext_ = &topContext_;
  std::optional<RunBudget> ownBudget_; /* when it is not shared */
  Run ownRun_;
  Run* run_ = &ownRun_;
  PrintPort* printPort_ = nullptr;
  OCContextHolder heldOCContext_;
  PDOCContext ocContext_ = nullptr;
  /* A margin, in base space, that visibility tests add to a mark's bounds, because thin lines are drawn at
   * least a pixel wide. */
  double cullMargin_ = 0;
  PaintedMask paintedMask_; /* the soft mask of the latest mark */
  bool draws_ = false;
  bool contentVisible_ = true;
  bool finished_ = false;
  IETextArgs textArgs_;
};

/* Saves the graphics state of the machine and its port, and restores it on destruction. */
class SavedState : NotCopied {
 public:
  explicit SavedState(IPMachine& machine) : machine_(machine) { machine.GSave(); }
  ~SavedState() { machine_.GRestore(); }

 private:
  IPMachine& machine_;
};

}  // namespace tovk
