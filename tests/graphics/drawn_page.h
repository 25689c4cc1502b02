/* A page of 20 by 20 units, and pictures of it. */
#pragma once

#include "color_objects.h"
#include "graphics/error_codes.h"
#include "tovk/pd/drawing.h"

namespace tovk {

/* Gray pixels, the top row first. */
struct Picture {
  // Declared before pixels, whose initial length is computed from it.
  int size;
  std::vector<uint8_t> pixels = std::vector<uint8_t>(size * size, 200); /* 200: nothing was drawn */

  // The result points into pixels, so it is valid just as long as the vector lives and is not
  // resized.
  PDPixelBuffer buffer() {
    return {sizeof(PDPixelBuffer), pixels.data(), size, size, size_t(size), kPDPixelsGray};
  }
  // Scales the 20 units to size pixels in 16.16 fixed point: size 80 gives 4.0, or 262144. The
  // vertical scale is negative and the offset is the full height, because the top row comes first
  // while y grows upward.
  BXFixedMatrix matrix() const { return {size * 0x10000 / 20, 0, 0, -size * 0x10000 / 20, 0, size << 16}; }
  /* At a point of the page. */
  int at(double x, double y) const { return pixels[int((20 - y) * size / 20) * size + int(x * size / 20)]; }
};

/* The content is object 10; `objects` follow from 11. /H is Helvetica. */
class DrawnPage : public ObjectsDoc {
 public:
  // /T in the resources is 11 0 R, so a test that uses /T must put its font first in objects. The
  // resources text goes inside the resource dictionary, the page text inside the page's own.
  explicit DrawnPage(const std::string& content, const std::string& resources = "",
                     std::vector<std::string> objects = {}, const std::string& page = "",
                     const std::string& catalog = "")
      : ObjectsDoc(withContent(content, std::move(objects)),
                   "/Contents 10 0 R/Resources<</Font<</H<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/T "
                   "11 0 R>>" +
                       resources + ">>" + page,
                   catalog),
        handle(*this, 0) {
    // The handler is given this, so the page must stay where it is until the destructor
    // unregisters the same pair.
    BXRegisterWarningHandler(noteFault, kBXWarningContent, this);
    PDPrefSetAntialiasLevel(kPDAntialiasAll);
  }
  ~DrawnPage() {
    // The level is global and not kept per page, so one DrawnPage should be gone before the next
    // is made.
    PDPrefSetAntialiasLevel(0);
    BXUnregisterWarningHandler(noteFault, this);
  }

  Picture draw(int size = 20, uint32_t flags = kPDDrawBackground | kPDDrawAnnotations) {
    Picture picture{size};
    drawOn(picture, flags, nullptr);
    return picture;
  }
  // Draws over what the picture already holds, so several calls can build up one picture.
  void drawOn(Picture& picture, uint32_t flags, const BXFixedRect* area, BXCancelProc cancel = nullptr,
              void* data = nullptr) {
    PDPixelBuffer buffer = picture.buffer();
    const BXFixedMatrix matrix = picture.matrix();
    PDPageDrawContentsToWindowEx(handle, &buffer, nullptr, false, &matrix, flags, area, cancel, data);
  }

  AcquiredPDPage handle;
  // Gathers over all draws and is not cleared between them.
  std::vector<BXErrorCode> faults;

 private:
  // Static because it runs before the base class is constructed.
  static std::vector<std::string> withContent(const std::string& content, std::vector<std::string> objects) {
    objects.insert(objects.begin(), streamOf("", content));
    return objects;
  }
  static void noteFault(uint32_t, uintptr_t, uintptr_t, uintptr_t, uintptr_t, const void* information,
                        void* page) {
    static_cast<DrawnPage*>(page)->faults.push_back(static_cast<const PDContentWarning*>(information)->code);
  }
};

inline std::string formOf(const std::string& content, const std::string& entries = "") {
  return streamOf("/Subtype/Form/BBox[0 0 20 20]" + entries, content);
}

inline std::string repeated(const std::string& text, size_t count) {
  std::string all;
  while (count-- > 0) all += text;
  return all;
}

/* A page, and the grays that its two halves come out in. */
struct HalvesCase {
  const char* name;
  std::string content;
  int left, right;
  std::vector<BXErrorCode> faults = {};
  std::string resources = "";
  std::vector<std::string> objects = {};
};

// The spaces at both ends let these be joined to other operators without running into them.
inline const std::string fillLeft = " 0 0 10 20 re f ", fillRight = " 10 0 10 20 re f ";

// Object 12, the second of a case's objects, is switched off as optional content. The grays are
// taken at the middle of each half, well away from the edges. Faults are compared before the
// second draw, which could add to them; that draw must give the same pixels from whatever the
// first left cached.
inline void expectHalves(std::initializer_list<HalvesCase> cases) {
  for (const HalvesCase& test : cases) {
    SCOPED_TRACE(test.name);
    DrawnPage page(test.content, test.resources, test.objects, "",
                   "/OCProperties<</OCGs[12 0 R]/D<</OFF[12 0 R]>>>>");
    const Picture picture = page.draw();
    EXPECT_NEAR(picture.at(5, 10), test.left, 2);
    EXPECT_NEAR(picture.at(15, 10), test.right, 2);
    EXPECT_EQ(page.faults, test.faults);
    EXPECT_EQ(page.draw().pixels, picture.pixels) << "drawn again";
    EXPECT_FALSE(PDDocGetFlags(page) & kPDDocModified);
  }
}

}  // namespace tovk
