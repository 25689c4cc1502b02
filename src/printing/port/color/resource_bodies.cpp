/* Writes the PostScript values of PDF resources (color spaces, forms, functions and so on) that the job
 * defines once in the printer and later refers to by name. */
#include "graphics/color/color_space.h"
#include "graphics/resources/form.h"
#include "graphics/resources/halftone.h"
#include "graphics/resources/shading.h"
#include "objects/type_tests.h"
#include "printing/pages/page.h"
#include "printing/port/color/color_spaces.h"
#include "printing/port/color/halftones.h"
#include "printing/port/color/patterns.h"
#include "printing/port/functions/functions.h"
#include "printing/port/print_port.h"
#include "printing/port/resources.h"
#include "printing/port/shadings/shadings.h"

namespace tovk {
namespace {

bool writeColorSpaceResource(PDPSPrintPortImpl& port, KelObj object) {
  const Resource<ColorSpace> resource(object);
  const graphics::ColorSpaceRef& space = resource->space;
  if (!space || resource->isDevice() || space->family == graphics::ColorSpace::indexed) return false;
  const OutputColorSpace output = ChooseOutputColorSpace(port, space);
  if (output.convert || output.writeSpace != space) return false;
  WriteColorSpaceBody(port, space);
  return true;
}

bool writeHalftoneResource(PDPSPrintPortImpl& port, KelObj object) {
  const Resource<Halftone> resource(object);
  if (!isReusable(*resource->halftone)) return false;
  WriteHalftoneInline(port, resource->halftone);
  return true;
}

bool writeShadingResource(PDPSPrintPortImpl& port, KelObj object) {
  const Resource<ShadingDict> resource(object);
  if (isEmulated(port, *resource->paint)) return false;
  WriteShadingDict(port, *resource->paint, ShadingUse::fill);
  return true;
}

/* Writes the form's XUID, if it has a valid one, so that the printer can cache the rendered form. */
void writeUniqueID(PSOutput& out, KelObj form) {
  constexpr size_t mostNumbers = 16;
  Vector<int32_t> numbers;
  for (const KelObj element : elementsOf(entryOf(form, atomFromText("XUID")))) {
    if (!asInteger(element) || numbers.size() == mostNumbers) return;
    numbers.push_back(*asInteger(element));
  }
  if (numbers.empty()) return;
  out.print("/XUID [");
  for (const int32_t number : numbers) out.print("%d ", number);
  out.print("]\n");
}

/* Writes a form dictionary. Returns false for a form that must be drawn inline: one that uses resources or
 * the font of its caller, needs OPI comments around it, has a singular matrix, or is too long. */
bool WriteFormDict(PDPSPrintPortImpl& port, KelObj object) {
  constexpr size_t longestProcedure = 60000; /* in tokens; PostScript allows 65535 */
  const Resource<Form> form(object);
  if (isNull(dictOf(object, atoms::Resources)) || !isNull(entryOf(object, atoms::OPI)) ||
      !form->matrix.inverse())
    return false;
  PrintJob& job = port.job;
  const graphics::Rect& box = form->bounds;
  job.out.print("<< /FormType 1\n");
  writeUniqueID(job.out, object);
  job.out.print("/BBox [%F %F %F %F]\n/Matrix ", box.x0, box.y0, box.x1, box.y1);
  PSWriteMatrix(job.out, form->matrix);
  job.out.print("\n/PaintProc ");
  const PageToPrint page = pageToPrint(job, nullptr, PDContentCreate(job.doc(), object));
  const size_t tokensBefore = job.out.tokens();
  bool isComplete = false; /* without its caller */
  port.writeBody({.toDevice = form->matrix, .bounds = box}, [&] {
    job.out.print("pop\n");
    isComplete = drawForPrinting(page, *page.content, job.port, box);
  });
  job.out.print(" bind >>\n");
  return isComplete && job.out.tokens() - tokensBefore <= longestProcedure;
}

}  // namespace

bool WriteResourceBody(PDPSPrintPortImpl& port, KelObj object, ResKind kind) {
  switch (kind) {
    case ResKind::colorSpace: return writeColorSpaceResource(port, object);
    case ResKind::halftone: return writeHalftoneResource(port, object);
    case ResKind::shading: return writeShadingResource(port, object);
    case ResKind::pattern: EmitPSDef(port, object); return true;
    case ResKind::form: return WriteFormDict(port, object);
    case ResKind::shadingFunction:
    case ResKind::blackGeneration:
    case ResKind::function:
    case ResKind::spotFunction:
    case ResKind::tintTransform:
    case ResKind::transferFunction:
    case ResKind::undercolorRemoval:
      WritePSInline(port, Resource<Function>(object)->function, kind);
      return true;
    default: return false;
  }
}

}  // namespace tovk
