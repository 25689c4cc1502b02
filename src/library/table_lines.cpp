/* Reads the files in tables/. Do not include a public header here: every function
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

#define SELECTOR(...)
#define REPLACEABLE(...)
#define CHECKED(...)
#define TABLE(...) {__VA_ARGS__},
constexpr ServedTable tables[] = {
#include "all_tables.inc"
};
#undef SELECTOR
#undef REPLACEABLE
#undef CHECKED
#undef TABLE

}  // namespace

std::span<const ServedTable> servedTables() { return tables; }

/* The lines are code, since an array of them would have to be relocated whenever a process starts. */
void forEachSelector(const ServedTable& wanted, const std::function<void(const TableSelector&)>& visit) {
  const auto selector = [&](int32_t number, void (*first)(), void (*second)(), bool replaceable)
                            __attribute__((noinline)) { visit({number, first, second, replaceable}); };
  const ptrdiff_t place = &wanted - tables + 1;
  ptrdiff_t tablesSoFar = 0;
#define TABLE(...) ++tablesSoFar;
#define SELECTOR(number, name) \
  if (tablesSoFar == place) selector(number, name, name, false);
#define REPLACEABLE(number, name) \
  if (tablesSoFar == place) selector(number, name, name, true);
#define CHECKED(number, checked, name) \
  if (tablesSoFar == place) selector(number, checked, name, false);
#include "all_tables.inc"
}

}  // namespace tovk
