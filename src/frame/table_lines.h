/* The library's own function tables (HFTs) as data: one file for each in library/tables/, all included by
 * library/table_lines.cpp. A file has a line such as `TABLE("Kel", 0, 0x70000, 0x70000, 103, 1,
 * kAtStart)`, whose arguments are the fields of ServedTable, and then lines such as `SELECTOR(1,
 * KelObjEqual)`.
 *
 * A function that a line names needs C linkage, exported or not. Calling a selector that has no line
 * raises. */
#pragma once

#include <cstdint>
#include <functional>
#include <span>

namespace tovk {

enum TableTime : uint8_t { kAtStart, kWithPlugIns, kAfterPlugIns };

struct ServedTable {
  const char* server; /* the name by which the table is requested */
  uint32_t firstVersion;
  uint32_t lastVersion;
  int32_t version;
  int32_t selectors; /* how many it has, with those that have no line */
  uint8_t tables;    /* 1, or 2 if plug-ins get a separate table whose procedures check permissions */
  TableTime time;    /* the phase of start-up from which the table is available */
};

struct TableSelector {
  int32_t number;
  void (*procedure)();       /* in the table for plug-ins */
  void (*secondProcedure)(); /* in the second, unchecked table */
  bool replaceable;
};

std::span<const ServedTable> servedTables();
/* `table` is one of servedTables(). */
void forEachSelector(const ServedTable& table, const std::function<void(const TableSelector&)>& visit);

}  // namespace tovk
