/* The first page of a file is compiled and run in every way: drawn small, drawn through its inks, recorded,
 * measured, and read for its text. */
#include "graphics/drawing/page_run.h"
#include "open_document.h"

using namespace tovk;

static void draw(PDPage page, uint32_t flags) {
  constexpr int side = 48;
  uint8_t pixels[side * side * 3] = {};
  PDPixelBuffer buffer = {sizeof buffer, pixels, side, side, side * 3, kPDPixelsRGB};
  const BXFixedMatrix matrix = {0x8000, 0, 0, -0x8000, 0, side << 16};
  PDPageDrawContentsToWindowEx(page, &buffer, nullptr, false, &matrix, flags, nullptr, nullptr, nullptr);
}

static void runPage(PDDoc doc) {
  const AcquiredPDPage page(doc, 0);
  draw(page, kPDDrawBackground | kPDDrawAnnotations);
  draw(page, kPDDrawForPrinting | kPDDrawOverprintPreview);
  PDPageRunContentsAndAnnots(page, {.port = QELNewDisplayListPort(), .flags = kPDDrawAnnotations});
  BXFixedRect box;
  PDPageGetBBoxWithAnnots(page, &box);
  PDPageParseContentsAndAnnotAppearances(
      page, {.textProc = [](IPMachine&, const TextItem&, void*) { return true; },
             .monitorProc = [](IPMachine&, const MonitorEvent&, void*) { return true; }});
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  startLibrary();
  PDPrefSetAntialiasLevel(kPDAntialiasAll);
  withDocument(data, size, runPage);
  return 0;
}
