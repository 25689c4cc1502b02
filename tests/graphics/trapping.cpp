/*
 * Checks two separate steps on small grids with known answers. Tracing turns marked cells into
 * closed outlines, judged first by exact points and then by testing cell centers. Bleeding spreads
 * color along an image row into empty pixels.
 */
#include <gtest/gtest.h>

#include <random>

#include "graphics/trapping/image_bleed.h"
#include "graphics/trapping/mask_outlines.h"

namespace tovk {
namespace {

TEST(MaskOutlines, OfOneCell) {
  std::vector<uint8_t> cells(9, backgroundCell);
  // Index 4 is column 1 of row 1, yet its outline spans x from 0 to 1 and y from -1 to 0, and ends
  // at its starting point.
  cells[4] = 0;
  EXPECT_EQ(TraceMaskOutlines({}, cells, 3),
            (Vector<MaskOutline>{{{0, -1}, {1, -1}, {1, 0}, {0, 0}, {0, -1}}}));
}

TEST(MaskOutlines, EncloseExactlyTheRegions) {
  constexpr int side = 9;
  std::mt19937 random(1);
  for (int round = 0; round < 200; ++round) {
    std::vector<uint8_t> map(side * side, backgroundCell);
    for (int y = 1; y < side - 1; ++y)
      for (int x = 1; x < side - 1; ++x)
        if (random() % 3) map[y * side + x] = 0;
    std::vector<uint8_t> cells = map;
    const Vector<MaskOutline> outlines = TraceMaskOutlines({}, cells, side);
    for (int i = 0; i < side * side; ++i) {
      const graphics::Point center = {i % side - 0.5, i / side - 1.5};
      // Flips at each vertical edge to the right of the center, so an odd number of crossings
      // means inside.
      bool inside = false;
      for (const MaskOutline& outline : outlines)
        for (size_t k = 1; k < outline.size(); ++k)
          inside ^= outline[k].x > center.x && (outline[k].y > center.y) != (outline[k - 1].y > center.y);
      ASSERT_EQ(inside, map[i] == 0) << round << " " << i;
    }
  }
}

TEST(ImageBleed, FillsGapsFromBothEnds) {
  // The gap of 25 is filled 10 deep from each side, which leaves 5 empty; in the second row, the
  // outer gaps of 4 and 6 get 2 and 3.
  const std::pair<std::string, std::string> rows[] = {
      {"a" + std::string(25, '.') + "b", std::string(11, 'a') + "....." + std::string(11, 'b')},
      {"....a......", "..aaaaaa..."},
      {"a.b.", "abbb"},
      {"...", "..."}};
  for (const auto& [before, after] : rows) {
    graphics::Image::Parts parts;
    parts.space = graphics::ColorSpace::device(graphics::ColorSpace::gray);
    parts.bounds = {0, 0, static_cast<int>(before.size()), 1};
    const graphics::ImageRef image = graphics::Image::make(parts);
    std::replace_copy(before.begin(), before.end(), image->row(0), '.', '\0');
    BleedImageIntoEmptyPixels(*image);
    std::string result(image->row(0), image->row(0) + before.size());
    std::replace(result.begin(), result.end(), '\0', '.');
    EXPECT_EQ(result, after);
  }
}

}  // namespace
}  // namespace tovk
