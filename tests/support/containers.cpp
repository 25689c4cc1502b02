/*
 * Checks a list, a hash table and a circular list by building small ones and comparing what
 * lookups, changes and walks leave behind. List items are letters stored as integers, so a whole
 * order can be compared as one string. Walks hand their callbacks an untyped pointer, through
 * which the callbacks gather what they saw and, for the list, reach the container to change it in
 * mid-walk.
 */
#include <gtest/gtest.h>

#include <string>

#include "raises.h"
#include "support/containers/circular_list.h"
#include "support/containers/hash_table.h"
#include "support/containers/list.h"

using namespace tovk;

namespace {

std::string textOf(const BXList* list) {
  std::string text;
  for (uintptr_t item : list->items) text += static_cast<char>(item);
  return text;
}

BXList* listOf(const char* items) {
  BXList* list = BXListNew(0);
  // INT32_MAX lies past the end and is brought back to it, so each letter is appended and the
  // order of the string is kept.
  for (; *items; ++items) BXListInsert(list, INT32_MAX, static_cast<uintptr_t>(*items));
  return list;
}

struct Visit {
  BXList* list;
  std::string seen;
};

}  // namespace

// An insertion at -5 lands at 0, while a removal at 7 changes nothing. Reading past the end gives
// 0, and an item not found has index -1.
TEST(List, IndexesAreBroughtIntoTheList) {
  BXList* list = listOf("bc");
  BXListInsert(list, -5, 'a');
  BXListRemove(list, 7);
  EXPECT_EQ(textOf(list), "abc");
  EXPECT_EQ(BXListGetNth(list, 2), uintptr_t{'c'});
  EXPECT_EQ(BXListGetNth(list, 3), 0u);
  EXPECT_EQ(BXListIndexOf(list, 'c'), 2);
  EXPECT_EQ(BXListIndexOf(list, 'x'), -1);
  BXListDispose(list);
}

TEST(List, SortedInsertionPutsEqualItemsLast) {
  BXList* list = BXListNew(4);
  auto byLetter = [](uintptr_t a, uintptr_t b, void*) {
    // Setting bit 32 folds capitals onto small letters: 'B' is 66 and becomes 98, which is 'b'. B
    // therefore equals b and goes in after it.
    return static_cast<int32_t>(a | 32) - static_cast<int32_t>(b | 32);
  };
  for (char c : std::string("dbaBcA")) BXListInsertSorted(list, static_cast<uintptr_t>(c), byLetter, nullptr);
  EXPECT_EQ(textOf(list), "aAbBcd");
  // This order uses the plain codes downwards, so the capitals (65 and 66) end up behind all small
  // letters.
  BXListSort(
      list, [](uintptr_t a, uintptr_t b, void*) { return static_cast<int32_t>(b) - static_cast<int32_t>(a); },
      nullptr);
  EXPECT_EQ(textOf(list), "dcbaBA");
  BXListDispose(list);
}

TEST(List, WalksSurviveChanges) {
  Visit visit{listOf("abcde"), ""};
  auto visitor = [](uintptr_t item, void* data) -> BXBool {
    auto& visit = *static_cast<Visit*>(data);
    visit.seen += static_cast<char>(item);
    if (item == 'b') BXListRemove(visit.list, 0);      /* before the current one */
    if (item == 'c') BXListRemove(visit.list, 1);      /* the current one */
    if (item == 'd') BXListInsert(visit.list, 0, 'x'); /* before it: not visited */
    return true;
  };
  EXPECT_EQ(BXListEnum(visit.list, visitor, &visit), 0u);
  EXPECT_EQ(visit.seen, "abcde");
  EXPECT_EQ(textOf(visit.list), "xbde");

  /* An error from a callback ends the walk and nothing of it stays behind. */
  EXPECT_RAISE(err::internal,
               BXListEnum(visit.list, [](uintptr_t, void*) -> BXBool { BXRaise(err::internal); }, nullptr));
  EXPECT_TRUE(visit.list->walks.empty());

  visit.seen.clear();
  auto disposing = [](uintptr_t item, void* data) -> BXBool {
    auto& visit = *static_cast<Visit*>(data);
    visit.seen += static_cast<char>(item);
    // The walk must not touch the list after this, even though the callback asks to go on. Only
    // the first item, x, is seen.
    BXListDispose(visit.list);
    return true;
  };
  BXListEnum(visit.list, disposing, &visit);
  EXPECT_EQ(visit.seen, "x");
}

TEST(HashTable, KeepsCopiesByKey) {
  BXHashTable* table = BXHashTableNew(3, sizeof(uint32_t), sizeof(uint64_t), nullptr, nullptr);
  for (uint32_t key = 0; key < 20; ++key) {
    // The table must copy key and value, because both variables are gone or changed by the time of
    // the lookups.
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
  // The values 0, 10, ... 190 add up to 1900, and the removed key 7 had 70 of it.
  EXPECT_EQ(sum, 1900u - 70);
  BXHashTableDispose(table);
}

TEST(CircularList, RunsFromTheNewestAndLetsTheCurrentEntryGo) {
  // Deriving from the link type lets a node pointer be cast back to its entry.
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
  // Null asks for the newest entry, and null comes back after the oldest. The head itself is not
  // returned.
  EXPECT_EQ(BXDLListNext(head, nullptr), entries[2]);
  EXPECT_EQ(BXDLListNext(head, entries[2]), entries[0]);
  EXPECT_EQ(BXDLListNext(head, entries[0]), nullptr);
  // Once removed, B can no longer be reached from the head, so it is freed separately.
  BXfree(entries[1]);
  BXDLListFree(head);
}
