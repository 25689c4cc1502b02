/* Each scene is compared with a stored picture. To look at them all, or to store new ones, name a folder:
 *
 *     TOVK_PICTURES=/tmp build/plain/tests/test-drawing --gtest_filter='Pictures*'
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/graphics/ports/flattener.h"
#include "platform/graphics/raster/raster_port.h"
#include "png.h"
#include "scenes.h"

using namespace tovk;
using namespace tovk::graphics;

namespace {

// The bounds may start anywhere, so the image of one tile keeps the coordinates of the whole page.
// Each component takes 8 bits, which makes 24 bits a pixel for RGB and 32 for CMYK.
ImageRef blank(ColorSpaceRef space, const IntRect& bounds) {
  Image::Parts parts;
  // The depth has to be read before the next line moves the space away.
  parts.bitsPerPixel = 8 * space->NumComponents();
  parts.space = std::move(space);
  parts.bounds = bounds;
  return Image::make(parts);
}

/* A part of a scene on paper. */
Picture draw(const std::function<void(Port&)>& scene, const IntRect& part, bool inks) {
  const ImageRef image = blank(ColorSpace::device(ColorSpace::rgb), part);
  const TAVRef<RasterPort> port = RasterPort::make(image);
  port->Erase();
  // With inks the scene first goes to a CMYK plate and an orange one. One rectangle then paints
  // these plates on the RGB page, with the mask as opacity, so the result can be compared like a
  // scene drawn directly.
  if (inks) {
    const ImageList plates = {blank(ColorSpace::device(ColorSpace::cmyk), part), blank(orangeInk(), part)};
    const ImageRef mask = blank(ColorSpace::device(ColorSpace::gray), part);
    const TAVRef<RasterPort> composite = RasterPort::makeComposite(plates, mask);
    scene(*composite);
    // The composite port is an object of its own, so the check of the page's port at the end would
    // not show its errors.
    EXPECT_FALSE(composite->GetTAVError());
    port->SetAlphaServer(ImagePaint::make(mask, Matrix{}, 0), Matrix{}, false);
    port->SetColorServer(CompositePaint::make(plates), Matrix{}, false);
    port->Rectangle(part.x0, part.y0, part.x1, part.y1);
    port->Fill();
  } else {
    scene(*port);
  }
  EXPECT_FALSE(port->GetTAVError()) << port->GetTAVError().what();
  const uint8_t* pixels = image->parts.buffer.data();
  return {part.width(), part.height(), 3, {pixels, pixels + image->parts.buffer.size()}};
}

/* The mean difference of all numbers, and the part of them that differ by more than a little. */
struct Difference {
  double mean = 0, visible = 0;
};

Difference compare(const Picture& a, const Picture& b) {
  // These are the worst values there can be, so pictures of different shapes fail at each limit
  // used below.
  if (a.width != b.width || a.height != b.height || a.components != b.components) return {255, 1};
  Difference difference;
  for (size_t i = 0; i < a.pixels.size(); ++i) {
    // The bytes become int before the subtraction, so 10 less 250 gives -240 and counts as 240.
    const int d = std::abs(a.pixels[i] - b.pixels[i]);
    difference.mean += d;
    difference.visible += d > 24;
  }
  const double count = static_cast<double>(a.pixels.size());
  // Two RGB pixels have 6 numbers. If one of them is off by 30, the mean is 5 and the visible part
  // 1/6.
  return {difference.mean / count, difference.visible / count};
}

class Pictures : public testing::TestWithParam<Scene> {};

TEST_P(Pictures, LookAsStored) {
  const Scene& scene = GetParam();
  const Picture picture = draw(scene.draw, {0, 0, scene.width, scene.height}, scene.inks);
  // A run that stores pictures returns here without comparing anything.
  if (const char* folder = std::getenv("TOVK_PICTURES")) {
    writePng(std::string(folder) + "/" + scene.name + ".png", picture);
    return;
  }
  const std::optional<Picture> stored = readPng("data/" + scene.name + ".png");
  ASSERT_TRUE(stored);
  const Difference difference = compare(picture, *stored);
  // A scene of 100 by 100 pixels has 30000 numbers: their differences must add up to less than
  // 15000, and fewer than 60 may exceed 24.
  EXPECT_LT(difference.mean, 0.5);
  EXPECT_LT(difference.visible, 0.002);
}

TEST_P(Pictures, AreTheSameReplayedAndInTiles) {
  const Scene& scene = GetParam();
  const IntRect page{0, 0, scene.width, scene.height};
  const TAVRef<DisplayListPort> list = TAVMake<DisplayListPort>();
  scene.draw(*list);
  auto replay = [&](Port& port) { list->PlayDisplayList(port); };
  // No single difference is negative, so a mean of 0 proves that all bytes are equal.
  EXPECT_EQ(compare(draw(scene.draw, page, scene.inks), draw(replay, page, scene.inks)).mean, 0);

  for (const bool smooth : {true, false}) {
    auto scenery = [&](Port& port) {
      if (!smooth) port.PortOptions(Port::OptionsChange::replace, 0);
      replay(port);
    };
    const Picture whole = draw(scenery, page, scene.inks);
    // The copy supplies the size; the tiles cover the page without gaps and replace all of its
    // pixels.
    Picture joined = whole;
    constexpr int tile = 64;
    for (int top = 0; top < scene.height; top += tile)
      for (int left = 0; left < scene.width; left += tile) {
        // Tiles at the right and lower edges are cut to the page: a width of 150 gives 64, 64 and
        // 22.
        const IntRect box = IntRect{left, top, left + tile, top + tile} & page;
        const Picture part = draw(scenery, box, scene.inks);
        // Rows of the tile are box.width() pixels long, those of the page scene.width. In a scene
        // 150 wide, the tile at 64, 64 starts at byte (64 * 150 + 64) * 3 = 28992.
        for (int y = 0; y < box.height(); ++y)
          std::copy_n(&part.pixels[static_cast<size_t>(y) * box.width() * 3], box.width() * 3,
                      &joined.pixels[(static_cast<size_t>(top + y) * scene.width + left) * 3]);
      }
    EXPECT_EQ(compare(whole, joined).mean, 0) << smooth;
  }
}

TEST_P(Pictures, AreTheSameFlattened) {
  const Scene& scene = GetParam();
  const IntRect page{0, 0, scene.width, scene.height};
  const FlatSettingsRef settings = TAVMake<FlatSettings>();
  // This gives one pixel per unit, the same grid that draw() uses.
  settings->resolution = 72;
  auto flattened = [&](Port& target) {
    const ColorSpaceRef space = ColorSpace::device(scene.inks ? ColorSpace::cmyk : ColorSpace::rgb);
    const TAVRef<FlatteningPort> port =
        FlatteningPort::make(settings, space, {0, 0, double(scene.width), double(scene.height)});
    if (scene.inks) port->DefineSpotColorPlate(orangeInk());
    scene.draw(*port);
    EXPECT_TRUE(port->ShowPageB(target, nullptr));
  };
  // The flattened scene is drawn without inks even if it has some, because the flattening port has
  // already dealt with the plates.
  const Difference difference = compare(draw(scene.draw, page, scene.inks), draw(flattened, page, false));
  EXPECT_LT(difference.mean, 0.1);
  EXPECT_LT(difference.visible, 0.0005);
}

/* The bevel of a button is one path. Its upper side covers less than half of any pixel here, its right side
 * more. */
TEST(PicturesWithoutSmoothing, ShowTheThinPartOfAPathInATileAsInOnePiece) {
  // The upper side is 0.4 high, from 10.6 to 11, and the right side 0.9 wide, from 199.1 to 200.
  auto bevel = [](Port& port) {
    port.PortOptions(Port::OptionsChange::replace, 0);
    const Point corners[] = {{10, 10.6}, {200, 10.6}, {200, 40}, {199.1, 40}, {199.1, 11}, {10, 11}};
    for (const Point& p : corners) &p == corners ? port.MoveTo(p) : port.LineTo(p);
    port.Fill();
  };
  // The tile ends at 64 and never sees the right side at 199, yet its thin upper side must come
  // out as on the page that holds both.
  const Picture tile = draw(bevel, {0, 0, 64, 64}, false), page = draw(bevel, {0, 0, 256, 64}, false);
  for (size_t row = 0; row < 64; ++row)
    EXPECT_TRUE(std::equal(&tile.pixels[row * 64 * 3], &tile.pixels[row * 64 * 3] + 64 * 3,
                           &page.pixels[row * 256 * 3]))
        << row;
}

INSTANTIATE_TEST_SUITE_P(Scenes, Pictures, testing::ValuesIn(scenes()),
                         [](const auto& info) { return info.param.name; });

}  // namespace
