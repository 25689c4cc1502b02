/* Print jobs. The first byte chooses the settings. The rest is a page: its entries, a line "stream", its
 * content. Behind each line "obj" follows another stream in the same form; they are the objects from 4 on. */
#include "tovk/pd/printing.h"
#include <algorithm>

#include "../tests/document/pdf.h"
#include "decode.h"
#include "support/streams/kinds.h"

using namespace tovk;

namespace {

constexpr int lastObject = 9;

PrintParamsRec settingsOf(uint8_t bits) {
  PrintParamsRec params = PRINT_PARAMS_DEFAULTS;
  params.annotMode = kPDPrintAllAnnots;
  params.psLevel = std::max(bits & 3, 1);
  params.separationsEPS = (bits & 3) == 0;
  params.binaryOK = bits >> 2 & 1;
  params.emitHalftones = params.collectResources = bits >> 3 & 1;
  params.trappingHints = bits >> 4 & 1;
  params.simulateOverprint = bits >> 5 & 1;
  params.useVMPerPage = bits >> 6 & 1;
  params.printerMarks = bits >> 7 ? 0x3F : 0;
  return params;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  startLibrary();
  std::string_view input(reinterpret_cast<const char*>(data) + 1, size - 1);
  const std::string entries(takeUpTo(input, "\nstream\n"));
  std::map<int, std::string> objects = {
      {1, "<</Type/Catalog/Pages<</Type/Pages/Count 1/Kids[2 0 R]>>>>"},
      {2, "<</Type/Page" + entries + "/MediaBox[0 0 48 48]/Contents 3 0 R>>"},
      {3, streamOf("", takeUpTo(input, "\nobj\n"))}};
  for (int number = 4; number <= lastObject; ++number) {
    std::string_view stream = takeUpTo(input, "\nobj\n");
    const std::string_view dict = takeUpTo(stream, "\nstream\n");
    objects[number] = streamOf(dict, stream);
  }
  ignoreErrors([&] {
    PrintParamsRec params = settingsOf(data[0]);
    Vector<uint8_t> job;
    const IOStm stream = BXVectorWriteStmNew(job);
    TOVKPrintParamsRec print = {
        .size = sizeof print, .printToFile = 1, .params = &params, .outStream = stream.get()};
    TOVKPrintDoc(TestDoc(objects), &print);
    if (!params.binaryOK && std::any_of(job.begin(), job.end(), [](uint8_t byte) { return byte > 127; }))
      std::abort();
  });
  return 0;
}
