/* Filling, stroking and clipping with a compiled path. */
#include "graphics/interpreter/knockout_group.h"
#include "graphics/interpreter/machine.h"
#include "graphics/interpreter/print_port.h"

namespace tovk {
namespace {

using graphics::Port;

/* Snaps horizontal and vertical strokes to whole pixels until destruction. */
class WholePixels {
 public:
  WholePixels(Port& port, bool wanted) : port_(wanted ? &port : nullptr) {
    if (port_) port_->PortOptions(Port::OptionsChange::turnOn, Port::wholePixels);
  }
  ~WholePixels() {
    if (port_) port_->PortOptions(Port::OptionsChange::turnOff, Port::wholePixels);
  }

 private:
  Port* const port_;
};

bool isUpright(const graphics::Matrix& m) { return m.b == 0 && m.c == 0; }

bool blends(const IEGStateRec& state) { return IPStateIsTransparent(state) || state.softMask; }

/* Returns a rectangle with its sides moved to the nearest pixel borders. So the cells of a heat map and the
 * modules of a QR code touch, without seams, and the corners of a table fit its rules. Returns nothing for
 * other ports, and for a rectangle so thin that the change of its width would show: a square below one pixel,
 * a rule or bar below `thinnestRule` pixels, and others below two. */
std::optional<graphics::Rect> onPixelBorders(const Port& port, const PathRecord& path, bool isTransparent,
                                             double thinnestRule, bool isBar) {
  constexpr double shortestRule = 8, longestSquare = 1.5 /* times the thickness */;
  constexpr double roundingError = 0.01 /* pixels */;
  const graphics::DrawingState* device = port.GetPortType() == Port::raster ? port.drawingState() : nullptr;
  if (!device || !device->matrix.axisParallel()) return std::nullopt;
  graphics::Rect pixels = device->matrix.map(toRect(path.bounds));
  const double thickness = std::min(pixels.width(), pixels.height()),
               length = std::max(pixels.width(), pixels.height());
  double thinnest = 2;
  if (length <= longestSquare * thickness) thinnest = 1;
  if (isBar || length >= shortestRule * thickness) thinnest = thinnestRule;
  if (thickness < thinnest - roundingError) return std::nullopt;
  /* Producers round coordinates, so neighboring cells may be a little apart. They may overlap instead, unless
   * that would show. Sides in the middle of a pixel are common, and all move up, or gaps of one pixel would
   * close. */
  const double overlap = path.gap < HUGE_VALF && !isTransparent ? 0.02 /* pixels */ : 0;
  for (double* side : {&pixels.x0, &pixels.y0}) *side = std::floor(*side + 0.5 + roundingError);
  for (double* side : {&pixels.x1, &pixels.y1}) *side = std::floor(*side + 0.5 + roundingError + overlap);
  if (pixels.empty()) return std::nullopt;
  const auto toUser = device->matrix.inverse();
  return toUser ? std::optional(toUser->map(pixels)) : std::nullopt;
}

/* Whether no edge of `rect`, rounded outward, lies more than a margin of about half an inch inside `page`. */
bool IPRectWithinMargin(const graphics::Rect& page, const graphics::Rect& rect) {
  constexpr double margin = 37; /* points */
  return IPRectContains(outset(roundOutward(rect), margin), page);
}

}  // namespace

void IPMachine::OpPaintPath(Operands operands) {
  const PathRecord& path = operands.content().paths[operands.record()];
  if (!draws_ && !settings.measureBBox && !callbacks.monitorProc) return;
  if (!execContext_->textClipItems.empty()) ReportError(err::operatorInTextClip);
  const bool marks = path.fills() || path.strokes(),
             wasDrawn = execContext_->runMode == RunMode::xobjectsOnly;
  const graphics::Rect bounds = IPMachineMeasurePath(path, path.strokes());
  if (marks && settings.measureBBox) IPMachineAddToMarkBBox(bounds);
  if (monitors()) Monitor({MonitorEvent::path, operands, IPMachineRectToDevice(bounds), 0, {}});

  if (draws_ && marks && !wasDrawn && contentVisible_ && !IPRectOutsideVisible(bounds)) {
    chargeForPath(path, bounds);
    const auto clipAnyway = onFailure([&] {
      port().NewPath();
      if (path.clips()) ClipPath(path);
    });
    if (!path.strokes()) {
      FillPath(path);
    } else if (!path.fills()) {
      StrokePath(path);
    } else {
      FillAndStrokePath(path);
    }
  }
  if (path.clips()) ClipPath(path);
}

/* Returns a box in user space around the path, wide enough for its stroke if `strokes` is set. */
graphics::Rect IPMachine::IPMachineMeasurePath(const PathRecord& path, bool strokes) const {
  constexpr double thinnestLine = 0.25;
  if (!strokes) return toRect(path.bounds);
  const IEGStateRec& s = state();
  const bool hasMiters = s.lineJoin == graphics::LineJoin::miter;
  const double reach =
      std::max<double>(hasMiters ? s.miterLimit : 1, s.lineCap == graphics::LineCap::square ? M_SQRT2 : 1);
  return outset(toRect(path.bounds), s.lineWidth > 0 ? s.lineWidth * reach / 2 : thinnestLine);
}

void IPMachine::RunPathSegments(const PathRecord& path) {
  Port& target = port();
  execContext_->parser->content().EnumPathRecord(path, [&](Operator segment, const float* c) {
    switch (segment) {
      case Operator::moveTo: target.MoveTo({c[0], c[1]}); break;
      case Operator::lineTo: target.LineTo({c[0], c[1]}); break;
      case Operator::curveTo: target.CurveTo({c[0], c[1]}, {c[2], c[3]}, {c[4], c[5]}); break;
      case Operator::curveToV: target.CurveToV({c[0], c[1]}, {c[2], c[3]}); break;
      case Operator::curveToY: target.CurveTo({c[0], c[1]}, {c[2], c[3]}, {c[2], c[3]}); break;
      case Operator::rectangle: target.Rectangle(c[0], c[1], double{c[0]} + c[2], double{c[1]} + c[3]); break;
      default: target.ClosePath();
    }
    return true;
  });
  if (path.flags & PathRecord::close) target.ClosePath();
}

void IPMachine::FillPath(const PathRecord& path) {
  constexpr double thinnestRule = 4;       /* pixels */
  constexpr double widestRounding = 0.245; /* points. Some producers place everything on 300 dots an inch. */
  execContext_->lastFill = state().ctm.map(toRect(path.bounds));
  std::optional<graphics::Rect> whole;
  if (path.isRectangle && !path.strokes() && !path.clips()) {
    if (isUpright(state().ctm)) {
      if (fillAsHairline(path)) return;
      if (settings.useRectFill && printPort_) {
        SendFillColor();
        return printPort_->RectFill(toRect(path.bounds));
      }
    }
    /* Only cells that touch have seams. Wider gaps are the lines of a table. The bars of a chart must look
     * equally wide, and stand on one line, however high they are. A pattern may have a border along the
     * rectangle's sides, which must not be cut off. */
    const bool touches = path.gap * state().ctm.scale() <= widestRounding,
               isBar = !(path.flags & PathRecord::cell);
    if (touches && !state().fill.pattern)
      whole = onPixelBorders(port(), path, blends(state()), thinnestRule, isBar);
  }
  SendPathFillColor(drawingContext.replacement.on && IPPathCoversDeviceBounds(path));
  if (whole) {
    port().Rectangle(whole->x0, whole->y0, whole->x1, whole->y1);
  } else {
    RunPathSegments(path);
  }
  if (path.flags & PathRecord::fill) {
    port().Fill();
  } else {
    port().EOFill();
  }
}

/* Whether the path has closed outlines and lies within the text shown last. Office programs and others stroke
 * the outlines of letters after the text itself, to make it bolder. A rectangle may be a check box, a flat
 * path an underline, and shapes much smaller than the text belong to a drawing over a watermark. */
bool IPMachine::isLetterOutline(const PathRecord& path) const {
  constexpr double smallestLetter = 0.1; /* of the text's height */
  const graphics::Rect &text = execContext_->lastText, box = state().ctm.map(toRect(path.bounds));
  if (path.isRectangle || box.empty() || !IPRectContains(text, box) ||
      std::max(box.width(), box.height()) < smallestLetter * std::min(text.width(), text.height()))
    return false;
  const std::span<const Operator> segments = execContext_->parser->content().segmentsOf(path);
  return std::ranges::find(segments, Operator::closePath) != segments.end();
}

/* Whether the path has the bounds of the shape filled last. Many programs stroke the border of a shape as a
 * path of its own, some in another user space. */
bool IPMachine::isBorder(const PathRecord& path) const {
  constexpr double roundingError = 0.01; /* points */
  const graphics::Rect &shape = execContext_->lastFill, box = state().ctm.map(toRect(path.bounds));
  return IPRectContains(outset(shape, roundingError), box) &&
         IPRectContains(outset(box, roundingError), shape);
}

void IPMachine::StrokePath(const PathRecord& path) {
  const double width = settings.zeroWidthLines ? 0 : state().lineWidth;
  double visible = visibleLineWidth(width);
  const bool isLetter = visible > width && !path.fills() && isLetterOutline(path);
  /* For the border of a filled shape or a letter a quarter of a pixel is enough. A whole one turns small
   * symbols into blobs. */
  if ((isLetter || isBorder(path)) && width > 0) visible = std::max(width, visible / 4);
  /* The caps of a widened line would close the gaps between its dashes. Dots are nothing but caps. */
  const DashPattern& dash = state().dash;
  const bool dropsCaps =
      visible > width && dash.count > 0 &&
      *std::min_element(dash.lengths.begin(), dash.lengths.begin() + dash.count) > width / 2;
  /* A raster port has stroke adjustment turned on, which snaps such lines already. */
  const bool adjustsAnyway = port().GetPortType() == Port::raster;
  const WholePixels snapped(port(),
                            !adjustsAnyway && path.isRectilinear && !path.fills() && isUpright(state().ctm));
  SendStrokeColor();
  if (visible != width) port().SetLineWidth(visible);
  if (dropsCaps) port().SetLineCap(graphics::LineCap::butt);
  /* Lines on whole pixels would set an "H" apart from other letters. */
  if (isLetter) port().SetStrokeAdjust(false);
  RunPathSegments(path);
  port().Stroke();
  if (isLetter) port().SetStrokeAdjust(true);
  if (dropsCaps) port().SetLineCap(state().lineCap);
  if (visible != width) port().SetLineWidth(width);
}

/* Fills, then strokes. With transparency both go into one group. */
void IPMachine::FillAndStrokePath(const PathRecord& path) {
  std::optional<FillAndStrokeGroup> group;
  if (blends(state())) group.emplace(*this, outset(IPMachineMeasurePath(path, true), visibleLineWidth(0)));
  FillPath(path);
  StrokePath(path);
}

/* Whether the clip is ignored on the client's request: it is a rectangle that only cuts off the page's
 * margins. */
bool IPMachine::dropsClip(const PathRecord& path) const {
  return drawingContext.dropsPageClips && path.isRectangle && state().ctm == graphics::Matrix{} &&
         IPRectWithinMargin(drawingContext.contentBox, toRect(path.bounds));
}

void IPMachine::ClipPath(const PathRecord& path) {
  if (dropsClip(path)) return;
  IEGStateRec& current = changeState();
  current.IEGStateUpdateClipBounds(toRect(path.bounds), draws_ ? cullMargin_ : 0);
  /* Once the clip is empty no mark is sent to the port, so the port does not need the clip either. */
  if (!draws_ || holdsNothing(current.clipBounds)) return;
  if (!path.isRectangle || !isUpright(current.ctm)) chargeForPath(path, toRect(path.bounds));
  RunPathSegments(path);
  if (path.flags & PathRecord::clip) {
    port().Clip();
  } else {
    port().EOClip();
  }
  port().NewPath();
}

/* Returns the line width to stroke with, in user space. Anti-aliasing would fade a line thinner than a
 * pixel, so such a line is widened. At low zoom it is widened less, or a dense drawing would turn black. */
double IPMachine::visibleLineWidth(double width) const {
  const graphics::DrawingState* device = port().drawingState();
  if (settings.printing || !(drawingContext.antialiasLevel & Port::smoothLines) || !device ||
      port().GetPortType() != Port::raster)
    return width;
  const graphics::Matrix& m = device->matrix;
  const double scale = std::max(std::fabs(m.a) + std::fabs(m.b), std::fabs(m.c) + std::fabs(m.d));
  if (!(width * scale < 1 && scale > 0)) return width;
  if (settings.zeroWidthLines) return 1 / scale;
  const double zoom = drawingContext.matrix.scale();
  /* The most that a line is widened to, in the user space that the run started in. */
  const double widest = zoom < 0.25 ? 4 * zoom / (1 - 4 * zoom) : 4;
  return std::max(width, std::min(1.0, widest * zoom) / scale);
}

/* Paints a thin filled rectangle, as often used for rules, as a stroke, so that it has an even width and
 * never vanishes. Returns whether it did. */
bool IPMachine::fillAsHairline(const PathRecord& path) {
  constexpr double thickest = 3;
  const graphics::Rect box = toRect(path.bounds);
  const graphics::Matrix& ctm = state().ctm;
  const double thickness = std::min(box.width(), box.height());
  if (thickness * std::fabs(ctm.a) > thickest || std::fabs(ctm.a) != std::fabs(ctm.d) ||
      !IPFillColorIsPrimary())
    return false;

  SendFillColor();
  Port& target = port();
  if (const auto whole = onPixelBorders(target, path, blends(state()), HUGE_VAL, false)) {
    target.Rectangle(whole->x0, whole->y0, whole->x1, whole->y1);
    target.Fill();
    return true;
  }
  const WholePixels snapped(target, true);
  if (box.width() <= box.height()) {
    target.MoveTo({box.x0 + thickness / 2, box.y0});
    target.LineTo({box.x0 + thickness / 2, box.y1});
  } else {
    target.MoveTo({box.x0, box.y0 + thickness / 2});
    target.LineTo({box.x1, box.y0 + thickness / 2});
  }
  const IEGStateRec& s = state();
  target.SetLineWidth(visibleLineWidth(settings.zeroWidthLines ? 0 : thickness));
  target.SetLineCap(graphics::LineCap::butt);
  if (s.dash.count > 0) target.SetLineDash(0, {});
  target.Stroke();
  target.SetLineWidth(settings.zeroWidthLines ? 0 : s.lineWidth);
  target.SetLineCap(s.lineCap);
  if (s.dash.count > 0) s.dash.sendTo(target);
  return true;
}

/* Whether the path is a rectangle that covers more than half of the page. */
bool IPMachine::IPPathCoversDeviceBounds(const PathRecord& path) const {
  const graphics::Rect& page = drawingContext.deviceBounds;
  const graphics::Rect covered = IPMachineRectToDevice(toRect(path.bounds)) & page;
  return path.isRectangle && !covered.empty() &&
         covered.width() * covered.height() > page.width() * page.height() / 2;
}

}  // namespace tovk
