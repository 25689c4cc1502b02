#include "platform/fonts/layout.h"

#include <gtest/gtest.h>

#include "fonts/bytes.h"

using namespace tovk;

namespace {

/* One script with one feature, which puts the third glyph after it in the place of each glyph up to `last`.
 */
Vector<uint8_t> verticalForms(int last) {
  ByteWriter out;
  auto words = [&](std::initializer_list<int> values) {
    for (int value : values) out.u16(static_cast<uint32_t>(value));
  };
  constexpr int hani1 = 0x6861, hani2 = 0x6E69, vert1 = 0x7665, vert2 = 0x7274;
  words({1, 0, 10, 30, 44});                            /* where scripts, features and lookups are */
  words({1, hani1, hani2, 8, 4, 0, 0, 0xFFFF, 1, 0});   /* the script, its language, feature 0 */
  words({1, vert1, vert2, 8, 0, 1, 0});                 /* the feature, lookup 0 */
  words({1, 4, 1, 0, 1, 8, 1, 6, 3, 2, 1, 1, last, 0}); /* the lookup: single glyphs, 3 more, from 1 on */
  return std::move(out.data);
}

/* Takes minutes when each glyph is looked for among all. */
TEST(Layout, GlyphsAreReplacedAtOnce) {
  constexpr uint16_t last = 60000;
  const gv::Layout layout(verticalForms(last));
  EXPECT_TRUE(layout.has("vert"));
  for (int round = 0; round < 5; ++round)
    for (uint16_t glyph = 1; glyph <= last; ++glyph) ASSERT_EQ(layout.replaced("vert", glyph), glyph + 3);
  EXPECT_EQ(layout.replaced("vert", last + 1), last + 1);
  EXPECT_EQ(layout.replaced("smcp", 1), 1);
  EXPECT_EQ(layout.NewFeatureHarvest(std::array<uint16_t, 1>{59995}),
            (std::vector<uint16_t>{59995, 59998, 60001}));
}

}  // namespace
