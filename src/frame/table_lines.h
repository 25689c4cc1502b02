/* The library's own function tables (HFTs) as data: one file for each in library/tables/, all included by
 * library/table_lines.cpp. A file has a line such as `TABLE("Kel", 0, 0x70000, 0x70000, 103, 1,
 * kAtStart)`, whose arguments are the first seven fields of TableLine, and then lines such as `SELECTOR(1,
 * KelObjEqual)`.
 *
 * A function that a line names needs C linkage, exported or not. Calling a selector that has no line
 * raises. */
#pragma once

#include <cstdint>
#include <span>

namespace tovk {

enum TableTime : uint8_t { kAtStart, kWithPlugIns, kAfterPlugIns };

/* One line of such a file. A TABLE line begins a table, and the SELECTOR lines that follow belong to it. */
struct TableLine {
  const char* server; /* the name by which the table is requested; null in SELECTOR lines */
  uint32_t firstVersion;
  uint32_t lastVersion;
  int32_t tableVersion;
  int32_t number; /* TABLE: the number of selectors; SELECTOR: the selector */
  uint8_t tables; /* 1, or 2 if plug-ins get a separate table whose procedures check permissions */
  TableTime time; /* the phase of start-up from which the table is available */

  void (*procedure)();       /* the selector's procedure in the table for plug-ins */
  void (*secondProcedure)(); /* the selector's procedure in the second, unchecked table */
  bool replaceable;
};

std::span<const TableLine> tableLines();

}  // namespace tovk
