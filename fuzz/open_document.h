/* Opens a PDF document from the fuzzer's data, with repair. */
#pragma once

#include <string_view>

#include "document/document.h"
#include "memory_file.h"

/* Calls `use` with the document, unless it does not open. What `use` raises is fine. */
template <class Use>
void withDocument(const void* data, size_t size, Use use) {
  using namespace tovk;
  withMemoryFile(data, size, [&](BXFile file) {
    PDDoc doc = nullptr;
    ignoreErrors([&] { doc = PDDocOpenFromBXFile(file, nullptr, true); });
    if (!doc) return;
    ignoreErrors([&] { use(doc); });
    PDDocClose(doc);
  });
}

/* Takes each step with the document, whatever the ones before it raised. */
inline void runSteps(const void* data, size_t size, std::initializer_list<void (*)(PDDoc)> steps) {
  withDocument(data, size, [&](PDDoc doc) {
    for (auto* step : steps) tovk::ignoreErrors([&] { step(doc); });
  });
}
