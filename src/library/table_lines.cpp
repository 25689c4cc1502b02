/* Builds `tableLines()` from the files in tables/. Do not include a public header here: every function
 * that a table names is declared below as `void name()`, which would conflict with its real declaration. */
#include "frame/table_lines.h"

#define TABLE(...)
#define SELECTOR(number, name) extern "C" void name();
#define REPLACEABLE(number, name) SELECTOR(number, name)
#define CHECKED(number, checked, name) SELECTOR(number, checked) SELECTOR(number, name)
#include "all_tables.inc"
#undef TABLE
#undef SELECTOR
#undef REPLACEABLE
#undef CHECKED

namespace tovk {
namespace {

constexpr TableLine selector(int32_t number, void (*first)(), void (*second)(), bool replaceable) {
  return {nullptr, 0, 0, 0, number, 0, kAtStart, first, second, replaceable};
}

#define TABLE(server, firstVersion, lastVersion, tableVersion, selectors, tables, time) \
  {server, firstVersion, lastVersion, tableVersion, selectors, tables, time, nullptr, nullptr, false},
#define SELECTOR(number, name) selector(number, name, name, false),
#define REPLACEABLE(number, name) selector(number, name, name, true),
#define CHECKED(number, checked, name) selector(number, checked, name, false),
const TableLine lines[] = {
#include "all_tables.inc"
};

}  // namespace

std::span<const TableLine> tableLines() { return lines; }

}  // namespace tovk
