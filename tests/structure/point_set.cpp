/*
 * Compares the nearest-record search of a point set with a plain scan over the same random
 * records, and checks the errors that an empty set raises.
 */
#include "text/structure/point_set.h"

#include <cmath>
#include <random>

#include "raises.h"

using namespace tovk;

namespace {

TEST(PointSet, FindsWhatAPlainSearchFinds) {
  std::mt19937 random(3);
  auto anywhere = [&] { return static_cast<BXFixed>(random()); };
  for (const uint32_t columns : {1u, 3u, 1000u}) {
    int released = 0;
    std::vector<PDPointRecord> records(500);
    // With one column every x is 0, with three it is 0, 2^21 or 2^22, so many records tie in x;
    // 999 << 21 still fits in 31 bits.
    for (PDPointRecord& record : records)
      record = {static_cast<BXFixed>(random() % columns << 21), anywhere(),
                [](void* count) { ++*static_cast<int*>(count); }, &released};
    CPointDataSet* set = CPointDataSetNewFromRecords(records.data(), 500);
    for (int i = 0; i < 300; ++i) {
      const BXFixed x = anywhere() >> i % 12, y = anywhere();
      auto distance = [&](const PDPointRecord& to) { return std::hypot(1.0 * to.x - x, 1.0 * to.y - y); };
      // Two records can be equally near, so distances are compared, not records.
      ASSERT_DOUBLE_EQ(distance(CPointDataSetFindNearestRecord(set, x, y)),
                       distance(std::ranges::min(records, {}, distance)));
    }
    CPointDataSetDelete(set);
    EXPECT_EQ(released, 500);
  }
  EXPECT_RAISE(err::internal, CPointDataSet().FindNearest(0, 0));
  EXPECT_RAISE(err::badParameter, CPointDataSet().BuildTree({}));
}

}  // namespace
