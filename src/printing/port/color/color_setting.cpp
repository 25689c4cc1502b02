#include "printing/port/color/color_setting.h"

#include "printing/port/color/color_spaces.h"
#include "printing/port/color/patterns.h"
#include "printing/port/print_port.h"
#include "printing/port/shadings/shadings.h"

namespace tovk {
namespace {

using graphics::ColorSpaceRef;
using graphics::ConstantPaint;
using Space = graphics::ColorSpace;

/* Whether overprint mode 1, which PostScript lacks, must be emulated. The procset's `nzopmsc` emulates it
 * by setting a color space that has only the nonzero CMYK components. */
bool skipsZeroInks(const PDPSPrintPortImpl& port) {
  return port.out.level() >= 3 && port.state().overprint && port.state().overprintMode == 1;
}

bool isDeviceCMYK(const Space& space) { return space.family == Space::cmyk && !space.profile; }

void WriteColor(PDPSPrintPortImpl& port, const ConstantPaint& paint) {
  OutputColor color = SimplifyConstantPaint(port, paint.space, paint.values);
  const std::vector<float>& values = color.values;
  PSOutput& out = port.out;
  if (isDeviceCMYK(*paint.space) && isDeviceCMYK(*color.space) && skipsZeroInks(port)) {
    out.print("%F %F %F %F nzopmsc\n", values[0], values[1], values[2], values[3]);
    port.written().color = {.withNzopmsc = true};
    return;
  }
  const ColorSpaceRef before = port.written().color.space;
  const bool sameSpace = before && ColorSpaceEqual(*before, *color.space);
  if (sameSpace && values == port.written().color.values) return;
  /* At LanguageLevel 1 the color space is always written again, because `gsave` does not save it there. */
  if (!sameSpace || out.level() == 1) {
    WriteColorSpace(port, color.space);
    out.write("cs ");
  }
  writeColorValues(out, color);
  out.print("sc\n");
  port.written().color = {.space = color.space, .values = std::move(color.values)};
}

void WritePlateColors(PDPSPrintPortImpl& port, const ConstantPaint& paint) {
  const PlateColor color = splitIntoPlates(port, paint.space, paint.values);
  forEachPlate(port.job, [&](size_t plate) {
    if (color.states[plate] != PlateState::unnamed) port.out.print("%F sg\n", 1 - color.tints[plate]);
  });
  port.written().color = {.plateStates = color.states};
}

/* Writes the tints for a DeviceN space with None colorants. Such a space is sent in two versions, with and
 * without None; a printer that has all the real colorants uses the one without. So two lists of tints are
 * written, with PostScript that chooses between them by testing for those colorants. */
void WriteKnownColorantValues(PSOutput& out, const OutputColor& color) {
  writeKnownColorantsTest(out, *color.space);
  out.print("{ ");
  for (size_t c = 0; c < color.values.size(); ++c)
    if (!isNoneColorant(color.space->colorants[c])) out.print("%F ", color.values[c]);
  out.print("}{ ");
  for (const float value : color.values) out.print("%F ", value);
  out.print("} ifelse ");
}

/* Sets black in place of a paint that PostScript cannot express. */
void PSWriteGrayBlack(PDPSPrintPortImpl& port) {
  port.out.print("0 sg\n");
  port.job.colors.MarkProcessPlate(atoms::Black);
  port.written().color = {};
  port.written().color.plateStates.fill(PlateState::painted);
}

bool printerHas(const PDPSPrintPortImpl& port, const graphics::PaintRef& paint) {
  const PaintRecord& record = port.written().color;
  if (record.paint != paint) return false;
  if (paint->type != graphics::Paint::constant) {
    /* Return false, so that the paint is written again, in two cases besides a changed matrix. In
     * host-based separation, the plates that a pattern marks depend on the current overprint setting. For
     * a shading, the pattern that emulates it depends on the current clip and overprint setting. */
    return !port.job.plates.onHost() && record.matrix == port.state().colorMatrix && !isShading(paint);
  }
  return port.job.plates.onHost() ||
         record.withNzopmsc == (isDeviceCMYK(*paint->space) && skipsZeroInks(port));
}

/* Makes `paint` the printer's current color, and records that in `port.written()`. */
void SetPaintRecord(PDPSPrintPortImpl& port, const graphics::PaintRef& paint) {
  using graphics::Paint;
  if (paint->type == Paint::constant) {
    const auto& constant = static_cast<const ConstantPaint&>(*paint);
    if (port.job.plates.onHost())
      WritePlateColors(port, constant);
    else
      WriteColor(port, constant);
  } else if (paint->type == Paint::pattern || isShading(paint)) {
    port.written().color = {};
    port.written().color.plateStates.fill(PlateState::painted);
    SetPatternPaint(port, paint, port.toUser(port.state().colorMatrix));
  } else {
    PSWriteGrayBlack(port);
  }
  port.written().color.paint = paint;
  port.written().color.matrix = port.state().colorMatrix;
}

}  // namespace

void prepareColorsOf(PDPSPrintPortImpl& port, const Space* space) {
  if (port.state().intent) port.WriteRenderIntent(*port.state().intent);
  if (space && !port.job.plates.onHost()) EmitPendingBGAndUCR(port, *space);
}

OutputColor SimplifyConstantPaint(PDPSPrintPortImpl& port, ColorSpaceRef space, std::vector<float> values) {
  if (!space->isProcess()) space = withDefaultProfile(port, space);
  if (space->family == Space::indexed) {
    values = lookUpColor(*space, values[0]);
    space = ColorSpaceRef(space->base);
  }
  const OutputColorSpace output = ChooseOutputColorSpace(port, space);
  if (output.convert)
    values = graphics::ConvertOneColor(space, output.convSpace, values, port.colorOptions());
  values.resize(static_cast<size_t>(output.writeSpace->NumColorComponents()));
  port.job.colors.MarkPlatesUsedByColorSpace(*output.writeSpace, values);
  return {output.writeSpace, std::move(values)};
}

void writeColorValues(PSOutput& out, const OutputColor& color) {
  if (HasNoneColorant(*color.space)) return WriteKnownColorantValues(out, color);
  for (const float value : color.values) out.print("%F ", value);
}

void selectColor(PDPSPrintPortImpl& port) {
  const graphics::PaintRef paint = port.state().color;
  if (!paint || port.written().colorForbidden) return;
  prepareColorsOf(port, paint->space.get());
  if (!printerHas(port, paint)) SetPaintRecord(port, paint);
}

void SetColorSpaceForImage(PDPSPrintPortImpl& port, const ColorSpaceRef& space) {
  prepareColorsOf(port, space.get());
  port.job.colors.MarkPlatesUsedByColorSpace(*space);
  WriteColorSpace(port, space);
  port.out.print("cs\n");
  port.written().color = {};
}

std::vector<float> lookUpColor(const Space& indexed, float index) {
  const int entry =
      index > 0 ? static_cast<int>(std::min(index, static_cast<float>(indexed.entries - 1))) : 0;
  std::vector<float> values;
  for (int c = 0; c < indexed.base->NumColorComponents(); ++c) {
    const graphics::Interval range = indexed.base->GetRange(c);
    const uint8_t byte = indexed.table[static_cast<size_t>(entry * indexed.bytesPerEntry + c)];
    values.push_back(range.low + byte * (range.high - range.low) / 255);
  }
  return values;
}

}  // namespace tovk
