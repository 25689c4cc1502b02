/* Serves the library's own function tables (tables/). A table is built when somebody first asks for it. */
#pragma once

#include "frame/function_tables.h"
#include "frame/table_lines.h"

namespace tovk {

/* Registers the servers whose time has come, and takes the same ones back. */
void serveTables(TableTime time);
void withdrawTables(TableTime time);

}  // namespace tovk
