/* The exported drawing functions. Each wraps its target in a port and calls the shared drawing code. */
#include <cstring>

#include "document/document.h"
#include "graphics/drawing/page_drawing.h"
#include "graphics/drawing/pixel_buffer.h"
#include "graphics/drawing/raster_bands.h"
#include "graphics/resources/form.h"
#include "objects/document.h"
#include "objects/type_tests.h"
#include "support/geometry/fixed.h"

namespace tovk {
namespace {

/* The arguments common to the exported functions that draw to a window. */
struct WindowRequest {
  void* window;
  void* displayContext;
  const BXFixedMatrix* matrix;
  uint32_t flags;
  const BXFixedRect* updateRect;
  BXCancelProc cancel;
  void* cancelData;
  PDOCContext ocContext = nullptr;
};

WindowRequest requestOf(const PDPageDrawParams* p) {
  require(p);
  return {p->window,     p->displayContext,       &p->matrix,  p->flags, &p->updateRect,
          p->cancelProc, p->cancelProcClientData, p->ocContext};
}

void requireExport(PDPage page) { PDDocRequirePerm(checked(page).doc, kPDPermObjDocument, kPDPermOprExport); }

std::optional<graphics::Rect> boundsOf(const BXFixedRect* updateRect) {
  if (!updateRect) return {};
  return toRect(*updateRect).normalized();
}

RunOptions placeOn(const WindowPort& window, const WindowRequest& request) {
  require(request.matrix);
  const graphics::Matrix matrix = toMatrix(*request.matrix);
  window.port()->Concat(matrix);
  return {.port = window.port(),
          .flags = request.flags,
          .bounds = boundsOf(request.updateRect),
          .scale = std::fabs(matrix.d != 0 ? matrix.d : matrix.b),
          .callbacks = {.cancelProc = request.cancel, .cancelData = request.cancelData},
          .ocContext = request.ocContext};
}

void PDPageDrawContentsPlacedCore(PDPage page, const WindowRequest& request) {
  PDPageCheckValid(page);
  const WindowPort window(request.window, request.displayContext);
  PDPageDrawContentsCore(page, placeOn(window, request));
}

void PDDrawKelObjRender(KelObj object, qel::RasterPort& port, RunOptions options) {
  const auto doc = static_cast<PDDoc>(KelDocGetPDDoc(KelObjGetDoc(object)));
  require(doc, err::noSuchDocument);
  const DocHold openDocument(doc); /* the client may close it in the cancel callback */
  const CompiledContentRef content = PDContentCreate(doc, object);
  if (!isNull(entryOf(object, atoms::BBox))) content->box = rectEntry(object);
  options.flags = 0;
  options.reportErrors = false;
  options.mustFinish = true;
  drawInBands(port, content->box & options.bounds.value_or(unboundedRect),
              content->IPHasTransparencyCached(0),
              [&](const graphics::IntRect&, const graphics::Rect& bounds) {
                options.bounds = bounds;
                return !PDContentDraw(*content, options).interrupted;
              });
  checkPortError(doc, options);
}

void PDDrawKelObjCore(KelObj object, const WindowRequest& request) {
  require(isDictOrStream(object));
  const WindowPort window(request.window, request.displayContext);
  PDDrawKelObjRender(object, *window.port(), placeOn(window, request));
}

/* Computes the bounds and row size of the pixel buffer for a client's rectangle. The buffer's address is
 * not set. */
PixelMemory memoryLayout(const BXFixedRect& destRect, BXAtom colorSpace, int32_t bits) {
  const graphics::Rect rect = toRect(destRect).normalized();
  const graphics::IntRect bounds = {graphics::pixelBelow(rect.x0 + 0.5), graphics::pixelBelow(rect.y0),
                                    graphics::pixelBelow(rect.x1 + 0.5), graphics::pixelAbove(rect.y1)};
  const bool gray = colorSpace == atoms::DeviceGray;
  require(!bounds.empty() && (gray || colorSpace == atoms::DeviceRGB || colorSpace == atoms::DeviceCMYK));
  require(bits == 8 || (gray && bits == 1));
  const size_t components = gray ? 1 : colorSpace == atoms::DeviceRGB ? 3 : 4;
  const size_t rowBytes = (components * bits * bounds.width() + 31) / 32 * 4;
  require(rowBytes * bounds.height() <= INT32_MAX);
  const auto family = gray              ? qel::ColorSpace::gray
                      : components == 3 ? qel::ColorSpace::rgb
                                        : qel::ColorSpace::cmyk;
  return {nullptr, bounds, rowBytes, family, bits};
}

uint32_t antialiasLevelOf(uint32_t smoothFlags) {
  return (smoothFlags & (kPDSmoothText | kPDSmoothLineArt)) |
         (smoothFlags & kPDSmoothImages ? kPDAntialiasImages : 0);
}

}  // namespace

/* Has C linkage because plug-ins call it through a function table. */
extern "C" int32_t PDPageDrawContentsToMemoryCore(PDPage page, uint32_t flags, const BXFixedMatrix* matrix,
                                                  const FloatRect* updateRect, uint32_t smoothFlags,
                                                  BXAtom colorSpace, int32_t bitsPerComponent,
                                                  const BXFixedRect* destRect, void* buffer,
                                                  int32_t bufferSize, BXCancelProc cancel, void* cancelData) {
  return edge([&] {
    require(matrix && destRect);
    requireExport(page);
    PixelMemory memory = memoryLayout(*destRect, colorSpace, bitsPerComponent);
    const auto size = static_cast<int32_t>(memory.rowBytes * memory.bounds.height());
    if (!buffer) return size;
    require(bufferSize >= size);
    memory.pixels = buffer;
    RunOptions options = {.port = newMemoryPort(memory),
                          .flags = flags,
                          .antialiasLevel = antialiasLevelOf(smoothFlags),
                          .callbacks = {.cancelProc = cancel, .cancelData = cancelData},
                          .mustFinish = true};
    require(static_cast<bool>(options.port), err::noRasterizerPort);
    options.port->Concat(toMatrix(*matrix));
    if (updateRect && toRect(*updateRect) != graphics::Rect{})
      options.bounds = toRect(*updateRect).normalized();
    PDPageDrawContentsCore(page, options);
    return size;
  });
}

/* For plug-ins. Works like PDPageDrawContentsPlacedEx, but does not check permissions. The last four
 * arguments become the RunOptions fields of the same names; the two display lists may be null. */
extern "C" void PDPageDrawContentsAndAnnots(PDPage page, void* port, const PDDrawProcs* drawProcs,
                                            BXFixed scale, uint32_t flags, const BXFixedRect* updateRect,
                                            BXCancelProc cancel, void* cancelData, PDOCContext ocContext,
                                            uint32_t pageWidth, uint32_t pageHeight, void* contentsList,
                                            void* fixedPrintList) {
  edge([&] {
    PDPageDrawContentsCore(page, {.port = static_cast<graphics::Port*>(port),
                                  .flags = flags,
                                  .bounds = boundsOf(updateRect),
                                  .scale = BXFixedToDouble(scale),
                                  .callbacks = {.cancelProc = cancel, .cancelData = cancelData},
                                  .ocContext = ocContext,
                                  .drawProcs = drawProcs,
                                  .pageWidth = pageWidth,
                                  .pageHeight = pageHeight,
                                  .contentsList = static_cast<qel::DisplayListPort*>(contentsList),
                                  .fixedPrintList = static_cast<qel::DisplayListPort*>(fixedPrintList)});
  });
}

}  // namespace tovk

using namespace tovk;

void PDPageDrawContentsToWindow(PDPage page, void* window, void* displayContext, BXBool unused,
                                const BXFixedMatrix* matrix, const BXFixedRect* updateRect,
                                BXCancelProc cancel, void* cancelData) {
  PDPageDrawContentsToWindowEx(page, window, displayContext, unused, matrix,
                               kPDDrawBackground | kPDDrawAnnotations, updateRect, cancel, cancelData);
}

void PDPageDrawContentsPlacedToWindow(PDPage page, void* window, void* displayContext, BXBool unused,
                                      const BXFixedMatrix* matrix, const BXFixedRect* updateRect,
                                      BXCancelProc cancel, void* cancelData) {
  edge([&] {
    requireExport(page);
    PDPageDrawContentsToWindow(page, window, displayContext, unused, matrix, updateRect, cancel, cancelData);
  });
}

void PDPageDrawContentsToWindowEx(PDPage page, void* window, void* displayContext, BXBool,
                                  const BXFixedMatrix* matrix, uint32_t flags, const BXFixedRect* updateRect,
                                  BXCancelProc cancel, void* cancelData) {
  edge([&] {
    PDPageDrawContentsPlacedCore(page,
                                 {window, displayContext, matrix, flags, updateRect, cancel, cancelData});
  });
}

void PDPageDrawContentsWithParams(PDPage page, const PDPageDrawParams* params) {
  edge([&] { PDPageDrawContentsPlacedCore(page, requestOf(params)); });
}

void PDPageDrawContentsPlacedWithParams(PDPage page, const PDPageDrawParams* params) {
  edge([&] {
    requireExport(page);
    PDPageDrawContentsWithParams(page, params);
  });
}

void PDDrawKelObjToWindow(KelObj object, void* window, void* displayContext, BXBool,
                          const BXFixedMatrix* matrix, const BXFixedRect* updateRect, BXCancelProc cancel,
                          void* cancelData) {
  edge(
      [&] { PDDrawKelObjCore(object, {window, displayContext, matrix, 0, updateRect, cancel, cancelData}); });
}

void PDDrawKelObjWithParams(KelObj object, const PDPageDrawParams* params) {
  edge([&] { PDDrawKelObjCore(object, requestOf(params)); });
}

BXBool PDPageGetPalette(PDPage, void* displayContext, uint8_t palette[768]) {
  const PDPixelBuffer* buffer = pixelBufferOf(displayContext);
  if (!palette || !buffer || buffer->format != kPDPixelsIndexed) return false;
  std::memset(palette, 255, 768);
  std::memcpy(palette, buffer->palette, static_cast<size_t>(buffer->paletteCount) * 3);
  return true;
}

int32_t PDPageDrawContentsToMemory(PDPage page, uint32_t flags, const BXFixedMatrix* matrix,
                                   const FloatRect* updateRect, uint32_t smoothFlags, BXAtom colorSpace,
                                   int32_t bitsPerComponent, const BXFixedRect* destRect, void* buffer,
                                   int32_t bufferSize, BXCancelProc cancel, void* cancelData) {
  return PDPageDrawContentsToMemoryCore(page, flags, matrix, updateRect, smoothFlags, colorSpace,
                                        bitsPerComponent, destRect, buffer, bufferSize, cancel, cancelData);
}

void PDPageDrawContentsPlaced(PDPage page, void* port, const PDDrawProcs* drawProcs, BXFixed scale,
                              uint32_t flags, const BXFixedRect* updateRect, BXCancelProc cancel,
                              void* cancelData) {
  PDPageDrawContentsPlacedEx(page, port, drawProcs, scale, flags | kPDDrawPlaced, updateRect, cancel,
                             cancelData, nullptr);
}

void PDPageDrawContentsPlacedEx(PDPage page, void* port, const PDDrawProcs* drawProcs, BXFixed scale,
                                uint32_t flags, const BXFixedRect* updateRect, BXCancelProc cancel,
                                void* cancelData, PDOCContext ocContext) {
  edge([&] {
    requireExport(page);
    PDPageDrawContentsAndAnnots(page, port, drawProcs, scale, flags, updateRect, cancel, cancelData,
                                ocContext, 0, 0, nullptr, nullptr);
  });
}
