/*
 * Checks the tables of function pointers through which clients call the library and replace parts
 * of it. The first tests make a small table on a server of their own, stack replacements on a
 * selector and take them off again by procedure or by client. The others ask for tables by name
 * and look at the built-in ones. Procedures that return fixed numbers show which replacement is in
 * force, and a selector without one raises when it is called.
 */
#include "frame/function_tables.h"

#include <map>
#include <set>

#include "frame/table_lines.h"
#include "raises.h"
#include "support/atoms.h"
#include "tovk/tovk.h"

using namespace tovk;

namespace {

// Each number makes a function with an address of its own, so entries can be told apart by pointer
// as well as by result.
template <int number>
int answer() {
  return number;
}
template <int number>
const BXProcedure procedure = reinterpret_cast<BXProcedure>(answer<number>);

// Casts back to the type that answer has; calling it through any other type would be undefined.
int call(HFT table, int32_t selector) { return reinterpret_cast<int (*)()>(table[selector])(); }

// Distinct made-up values that point to nothing, so they can serve as keys only.
const BXExtension clientA = reinterpret_cast<BXExtension>(8);
const BXExtension clientB = reinterpret_cast<BXExtension>(16);

// The table needs its server, so server is declared first and destroyed last. Valid selectors are
// 1 to 3.
struct FunctionTables : testing::Test {
  BXHFTServer server = BXHFTServerNew("Test", nullptr, nullptr, nullptr);
  HFT table = HFTNewSimple(server, 3);
  ~FunctionTables() override {
    HFTDestroy(table);
    BXHFTServerDestroy(server);
  }
};

TEST_F(FunctionTables, KeepWhatWasReplaced) {
  HFTReplaceEntryRaw(table, 3, procedure<1>, kHFTEntryReplaceable);
  HFTReplaceEntryEx(table, 3, procedure<2>, clientA, kHFTEntryReplaceable);
  HFTReplaceEntryEx(table, 3, procedure<3>, clientB, kHFTEntryReplaceable);
  EXPECT_EQ(call(table, 3), 3);
  EXPECT_EQ(HFTGetReplacedEntry(table, 3, procedure<3>), procedure<2>);
  EXPECT_EQ(HFTGetReplacedEntry(table, 3, procedure<2>), procedure<1>);
  // Below the first procedure lies the stub that an unset entry holds, and below the stub nothing.
  EXPECT_EQ(HFTGetReplacedEntry(table, 3, procedure<1>), HFTEntryStub);
  EXPECT_EQ(HFTGetReplacedEntry(table, 3, HFTEntryStub), nullptr);
  EXPECT_EQ(HFTGetReplacedEntry(nullptr, 3, procedure<1>), nullptr);
  EXPECT_TRUE(HFTEntryIsReplacedByClient(table, 3));

  // Takes out the middle of the chain 3, 2, 1: the entry in force stays, and what it replaced is
  // now 1.
  HFTUnreplaceEntry(table, 3, procedure<2>);
  EXPECT_EQ(call(table, 3), 3);
  EXPECT_EQ(HFTGetReplacedEntry(table, 3, procedure<3>), procedure<1>);
  HFTUnreplaceEntry(table, 3, procedure<3>);
  EXPECT_EQ(call(table, 3), 1);
  EXPECT_FALSE(HFTEntryIsReplacedByClient(table, 3));
}

TEST_F(FunctionTables, LoseWhatAClientReplacedWhenItGoes) {
  const uint32_t oddFlags = 0xFFFFFFFF; /* a client's word for its entry, whatever it says */
  HFTReplaceEntryRaw(table, 3, procedure<1>, kHFTEntryReplaceable);
  for (BXExtension client : {clientB, clientA, clientB, clientB})
    HFTReplaceEntryEx(table, 3, client == clientA ? procedure<2> : procedure<3>, client, oddFlags);
  HFTReplaceEntryEx(table, 1, procedure<3>, clientB, oddFlags);
  // Client B has the entry in force and two more around client A's. All three go, so A's 2 comes
  // to the top with 1 beneath it. Selector 1 had only B's entry and falls back to the stub.
  HFTClientUnload(clientB);
  EXPECT_EQ(call(table, 3), 2);
  EXPECT_EQ(HFTGetReplacedEntry(table, 3, procedure<2>), procedure<1>);
  EXPECT_RAISE(err::selectorNotImplemented, call(table, 1));
}

TEST_F(FunctionTables, RefuseWhatCannotBeReplaced) {
  HFTReplaceEntryRaw(table, 2, procedure<1>, 0);
  // Selector 2 was set without the replaceable flag; the others lie outside 1 to 3.
  for (int32_t selector : {-1, 0, 2, 4})
    EXPECT_RAISE(err::selectorNotReplaceable, HFTReplaceEntry(table, selector, procedure<2>, 0));
  const HFTDescriptor shortOne = {sizeof(HFTDescriptor) - 1, 3, 1}, negative = {sizeof(HFTDescriptor), -1, 1};
  EXPECT_RAISE(err::badParameter, HFTNew(server, &shortOne));
  EXPECT_RAISE(err::badParameter, HFTNew(server, &negative));
  EXPECT_RAISE(err::badParameter, HFTNew(server, nullptr));
}

TEST_F(FunctionTables, AreStillThereWhenTheyAreGone) {
  HFTReplaceEntryRaw(table, 1, procedure<1>, kHFTEntryReplaceable);
  EXPECT_TRUE(HFTIsValid(table));
  // Destroying twice must do no harm, and the fixture does it a third time. A client may still
  // hold the table, so its entries have to stay readable and raise instead of leading nowhere.
  HFTDestroy(table);
  HFTDestroy(table);
  EXPECT_RAISE(err::selectorNotImplemented, call(table, 1));
  EXPECT_FALSE(HFTIsValid(table));
  EXPECT_EQ(HFTGetVersion(table), -1);
  EXPECT_RAISE(err::selectorNotReplaceable, HFTReplaceEntry(table, 1, procedure<2>, 0));
}

TEST(FunctionTableServers, OfOneNameAnswerInTheOrderOfTheirMaking) {
  static HFT tables[2];
  const BXHFTProvideProc provide = [](BXHFTServer, uint32_t, void* table) {
    return *static_cast<HFT*>(table);
  };
  BXHFTServer servers[2];
  for (int i = 0; i < 2; ++i) {
    // A table needs its server first, so the server gets the address of a slot that is filled on
    // the next line and read only when somebody asks.
    servers[i] = BXHFTServerNew("Twins", provide, nullptr, &tables[i]);
    tables[i] = HFTNewSimple(servers[i], 1);
  }
  const BXAtom name = BXAtomFromString("Twins");
  EXPECT_EQ(BXGetHFTByNameAndVersion(name, 0), tables[0]);
  BXHFTServerDestroy(servers[0]);
  EXPECT_EQ(BXGetHFTByNameAndVersion(name, 0), tables[1]);
  BXHFTServerDestroy(servers[1]);
  EXPECT_EQ(BXGetHFTByNameAndVersion(name, 0), nullptr);
}

TEST(BuiltInTables, OfTwoKindsChangeTogether) {
  const BXAtom name = BXAtomFromString("PDModel");
  HFT first = BXGetHFTByNameAndVersion(name, 0), second = BXGetSecondHFTByNameAndVersion(name, 0x70000);
  ASSERT_TRUE(first && second && first != second);
  constexpr int32_t getSecond = 218; /* how plug-ins come by it */
  const BXProcedure get = BXGetHFTByNameAndVersion(BXAtomFromString("CoreTool"), 0)[getSecond];
  EXPECT_EQ(reinterpret_cast<HFT (*)(BXAtom, uint32_t)>(get)(name, 0x70000), second);
  constexpr int32_t save = 70;
  ASSERT_TRUE(HFTEntryIsReplaceable(first, save) && !HFTEntryIsReplaceable(first, save + 1));
  const BXProcedure before = first[save];
  HFTReplaceEntry(first, save, procedure<1>, kHFTEntryReplaceable);
  // A replacement made through either table has to show in both.
  EXPECT_EQ(second[save], procedure<1>);
  HFTReplaceEntry(second, save, procedure<2>, kHFTEntryReplaceable);
  EXPECT_EQ(first[save], procedure<2>);
  // Removed in the order of their making, the first from beneath the second. The test did not make
  // these tables, so it must leave them as they were.
  HFTUnreplaceEntry(first, save, procedure<1>);
  HFTUnreplaceEntry(second, save, procedure<2>);
  EXPECT_TRUE(first[save] == before && second[save] == before);
}

}  // namespace

/* A misspelt name does not link. This finds a line that is missing altogether. */
TEST(BuiltInTables, OnlyTheReservedSelectorsAreUnset) {
  std::map<std::string, std::set<int32_t>> unset;
  for (const ServedTable& table : servedTables()) {
    auto& selectors = unset[table.server];
    for (int32_t selector = 1; selector <= table.selectors; ++selector) selectors.insert(selector);
    forEachSelector(table, [&](const TableSelector& line) {
      // erase returns 0 for a number that is listed twice or lies beyond the table, so this also
      // catches lines that should not be there.
      EXPECT_EQ(selectors.erase(line.number), 1u) << table.server << " " << line.number;
    });
  }
  std::erase_if(unset, [](const auto& table) { return table.second.empty(); });
  const decltype(unset) reserved = {{"CoreTool", {81, 89, 130, 265, 266, 267}},
                                    {"PDModel", {277, 278, 279, 289}},
                                    {"PDFEditPrivate", {4, 5}},
                                    {"TOVKPriv", {10}}};
  EXPECT_EQ(unset, reserved);
}
