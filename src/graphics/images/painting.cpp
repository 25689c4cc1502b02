/* How the machine paints an image: it becomes the port's color or mask, and the unit square is filled. */
#include "document/preferences.h"
#include "graphics/images/image_xobject.h"
#include "graphics/images/inline_image.h"
#include "graphics/interpreter/machine.h"
#include "graphics/interpreter/printer_groups.h"
#include "objects/type_tests.h"
#include "platform/graphics/limits.h"
#include "tovk/pd/alternate_images.h"

namespace tovk {
namespace {

using qel::Port;

constexpr qel::Rect unitSquare = {0, 0, 1, 1};
constexpr uint64_t largeImageBytes = 0x20000;
constexpr float placeholderBlack = 0, placeholderGray = 0.5;

void fill(Port& port, const qel::Rect& rect) {
  port.NewPath();
  port.Rectangle(rect.x0, rect.y0, rect.x1, rect.y1);
  port.Fill();
}

void DrawImagePlaceholder(IPMachine& machine, float gray) {
  machine.SendFillColor(false);
  const SavedState saved(machine);
  machine.SendDeviceColor({&gray, 1}, atoms::DeviceGray);
  machine.port().SetTransfer({});
  fill(machine.port(), unitSquare);
}

/* Fills an image rotated by 90 degrees in strips. Otherwise a banding printer driver would decode the
 * whole image again for each band. */
void fillInStrips(Port& port, const ImageGeometry& geometry) {
  constexpr double stripBytes = 0x60000;
  constexpr int mostStrips = 100;
  const qel::DrawingState* state = port.drawingState();
  const bool onItsSide = state && state->matrix.a == 0 && state->matrix.d == 0;
  const int strips =
      onItsSide ? std::min(saturate<int>(std::ceil(geometry.dataLength / stripBytes)), mostStrips) : 1;
  for (int i = strips; i > 0; --i) fill(port, {0, double(i - 1) / strips, 1, double(i) / strips});
}

/* Installs the image on the port and fills the unit square. The state of the port is left as it was. */
void fillWithImage(IPMachine& machine, const Image& image) {
  Port& port = machine.port();
  const bool alphaIsShape = machine.state().alphaIsShape;
  /* A port has only one mask. When both a soft mask and the image's stencil mask apply, the soft mask is
   * applied to an enclosing group. */
  const auto* colorImage = dynamic_cast<const ColorImageXObject*>(&image);
  const bool hasTwoMasks = machine.state().softMask && (image.imageMask || (colorImage && colorImage->mask));
  if (hasTwoMasks)
    port.StartTransparencyGroup(unitSquare, {}, false, false);
  else
    port.GSave();
  const auto restore = onExit([&] {
    if (hasTwoMasks) {
      port.EndTransparencyGroup();
    } else {
      port.GRestore();
    }
  });

  if (image.intent) port.SetRenderIntent(*image.intent);
  image.SetOnPort((alphaIsShape ? qel::ImagePaint::alphaIsShape : 0) |
                      (image.interpolate ? qel::ImagePaint::interpolate : 0),
                  alphaIsShape, port);
  if (image.image->IsVirtual() && machine.settings.printing && port.GetPortType() == Port::plainPrinter)
    fillInStrips(port, image.geometry);
  else
    fill(port, unitSquare);
}

void PaintImage(IPMachine& machine, const Image& image) {
  if (machine.state().colorIgnored && !image.imageMask) return;
  machine.SendFillColor(image.imageMask);

  Vector<KelImageProducer*> producers;
  image.listProducers(producers);
  Vector<ImageReader> readers(producers.size());
  for (size_t n = 0; n < producers.size(); ++n)
    readers[n] = {[&machine] { return machine.CheckCancel(); },
                  std::exchange(producers[n]->reader, &readers[n])};
  /* A display list may call the producers after this machine is destroyed. */
  const auto leave = onExit([&] {
    for (size_t n = producers.size(); n-- > 0;) producers[n]->reader = readers[n].outer;
  });
  fillWithImage(machine, image);

  for (const ImageReader& reader : readers)
    require(reader.lastError == 0 || isDamage(reader.lastError), reader.lastError);
  require(!machine.port().HasError(), err::drawingFailed);
  for (const ImageReader& reader : readers) {
    machine.lacksImage |= reader.lastError == err::tooComplex;
    if (reader.lastError) machine.ReportError(reader.lastError);
  }
}

/* Paints with edge anti-aliasing turned off, because anti-aliased edges leave seams between adjacent
 * images. */
void paintWithHardEdges(IPMachine& machine, const Image& image) {
  Port& port = machine.port();
  const bool smooths = port.PortOptions(Port::OptionsChange::read, 0) & Port::smoothLines;
  if (smooths) port.PortOptions(Port::OptionsChange::turnOff, Port::smoothLines);
  const auto restore = onExit([&] {
    if (smooths) port.PortOptions(Port::OptionsChange::turnOn, Port::smoothLines);
  });
  PaintImage(machine, image);
}

void DrawImage(IPMachine& machine, const Image& image) {
  const bool printing = machine.settings.printing;
  if (machine.drawingContext.imagePlaceholders) return DrawImagePlaceholder(machine, placeholderBlack);
  if (!printing && image.GetDataLength() > largeImageBytes && !PDPrefGetLargeImages())
    return DrawImagePlaceholder(machine, placeholderGray);

  if (image.colorSpace && image.colorSpace->space && image.colorSpace->space->tint) {
    constexpr int mostSteps = graphics::limits::imageStepsPerPixel;
    /* A single component is converted through a table. */
    const bool hasTable = image.colorSpace->space->NumColorComponents() == 1;
    const double samples = hasTable ? 256 : 1.0 * image.geometry.width * image.geometry.height;
    machine.charge(cost::ofSampleStep * samples * std::min(image.colorSpace->space->tint->cost(), mostSteps));
  }

  const OPIScope opi(machine, image.streamObject, PrinterGroup::opiImage);
  paintWithHardEdges(machine, image);
}

}  // namespace

void IPMachine::DoImageXObject(KelObj stream) {
  BXBool baseUsed = true;
  if (!callbacks.textProc && !callbacks.monitorProc)
    stream = PDImageSelectAlternate(stream, settings.printing, 0, &baseUsed, this);
  if (isNull(stream)) return ReportError(err::xObjectNotFound, "");
  DrawImage(*this, *Resource<ImageXObject>(stream));
}

void IPMachine::DrawInlineImage(InlineImageRecord& record) {
  if (!record.image) {
    const KelObj space = inlineImageEntry(record.dict, atoms::ColorSpace);
    const bool isNamed = isName(space) && inlineDeviceSpace(space) == BXAtomNull;
    record.image = InlineImageCreate(
        record.dict, isNamed ? IPMachineLookupResource(atoms::ColorSpace, space) : kelNullObj, record.data);
  }
  DrawImage(*this, *record.image);
}

}  // namespace tovk
