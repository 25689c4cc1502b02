/* Serves the library's own function tables (tables/). A table is built when somebody first asks for it. */
#pragma once

#include <string_view>

#include "frame/function_tables.h"
#include "frame/table_lines.h"

namespace tovk {

/* Registers the servers whose time has come, and takes the same ones back. */
void serveTables(TableTime time);
void withdrawTables(TableTime time);

/* The table that plug-ins got from one of these servers; null while nobody has asked for it. A function whose
 * entry is replaceable calls what stands there, so that a replacement serves all of its callers. */
HFT builtTable(std::string_view server);

enum class PDModelSelector : int32_t { save = 70, saveWithParams = 297, selectAlternateImage = 345 };

/* The procedure that a plug-in may have put into the table that plug-ins get, or the library's own. */
template <class Procedure>
Procedure* replaceable(PDModelSelector selector, Procedure* own) {
  const HFT table = builtTable("PDModel");
  const int32_t entry = static_cast<int32_t>(selector);
  return table && HFTIsEntryPresent(table, entry) ? reinterpret_cast<Procedure*>(table[entry]) : own;
}

}  // namespace tovk
