/*
 * Sorts 70000 records, checks their order, and then searches the sorted array with the same
 * comparison. The search depends on the sort before it. The last call hands the sort a comparison
 * that contradicts itself, and expects no more than that it returns.
 */
#include "fonts/sort.h"

#include <gtest/gtest.h>

#include <vector>

using namespace tovk;

namespace {

struct Record {
  int32_t key;
  int16_t arrival;
};

int16_t byKey(const void* first, const void* second) {
  const int32_t a = static_cast<const Record*>(first)->key, b = static_cast<const Record*>(second)->key;
  // Gives -1, 0 or 1. The difference of two keys might overflow or not fit the 16-bit result.
  return static_cast<int16_t>((a > b) - (a < b));
}

TEST(Sort, ManyRecordsOfAnySize) {
  std::vector<Record> records;
  // 7919 and 1000 have no common factor, so each run of 1000 records has every key from 0 to 999
  // once. Each key thus occurs 70 times, with arrivals 0 to 69, which lets the loop below see
  // whether equal keys keep their order.
  for (int32_t i = 0; i < 70000; ++i) records.push_back({i * 7919 % 1000, static_cast<int16_t>(i / 1000)});
  QSortIfUnsorted(records.data(), records.size(), sizeof(Record), byKey);
  for (size_t i = 1; i < records.size(); ++i) {
    ASSERT_LE(records[i - 1].key, records[i].key);
    const bool equal = records[i - 1].key == records[i].key;
    ASSERT_TRUE(!equal || records[i - 1].arrival <= records[i].arrival);
  }
  // 1000 is one more than the largest key.
  const Record wanted{321, 0}, missing{1000, 0};
  const auto* found = static_cast<const Record*>(
      BSearchRecords(&wanted, records.data(), records.size(), sizeof(Record), byKey));
  ASSERT_TRUE(found);
  EXPECT_EQ(found->key, 321);
  EXPECT_FALSE(BSearchRecords(&missing, records.data(), records.size(), sizeof(Record), byKey));
  EXPECT_FALSE(BSearchRecords(&wanted, records.data(), 0, sizeof(Record), byKey));

  /* An order that contradicts itself sorts nothing, but does no harm. */
  QSortIfUnsorted(records.data(), records.size(), sizeof(Record),
                  [](const void*, const void*) { return int16_t{1}; });
}

}  // namespace
