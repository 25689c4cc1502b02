/* The library's own function tables as data: one file for each in tables/, read in whole by table_lines.cpp.
 *
 *     TABLE("Kel", 0, 0x70000, 0x70000, 103, 1, kAtStart)
 *     SELECTOR(1, KelObjEqual)
 *
 * A function that a line names needs C linkage, exported or not. A selector without a line raises. */
#pragma once

#include <cstdint>
#include <span>

namespace tovk {

enum TableTime : uint8_t { kAtStart, kWithPlugIns, kAfterPlugIns };

/* TABLE begins a table, and the SELECTOR lines that follow belong to it. */
struct TableLine {
  const char* server; /* null in SELECTOR lines */
  uint32_t firstVersion;
  uint32_t lastVersion;
  int32_t tableVersion;
  int32_t number; /* of selectors, or the selector */
  uint8_t tables; /* two when plug-ins get other procedures than the library */
  TableTime time; /* when the table can first be had */

  void (*procedure)();       /* in the table that plug-ins get */
  void (*secondProcedure)(); /* in the second table */
  bool replaceable;
};

std::span<const TableLine> tableLines();

}  // namespace tovk
