/*
 * Builds solid paints and lays them on a port without regard to the state that a page has set up
 * there. Erasing chooses its paint and blend mode from the color preferences, then hands both to
 * the rectangle fill, which wraps its changes in a save and a restore. The paint helpers end in
 * one function that raises on a null color space or paint, so their callers need no check.
 */
#include "graphics/interpreter/port_colors.h"

#include "graphics/color/color_space.h"
#include "graphics/color/monitor.h"
#include "graphics/interpreter/drawing_context.h"

namespace tovk {
namespace {

constexpr std::array<float, 3> white = {1, 1, 1};

}  // namespace

void IPSetPortColorDefaults(graphics::Port& port) {
  port.SetRenderIntent(color::Intent::relativeColorimetric);
  port.SetOverPrintMode(0);
  port.SetUnderColorRemoval(zeroFunction());
  port.SetBlackGeneration(zeroFunction());
}

void fillDeviceRect(graphics::Port& port, const graphics::Rect& deviceRect, const CQELPaint& paint,
                    graphics::BlendMode mode) {
  port.GSave();
  port.NewPath();
  // The corners are device coordinates, so the matrix is reset before the rectangle is built. The
  // clip is not touched and still limits the fill.
  port.SetMatrix({});
  port.SetColorServer(paint, {}, false);
  port.SetAlphaServer({}, {}, false);
  port.SetAlpha(1, false);
  port.SetBlendingMode(mode);
  port.SetTransfer(CQELFunctionList(4));
  port.Rectangle(deviceRect.x0, deviceRect.y0, deviceRect.x1, deviceRect.y1);
  port.Fill();
  port.GRestore();
}

void IPEraseToPaperColor(graphics::Port& port, const graphics::Rect& deviceRect, bool behindMarks) {
  const ColorReplacement replacement = PDPrefGetDocColors();
  // Multiply leaves marks as they are only on white: over a black page color, a mark of 0.8 would
  // become 0.8 * 0 = 0 and vanish.
  if (replacement.on && behindMarks && replacement.page != white) return;
  fillDeviceRect(port, deviceRect, replacement.on ? replacementPaint(replacement.page) : whitePaint(),
                 behindMarks ? graphics::BlendMode::multiply : graphics::BlendMode::normal);
}

CQELPaint constantPaint(const CQELColorSpace& space, const float* components) {
  require(static_cast<bool>(space), err::outOfMemory);
  // Reads as many floats as the space has components, so `components` must hold at least that
  // many: three for RGB, one for a Separation.
  CQELPaint paint = QELNewConstantServer(space, {components, components + space->NumColorComponents()});
  require(static_cast<bool>(paint), err::outOfMemory);
  return paint;
}

CQELPaint replacementPaint(const std::array<float, 3>& rgb) {
  return constantPaint(QELNewBaseColorSpace(qel::ColorSpace::rgb, plainSpaceFlags), rgb.data());
}

CQELPaint whitePaint() {
  const CQELColorSpace space = PDGetDefaultRGBColorSpace();
  // Without a default RGB space, white is made in the base RGB space instead.
  return space ? constantPaint(space, white.data()) : replacementPaint(white);
}

CQELPaint invisiblePaint() {
  constexpr float noTint = 0;
  return constantPaint(QELNewSeparationColorSpace("None", deviceColorSpace(1)->space, {1}, true, 0), &noTint);
}

CQELDisplayListPort newRecordingPort() {
  const CQELDisplayListPort port = QELNewDisplayListPort();
  require(static_cast<bool>(port), err::outOfMemory);
  IPSetPortColorDefaults(*port);
  return port;
}

void clipToRect(graphics::Port& port, const graphics::Rect& rect) {
  // Drops any pending path, which would otherwise become part of the clip. Unlike
  // fillDeviceRect(), this keeps the current matrix and saves no state, so the clip outlasts the
  // call.
  port.NewPath();
  port.Rectangle(rect.x0, rect.y0, rect.x1, rect.y1);
  port.Clip();
  port.NewPath();
}

}  // namespace tovk
