/* Linearized files that arrive in pieces: what their heads and hints say decides what is read, and where. */
#include <algorithm>
#include <cstring>

#include "decode.h"
#include "document/document.h"
#include "document/read_ahead.h"
#include "support/files/file.h"

using namespace tovk;

namespace {

// Serves the input through a file system of its own, whose procedures share these variables, and
// opens it as a PDF without repair. The bytes and the length must be set before the file is
// opened. lookAt then asks for pages and other parts ahead of time, and a request for a range
// outside the file aborts the run.
const uint8_t* bytes;
int32_t length, position;

BXFileSysRec slowFileSys() {
  BXFileSysRec record = {};
  record.size = sizeof record;
  // The handle is just an address that is not null. The other procedures ignore it, so there can
  // be one open file at a time.
  record.open = [](BXPathName, uint16_t, BXMDFile* handle) -> BXErrorCode {
    *handle = reinterpret_cast<BXMDFile>(&bytes);
    return 0;
  };
  record.close = [](BXMDFile) -> BXErrorCode { return 0; };
  record.flush = [](BXMDFile) -> BXErrorCode { return 0; };
  record.setPos = [](BXMDFile, int32_t to) -> BXErrorCode {
    position = to;
    return 0;
  };
  record.getPos = [](BXMDFile, int32_t* out) -> BXErrorCode {
    *out = position;
    return 0;
  };
  record.getEOF = [](BXMDFile, int32_t* out) -> BXErrorCode {
    *out = length;
    return 0;
  };
  record.read = [](void* buffer, int32_t, int32_t count, BXMDFile, BXErrorCode* error) -> int32_t {
    *error = 0;
    // Cuts the count to what is left: with length 100 and position 90, a request for 20 gives 10.
    // At position 120 it gives 0, and the min below keeps the source pointer at the end of the
    // data.
    count = std::clamp(length - position, 0, count);
    memcpy(buffer, bytes + std::min(position, length), static_cast<size_t>(count));
    position += count;
    return count;
  };
  record.getFileSysName = []() -> BXAtom { return BXAtomFromString("fuzzed"); };
  record.copyPathName = [](BXPathName path) { return path; };
  record.disposePathName = [](BXPathName) {};
  record.getFileFlags = [](BXMDFile) -> uint32_t { return kBXFileSlow | kBXFileTakesRequests | 0x10; };
  record.yield = [](BXMDFile) {};
  record.mreadRequest = [](BXMDFile, BXFile, const BXFileRange* ranges, int32_t count) -> BXErrorCode {
    for (int32_t i = 0; i < count; ++i) {
      // Comparing with length - offset avoids a sum that could overflow. In a file of 100 bytes,
      // offset 90 with length 10 passes and length 11 does not.
      const bool inside =
          ranges[i].offset >= 0 && ranges[i].length > 0 && ranges[i].length <= length - ranges[i].offset;
      if (!inside) std::abort();
    }
    return 0;
  };
  return record;
}

void lookAt(PDDoc doc) {
  const int32_t pages = PDDocGetNumPages(doc);
  PDDocReadAheadPages(doc, 0, pages);
  // The page count comes from the file and may be huge, so at most 20 pages are acquired, each
  // under its own guard.
  for (int32_t page = 0; page < std::min(pages, 20); ++page)
    ignoreErrors([&] { PDPageRelease(PDDocAcquirePage(doc, page)); });
  for (uint32_t flag :
       {kPDReadAheadForm, kPDReadAheadStructure, kPDReadAheadRenditions, kPDReadAheadPageLabels})
    PDDocReadAhead(doc, flag);
  PDDocReadAheadBookmarks(doc);
  PDDocReadAheadDests(doc);
  PDDocReadAheadInfoDict(doc);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  startLibrary();
  static const BXFileSysRec fileSys = slowFileSys();
  bytes = data;
  length = static_cast<int32_t>(size);
  BXFile file = nullptr;
  // A result other than zero is an error code, and then there is no file to close.
  if (BXFileSysOpenFile(&fileSys, reinterpret_cast<BXPathName>(&bytes), kBXFileRead, &file)) return 0;
  ignoreErrors([&] {
    PDDoc doc = PDDocOpenFromBXFile(file, nullptr, false);
    // The inner guard lets the document be closed even when lookAt raises. If opening raises, the
    // outer guard goes straight on to closing the file.
    ignoreErrors([&] { lookAt(doc); });
    PDDocClose(doc);
  });
  BXFileClose(file);
  return 0;
}
