#include "printing/port/color/patterns.h"

#include <algorithm>
#include <cmath>

#include "graphics/resources/pattern.h"
#include "platform/graphics/paints/replay_paint.h"
#include "printing/pages/page.h"
#include "printing/port/color/color_setting.h"
#include "printing/port/color/color_spaces.h"
#include "printing/port/print_port.h"
#include "printing/port/resources.h"
#include "printing/port/shadings/shadings.h"

namespace tovk {
namespace {

using graphics::Matrix;
using graphics::PatternPaint;
using graphics::Rect;

void MakePattern(PSOutput& out, const Matrix& toUser) {
  PSWriteMatrix(out, toUser);
  out.print("makepattern ");
}

/* ---- Tiling patterns ---- */

/* Returns the pattern's BBox, cut so that only a limited number of cells overlap along each axis. A printer
 * paints each point once for every cell that covers it. */
Rect boxWithLimitedOverlap(const PatternPaint::Parts& parts) {
  constexpr double mostOverlappingCells = 32;
  const Rect& box = parts.box;
  return {box.x0, box.y0, std::min(box.x1, box.x0 + mostOverlappingCells * std::fabs(parts.xStep)),
          std::min(box.y1, box.y0 + mostOverlappingCells * std::fabs(parts.yStep))};
}

/* Returns a matrix that enlarges a pattern whose steps are far smaller than a printer's dots, which printers
 * reject; the tone that the pattern makes stays the same. For other patterns it is the identity. `toDevice`
 * maps pattern space to points. */
Matrix enlargementOf(const PatternPaint::Parts& parts, const Matrix& toDevice) {
  constexpr double finestStep = 0.02; /* in points */
  auto factor = [](graphics::Point step) { return std::max(finestStep / length(step), 1.0); };
  return {factor(toDevice.mapVector({parts.xStep, 0})), 0, 0,
          factor(toDevice.mapVector({0, parts.yStep})), 0, 0};
}

/* Writes a tiling pattern dictionary. `toDevice` is the pattern-to-device matrix at its first use.
 * `paintCell` draws the cell; `parts.cell` is ignored. */
void WriteTilingPattern(PDPSPrintPortImpl& port, const PatternPaint::Parts& parts, const Matrix& toDevice,
                        const std::function<void()>& paintCell) {
  constexpr uint32_t constantSpacing = 0x100, noDistortion = 0x200;
  const bool uncolored = parts.flags & PatternPaint::uncolored;
  const int tilingType = parts.flags & constantSpacing ? 1 : parts.flags & noDistortion ? 2 : 3;
  const Rect box = boxWithLimitedOverlap(parts);
  port.out.print("<< /PatternType 1 /PaintType %d /TilingType %d /XStep %F /YStep %F\n", uncolored ? 2 : 1,
                 tilingType, std::fabs(parts.xStep), std::fabs(parts.yStep));
  port.out.print("/BBox [%F %F %F %F]\n/PaintProc ", box.x0, box.y0, box.x1, box.y1);
  port.writeBody({.isPatternCell = true, .colorForbidden = uncolored, .toDevice = toDevice, .bounds = box},
                 [&] {
                   port.out.print("pop\n");
                   paintCell();
                 });
  port.out.print(" bind >> ");
}

/* Writes the color of an uncolored pattern for each plate, as the gray level `1 - tint`. If the color has
 * no ink for a plate, the tint is 0 and the gray level 1, so the pattern paints white there. A plate that
 * overprinting leaves untouched is recorded as `unnamed`, and is not painted. */
void writeUnderlyingTints(PDPSPrintPortImpl& port, const graphics::ConstantPaint& paint) {
  const PlateColor color = splitIntoPlates(port, paint.space, paint.values);
  forEachPlate(port.job, [&](size_t plate) {
    const bool marks = plateStatusOf(color.states[plate], port) != PlateStatus::untouched;
    port.written().color.plateStates[plate] = marks ? PlateState::painted : PlateState::unnamed;
    port.out.print("[/Pattern /DeviceGray] cs %F ", 1 - color.tints[plate]);
  });
}

void writeUnderlyingColor(PDPSPrintPortImpl& port, const graphics::PaintRef& paint) {
  require(paint && paint->type == graphics::Paint::constant, err::invalidPattern);
  const auto& constant = static_cast<const graphics::ConstantPaint&>(*paint);
  if (port.job.plates.onHost()) return writeUnderlyingTints(port, constant);
  const OutputColor color = SimplifyConstantPaint(port, constant.space, constant.values);
  port.out.print("[/Pattern ");
  WriteColorSpace(port, color.space);
  port.out.print("] cs\n");
  writeColorValues(port.out, color);
}

/* Writes PostScript that pushes the pattern dictionary. If the job has already defined this PDF pattern in
 * the printer, only a reference to that definition is written. That definition has the default line style
 * and unflattened colors. It is therefore not used if the cell inherits another line style
 * (`hasInitialLineStyle` is false), or if the page is being flattened. */
void WritePatternDict(PDPSPrintPortImpl& port, const PatternPaint& paint, const Matrix& toDevice) {
  const Resource<MadePattern> made = Resource<MadePattern>::ofContainer(originalPaint(paint));
  const auto* prototype = made && made->hasInitialLineStyle
                              ? dynamic_cast<const TilingPatternPrototype*>(&*made->prototype)
                              : nullptr;
  if (prototype && !port.flattening && EmitPSRef(port, prototype->object(), ResKind::pattern)) return;
  /* writeSharedObject defines the pattern once per key object. Prefer the cell of the parsed PDF pattern
   * (`prototype`) as the key: each execution of a form creates a new `paint`, but the prototype stays the
   * same. */
  writeSharedObject(port, prototype ? prototype->cell : paint.parts.cell, ResKind::pattern, [&] {
    WriteTilingPattern(port, paint.parts, toDevice, [&] { paint.parts.cell->PlayDisplayList(port); });
  });
}

/* The scale at which the procedure of a form or glyph will run is not known. */
bool isScaleKnown(const PDPSPrintPortImpl& port) {
  return !port.out.inBody() || port.written().inPatternCell;
}

void setTilingPattern(PDPSPrintPortImpl& port, const PatternPaint& paint, const Matrix& paintToUser) {
  const PatternPaint::Parts& parts = paint.parts;
  Matrix toUser = parts.matrix * paintToUser;
  if (isScaleKnown(port)) toUser = enlargementOf(parts, toUser * port.state().matrix) * toUser;
  if (parts.flags & PatternPaint::uncolored) writeUnderlyingColor(port, parts.underlying);
  WritePatternDict(port, paint, toUser * port.state().matrix);
  MakePattern(port.out, toUser);
}

void setInitialLineStyle(graphics::Port& port) {
  const graphics::LineStyle initial;
  port.SetLineWidth(initial.width);
  port.SetLineCap(initial.cap);
  port.SetLineJoin(initial.join);
  port.SetMiterLimit(initial.miterLimit);
  port.SetLineDash(initial.phase, initial.dashes);
}

/* ---- Shadings ---- */

/* Emulates a shading pattern with a tiling pattern whose single cell covers the visible area. */
void setShadingTile(PDPSPrintPortImpl& port, const graphics::Shading& shading, const Matrix& paintToUser) {
  const Rect box = visibleArea(port);
  const Rect cell = box.empty() ? Rect{0, 0, 1, 1} : box;
  port.out.print("<< /PatternType 1 /PaintType 1 /TilingType 2 /XStep %F /YStep %F\n", 2 * cell.width(),
                 2 * cell.height());
  port.out.print("/BBox [%F %F %F %F]\n/PaintProc ", cell.x0, cell.y0, cell.x1, cell.y1);
  port.writeBody({.isPatternCell = true, .bounds = cell}, [&] {
    port.out.print("pop\n");
    port.Concat(paintToUser);
    paintShading(port, shading, ShadingUse::pattern);
  });
  port.out.print(" bind >> matrix makepattern ");
}

void WriteShadingPattern(PDPSPrintPortImpl& port, const graphics::Shading& shading,
                         const Matrix& paintToUser) {
  if (port.job.plates.onHost()) {
    const PlateStates states = PlateStatesForColorSpace(port, *shading.space);
    for (size_t plate = 0; plate < port.job.plates.size(); ++plate)
      if (plateStatusOf(states[plate], port) == PlateStatus::untouched)
        port.written().color.plateStates[plate] = PlateState::unnamed;
  }
  if (isEmulated(port, shading)) return setShadingTile(port, shading, paintToUser);
  port.out.print("<< /PatternType 2 /Shading ");
  writeShadingOfPattern(port, shading);
  port.out.print(">> dup rssds ");
  MakePattern(port.out, shading.parts.matrix * paintToUser);
}

const Matrix& matrixOf(const graphics::Paint& paint) {
  return paint.type == graphics::Paint::pattern ? static_cast<const PatternPaint&>(paint).parts.matrix
                                                : static_cast<const graphics::Shading&>(paint).parts.matrix;
}

/* Whether printers can paint the pattern. They take hours, or fail, if its matrix moves or skews it by absurd
 * distances. */
bool isForPrinters(const PDPSPrintPortImpl& port, const graphics::Paint& paint, const Matrix& toUser) {
  constexpr double farthest = 2e6; /* in points */
  const Matrix m = matrixOf(paint) * toUser * port.state().matrix;
  return m.inverse() &&
         (!isScaleKnown(port) || std::max({std::fabs(m.a), std::fabs(m.b), std::fabs(m.c), std::fabs(m.d),
                                           std::fabs(m.e), std::fabs(m.f)}) <= farthest);
}

}  // namespace

void EmitPSDef(PDPSPrintPortImpl& port, KelObj tilingPattern) {
  const Resource<TilingPatternPrototype> pattern = TilingPatternPrototype::readDictionary(tilingPattern);
  require(!pattern->bounds.empty(), err::invalidPattern);
  const PageToPrint cell = pageToPrint(port.job, nullptr, PDContentCreate(port.job.doc(), tilingPattern));
  const PatternPaint::Parts parts = {
      .box = pattern->bounds, .xStep = pattern->xStep, .yStep = pattern->yStep, .flags = pattern->flags};
  /* An oversized BBox can be cut safely only after the interpreter has shrunk it around the cell's marks.
   * Raising makes the pages define the pattern themselves. */
  require(boxWithLimitedOverlap(parts) == parts.box, err::invalidPattern);
  WriteTilingPattern(port, parts, pattern->matrix, [&] {
    setInitialLineStyle(port);
    drawForPrinting(cell, *cell.content, port.job.port, parts.box);
  });
}

void SetPatternPaint(PDPSPrintPortImpl& port, const graphics::PaintRef& paint, const Matrix& toUser) {
  PSOutput& out = port.out;
  if (port.trappingProxy && port.trappingState == 0 && paint->type != graphics::Paint::pattern) {
    const Rect& box = port.trappingBounds;
    return out.print("%F %F %F %F ZKTXPHintsProxyShade\n", box.x0, box.y0, box.x1, box.y1);
  }
  /* Fall back to 50% gray for an unusable matrix, and at LanguageLevel 1, which has no patterns. (At that
   * level, a page whose resources list a pattern is rasterized and does not get here.) */
  if (out.level() == 1 || !isForPrinters(port, *paint, toUser)) return out.print("0.5 sg\n");
  if (paint->type == graphics::Paint::pattern)
    setTilingPattern(port, static_cast<const PatternPaint&>(*paint), toUser);
  else
    WriteShadingPattern(port, static_cast<const graphics::Shading&>(*paint), toUser);
  out.print("setpattern\n");
}

}  // namespace tovk
