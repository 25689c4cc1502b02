/* Pages of 100 by 100 units with black bars in layers, and which of the bars a drawing shows. */
#pragma once

#include "optional_content/layered.h"
#include "tovk/pd/drawing.h"

namespace tovk {

inline std::string stream(const std::string& entries, const std::string& data) {
  return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>\nstream\n" + data + "\nendstream";
}

inline std::string form(const std::string& entries, const std::string& data) {
  return stream("/Subtype/Form/BBox[0 0 100 100]/Resources 20 0 R" + entries, data);
}

/* `x` is a multiple of 10. */
inline std::string bar(int x) { return " " + std::to_string(x) + " 0 4 100 re f "; }

inline std::string inLayer(const char* name, const std::string& content) {
  return std::string(" /OC/") + name + " BDC " + content + " EMC ";
}

/* Two equal pages, 3 and 4, whose resources all streams share; the layers are A, B (which starts OFF) and C.
 * `objects` may give the forms X (21), Y (22) and Z (23), the image I (24), the pattern P (25), the glyph of
 * the font T (26), the mask of S (27), and annotations. */
inline LayeredDoc pagesWith(const std::string& content, Objects objects = {},
                            const std::string& annots = "") {
  objects[2] = "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 100 100]/Resources 20 0 R>>";
  for (int page : {3, 4}) objects[page] = "<</Type/Page/Parent 2 0 R/Contents 5 0 R/Annots[" + annots + "]>>";
  for (int unused = 21; unused <= 27; ++unused) objects.emplace(unused, "null");
  objects[5] = stream("", content);
  objects[20] =
      "<</Properties<</A@a/B@b/C@c>>/XObject<</X 21 0 R/Y 22 0 R/Z 23 0 R/I 24 0 R>>/Pattern<</P 25 0 R>>"
      "/Font<</T 6 0 R>>/ExtGState<</S<</SMask<</S/Alpha/G 27 0 R>>>>>>>>";
  objects[6] =
      "<</Type/Font/Subtype/Type3/FontBBox[0 0 100 100]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar "
      "97/Widths[100]"
      "/Encoding<</Differences[97/a]>>/CharProcs<</a 26 0 R>>/Resources 20 0 R>>";
  return LayeredDoc("/D<</OFF[@b]>>", objects);
}

/* The places of the bars that are drawn. */
inline std::string barsOn(PDDoc doc, int32_t index, PDOCContext context = nullptr) {
  std::vector<uint8_t> pixels(100 * 100);
  PDPixelBuffer buffer = {sizeof buffer, pixels.data(), 100, 100, 100, kPDPixelsGray};
  const PDPageDrawParams params = {.size = sizeof params,
                                   .window = &buffer,
                                   .matrix = {1 << 16, 0, 0, 1 << 16, 0, 0},
                                   .flags = kPDDrawBackground | kPDDrawAnnotations,
                                   .updateRect = {0, 100 << 16, 100 << 16, 0},
                                   .ocContext = context};
  PDPageDrawContentsWithParams(AcquiredPDPage(doc, index), &params);
  std::string bars;
  for (int x = 0; x < 100; x += 10) {
    if (pixels[50 * 100 + x + 2] < 128) bars += (bars.empty() ? "" : " ") + std::to_string(x);
  }
  return bars;
}

}  // namespace tovk
