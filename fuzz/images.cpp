/* Images as page content paints them. The input is the page's content, then up to three image XObjects, each
 * behind a line "obj": its dictionary entries, a line "stream", its data. They are objects 5 to 7; /I is the
 * first. */
#include "../tests/document/pdf.h"
#include "decode.h"
#include "graphics/color/color_space.h"
#include "graphics/interpreter/machine.h"

using namespace tovk;

namespace {

void draw(KelObj page, const qel::IntRect& part) {
  const CQELImage pixels =
      QELNewImage({.space = deviceColorSpace(3)->space, .bounds = part, .bitsPerPixel = 24});
  IPMachine machine(IPParser::make(page), DrawingContext(QELNewImagePort(pixels)));
  machine.callbacks.errorProc = [](void*, BXErrorCode, const char*) {};
  machine.Draw();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  startLibrary();
  std::string_view input(reinterpret_cast<const char*>(data), size);
  std::map<int, std::string> objects = {
      {1, "<</Type/Catalog/Pages 2 0 R>>"},
      {2, "<</Type/Pages/Count 1/Kids[3 0 R]>>"},
      {3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 48 48]/Contents 4 0 R/Resources<</XObject<</I 5 0 R>>>>>>"},
      {4, streamOf("", takeUpTo(input, "\nobj\n"))}};
  for (int number = 5; number <= 7; ++number) {
    std::string_view image = takeUpTo(input, "\nobj\n");
    const std::string_view entries = takeUpTo(image, "\nstream\n");
    objects[number] = streamOf("/Subtype/Image" + std::string(entries), image);
  }
  ignoreErrors([&] {
    const TestDoc doc(objects);
    const KelObj page = KelDocGetObjByID(PDDocGetKelDoc(doc), 3);
    draw(page, {0, 0, 48, 48});
    draw(page, {20, 5, 31, 9}); /* from the cache */
  });
  return 0;
}
