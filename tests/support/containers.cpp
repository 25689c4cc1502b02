#include <gtest/gtest.h>

#include <string>

#include "raises.h"
#include "support/circular_list.h"
#include "support/hash_table.h"

using namespace tovk;

TEST(HashTable, KeepsCopiesByKey) {
  BXHashTable* table = BXHashTableNew(3, sizeof(uint32_t), sizeof(uint64_t), nullptr, nullptr);
  for (uint32_t key = 0; key < 20; ++key) {
    uint64_t value = key * 10;
    BXHashTableInsert(table, &key, &value);
  }
  uint32_t key = 7, missing = 20;
  EXPECT_EQ(*static_cast<uint64_t*>(BXHashTableLookup(table, &key)), 70u);
  EXPECT_EQ(BXHashTableLookup(table, &missing), nullptr);
  EXPECT_TRUE(BXHashTableRemove(table, &key));
  EXPECT_FALSE(BXHashTableRemove(table, &key));
  uint64_t sum = 0;
  auto add = [](void* total, const void*, void* value) -> BXBool {
    *static_cast<uint64_t*>(total) += *static_cast<uint64_t*>(value);
    return true;
  };
  BXHashTableEnum(table, add, &sum);
  EXPECT_EQ(sum, 1900u - 70);
  BXHashTableDispose(table);
}

TEST(CircularList, RunsFromTheNewestAndLetsTheCurrentEntryGo) {
  struct Entry : BXDLList {
    char name;
  };
  auto* head = static_cast<BXDLList*>(BXmalloc(sizeof(BXDLList)));
  BXDLListInit(head);
  Entry* entries[3];
  for (int n = 0; n < 3; ++n) {
    entries[n] = static_cast<Entry*>(BXmalloc(sizeof(Entry)));
    entries[n]->name = static_cast<char>('A' + n);
    BXDLListAppend(head, entries[n]);
  }
  std::string seen;
  auto visit = [](BXDLList* node, void* data) -> BXBool {
    auto* entry = static_cast<Entry*>(node);
    *static_cast<std::string*>(data) += entry->name;
    if (entry->name == 'B') BXDLListRemove(node);
    return true;
  };
  BXDLListEnum(head, visit, &seen);
  EXPECT_EQ(seen, "CBA");
  EXPECT_EQ(entries[1]->forward, nullptr);
  EXPECT_EQ(BXDLListNext(head, nullptr), entries[2]);
  EXPECT_EQ(BXDLListNext(head, entries[2]), entries[0]);
  EXPECT_EQ(BXDLListNext(head, entries[0]), nullptr);
  BXfree(entries[1]);
  BXDLListFree(head);
}
