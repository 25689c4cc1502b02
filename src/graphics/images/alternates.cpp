/* Chooses between an image and its Alternates. A plug-in can replace the choice; the PDImageSel functions
 * let it inspect and adjust the drawing that is under way. */
#include "frame/bindings/qel.h"
#include "frame/built_in_tables.h"
#include "graphics/interpreter/machine.h"
#include "objects/type_tests.h"
#include "tovk/pd/alternate_images.h"

namespace tovk {
namespace {

/* The library's own choice for printing: returns the alternate image marked DefaultForPrinting, or the null
 * object. The first malformed entry ends the search. */
KelObj PDImageSelectAlternateDefault(KelObj image) {
  for (const KelObj alternate : elementsOf(entryOf(image, atoms::Alternates))) {
    if (!isDict(alternate)) break;
    const KelObj isDefault = KelDictGet(alternate, atoms::DefaultForPrinting);
    if (isNull(isDefault) || asBoolean(isDefault) == false) continue;
    const KelObj stream = KelDictGet(alternate, atoms::Image);
    const bool sound =
        isBoolean(isDefault) && isStream(stream) && nameOf(stream, atoms::Subtype) != BXAtomNull;
    return sound ? stream : kelNullObj;
  }
  return kelNullObj;
}

IPMachine& machineOf(void* context) {
  require(context != nullptr);
  return *static_cast<IPMachine*>(context);
}

}  // namespace

}  // namespace tovk

using namespace tovk;

KelObj PDImageSelectAlternateImpl(KelObj image, BXBool printing, uint32_t, BXBool* baseUsed, void*) {
  return edge([&] {
    const KelObj alternate = printing ? PDImageSelectAlternateDefault(image) : kelNullObj;
    if (baseUsed) *baseUsed = isNull(alternate);
    return isNull(alternate) ? image : alternate;
  });
}

KelObj PDImageSelectAlternate(KelObj image, BXBool printing, uint32_t ticks, BXBool* baseUsed,
                              void* context) {
  return edge([&] {
    return replaceable(PDModelSelector::selectAlternateImage, PDImageSelectAlternateImpl)(
        image, printing, ticks, baseUsed, context);
  });
}

void PDImageSelGetGeoAttr(void* context, BXFixedRect* clipBounds, BXFixedMatrix* matrix,
                          BXFixedMatrix* deviceMatrix) {
  edge([&] {
    const IPMachine& machine = machineOf(context);
    require(clipBounds && matrix && deviceMatrix);
    *matrix = toFixedMatrix(machine.state().ctm);
    *clipBounds = toFixedRect(machine.state().userClipBounds());
    if (!machine.drawingContext.port)
      *deviceMatrix = *matrix;
    else if (const qel::DrawingState* state = machine.port().drawingState())
      *deviceMatrix = toFixedMatrix(state->matrix);
  });
}

void PDImageSelGetDeviceAttr(void* context, BXBool* isValid, uint32_t* bitsPerPixel, BXAtom* device) {
  edge([&] {
    const IPMachine& machine = machineOf(context);
    require(isValid && bitsPerPixel && device);
    const bool isPlain = machine.port().GetPortType() == qel::Port::plainPrinter;
    *device = atomFromText(!machine.settings.printing ? "Display"
                           : isPlain                  ? "nonPostScriptPrinter"
                                                      : "PostScript");
    *bitsPerPixel = 0;
    if (const auto raster = QELPortAs<qel::RasterPort>(machine.drawingContext.port))
      for (size_t index = 0; const CQELImage image = raster->GetImage(index); ++index)
        *bitsPerPixel = std::max(*bitsPerPixel, static_cast<uint32_t>(image->parts.bitsPerPixel));
    *isValid = true;
  });
}

void PDImageSelAdjustMatrix(void* context, BXFixedMatrix matrix) {
  edge([&] {
    IPMachine& machine = machineOf(context);
    const std::optional<qel::Matrix> back = machine.state().ctm.inverse();
    if (back && !machine.settings.printing) machine.IPMachineConcat(toMatrix(matrix) * *back);
  });
}
