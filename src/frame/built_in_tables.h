/* Makes the library's own function tables (HFTs, listed in library/tables/) available, each through a
 * named server. A table is built when it is first asked for. */
#pragma once

#include <string_view>

#include "frame/function_tables.h"
#include "frame/table_lines.h"

namespace tovk {

/* These two register and unregister the servers whose tables become available at the start-up phase
 * `time`. */
void serveTables(TableTime time);
void withdrawTables(TableTime time);

/* Returns the table that the named server gives to plug-ins; null until someone has asked for it. A
 * function that plug-ins may replace calls through its entry in this table, so that all callers reach the
 * replacement. */
HFT builtTable(std::string_view server);

enum class PDModelSelector : int32_t { save = 70, saveWithParams = 297, selectAlternateImage = 345 };

/* Returns the procedure now in the PDModel table at `selector`, which a plug-in may have replaced, or
 * `own` if that table has not been built. */
template <class Procedure>
Procedure* replaceable(PDModelSelector selector, Procedure* own) {
  const HFT table = builtTable("PDModel");
  const int32_t entry = static_cast<int32_t>(selector);
  return table && HFTIsEntryPresent(table, entry) ? reinterpret_cast<Procedure*>(table[entry]) : own;
}

}  // namespace tovk
