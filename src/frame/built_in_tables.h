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

}  // namespace tovk
