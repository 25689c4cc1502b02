/*
 * Opens libcups at run time and hands out one table of its functions, which all callers share.
 */
#include "platform/printer/cups.h"

#include <optional>

#include "platform/printer/error_codes.h"
#include "support/errors.h"
#include "support/os/module.h"

namespace tovk::printer {
namespace {

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
Cups load() {
  /* Never unloaded: libcups leaves handlers installed. */
  static std::optional<Module>& library = *new std::optional<Module>;
  require(!attempt([] { library.emplace("libcups.so.2"); }), err::noPrintingSystem);
  Cups functions;
// A function that the library lacks counts as no printing system, so callers need not test the
// pointers.
#define TOVK_CUPS_BIND(name)                                                       \
  functions.name = reinterpret_cast<decltype(&::name)>(library->procedure(#name)); \
  require(functions.name, err::noPrintingSystem);
  TOVK_CUPS_FUNCTIONS(TOVK_CUPS_BIND)
#undef TOVK_CUPS_BIND
  return functions;
}
#pragma GCC diagnostic pop

}  // namespace

const Cups& cups() {
  // If load() raises, the static stays uninitialized and the next call tries again.
  static const Cups functions = load();
  return functions;
}

}  // namespace tovk::printer
