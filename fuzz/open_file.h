/* Opens a document from the fuzzer's data and looks at all of its objects. */
#pragma once

#include "memory_file.h"
#include "objects/xref/open.h"

template <class Read>
void readDocument(const uint8_t* data, size_t size, Read read) {
  using namespace tovk;
  withMemoryFile(data, size, [&](BXFile file) {
    KelDoc doc = KelDocNew(false);
    ignoreErrors([&] {
      KelDocSetFile(doc, file);
      read(doc);
      KelDocForEachIndirect(doc, 1, [&](KelIndirectEntry* entry) {
        if (entry->state != kelFree) ignoreErrors([&] { KelObjGetType(KelObjFromEntry(entry)); });
        return true;
      });
    });
    KelDocClose(doc);
  });
}
