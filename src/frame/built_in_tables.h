/* Serves the library's own function tables (tables/). A table is built when it is first asked for. */
#pragma once

#include <string_view>

#include "frame/function_tables.h"
#include "frame/table_lines.h"

namespace tovk {

/* Register and unregister the servers of one phase of start-up. */
void serveTables(TableTime time);
void withdrawTables(TableTime time);

/* The plug-in table of one of these servers; null until it was asked for. A replaceable function calls
 * through its entry, so that a replacement serves all of its callers. */
HFT builtTable(std::string_view server);

enum class PDModelSelector : int32_t { save = 70, saveWithParams = 297, selectAlternateImage = 345 };

/* The procedure that a plug-in put into the entry, or the library's own. */
template <class Procedure>
Procedure* replaceable(PDModelSelector selector, Procedure* own) {
  const HFT table = builtTable("PDModel");
  const int32_t entry = static_cast<int32_t>(selector);
  return table && HFTIsEntryPresent(table, entry) ? reinterpret_cast<Procedure*>(table[entry]) : own;
}

}  // namespace tovk
