/* A page that is filled by one image, drawn on white. */
#pragma once

#include "color_objects.h"
#include "graphics/images/image_xobject.h"
#include "graphics/interpreter/machine.h"

namespace tovk {

inline constexpr uint32_t white = 0xFFFFFF, black = 0, red = 0xFF0000, green = 0x00FF00, blue = 0x0000FF;

// `entries` is joined directly to the subtype, so it must begin with the slash of a key.
inline std::string imageOf(const std::string& entries, const std::string& data) {
  return streamOf("/Subtype/Image" + entries, data);
}

class ImagePage {
 public:
  static constexpr int size = 20; /* pixels each way */

  /* The first object, number 11, is the image /I. */
  explicit ImagePage(std::vector<std::string> objects, const std::string& content = "/I Do",
                     const std::string& resources = "")
      : doc(withContent(std::move(objects), content),
            "/Contents 10 0 R/Resources<</XObject<</I 11 0 R>>" + resources + ">>") {}

  /* `prepare` may change the machine before it runs. */
  void draw(const qel::IntRect& part = {0, 0, size, size},
            const std::function<void(IPMachine&)>& prepare = {}) {
    // The bitmap holds just `part` but keeps the coordinates of the page, so at() subtracts the
    // left bound. Points outside the part drawn last must not be asked for.
    pixels_ = QELNewImage({.space = deviceColorSpace(3)->space, .bounds = part, .bitsPerPixel = 24});
    const CQELRasterPort port = QELNewImagePort(pixels_);
    port->Erase();
    // Turns page space upside down: y becomes 20 - y, so the top edge of the page is row 0.
    port->Concat({1, 0, 0, -1, 0, size});
    IPMachine machine(IPParser::make(doc.page()), DrawingContext(port));
    machine.drawingContext.antialiasLevel =
        qel::Port::smoothText | qel::Port::smoothLines | qel::Port::smoothImages;
    // Errors add up over several calls of draw(), as nothing empties the list.
    machine.callbacks.errorData = &faults;
    machine.callbacks.errorProc = [](void* list, BXErrorCode code, const char*) {
      static_cast<std::vector<BXErrorCode>*>(list)->push_back(code);
    };
    if (prepare) prepare(machine);
    machine.Draw();
  }

  /* 0xRRGGBB; rows count from the top. */
  uint32_t at(int x, int y) const {
    const uint8_t* pixel = pixels_->row(y) + 3 * (x - pixels_->parts.bounds.x0);
    return pixel[0] << 16 | pixel[1] << 8 | pixel[2];
  }
  void expectNear(int x, int y, uint32_t color, int tolerance = 2) const {
    // Compares one channel at a time, so a difference in one cannot carry into the next.
    for (const int shift : {16, 8, 0})
      EXPECT_NEAR(at(x, y) >> shift & 255, color >> shift & 255, tolerance)
          << std::hex << at(x, y) << " for " << color;
  }

  ObjectsDoc doc;
  std::vector<BXErrorCode> faults;

 private:
  static std::vector<std::string> withContent(std::vector<std::string> objects, const std::string& content) {
    // In front of the others the content becomes object 10, which makes the first image 11. The
    // matrix stretches the unit square of an image over the page of 20 by 20.
    objects.insert(objects.begin(), streamOf("", "20 0 0 20 0 0 cm " + content));
    return objects;
  }

  CQELImage pixels_;
};

}  // namespace tovk
