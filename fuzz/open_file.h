/* Opens a document from the fuzzer's data and looks at all of its objects. */
#pragma once

#include "decode.h"
#include "objects/xref/open.h"
#include "support/files/file.h"
#include "support/files/file_classes.h"

template <class Read>
void readDocument(const uint8_t* data, size_t size, Read read) {
  using namespace tovk;
  startLibrary();
  BXExceptionFrameGuard guard;
  File file = File::Open(TempPathName(BXGetRamFileSys()), kBXFileRead | kBXFileWrite | kBXFileCreate);
  BXFileWrite(file.Get(), data, static_cast<int32_t>(size));
  KelDoc doc = KelDocNew(false);
  ignoreErrors([&] {
    KelDocSetFile(doc, file.Get());
    read(doc);
    KelDocForEachIndirect(doc, 1, [&](KelIndirectEntry* entry) {
      if (entry->state != kelFree) ignoreErrors([&] { KelObjGetType(KelObjFromEntry(entry)); });
      return true;
    });
  });
  KelDocClose(doc);
}
