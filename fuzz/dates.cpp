/* Dates of documents: whatever is read can be moved, written, and read again as the same instant. */
#include <string>

#include "decode.h"
#include "support/memory.h"

using namespace tovk;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  startLibrary();
  std::string text(reinterpret_cast<const char*>(data) + 1, size - 1);
  BXDate date = BXDateNew(), again = BXDateNew();
  ignoreErrors([&] {
    BXDateSetTimeFromString(date, text.c_str(), static_cast<int16_t>(data[0] % 7));
    BXCalendarTimeSpan span;
    BXDateCalendarDiff(date, again, &span);
    Owned<char> written(BXDateGetTimeString(date, kBXDatePDF));
    BXDateSetTimeFromString(again, written.get(), kBXDatePDF);
    if (BXDateCompare(date, again)) std::abort();
  });
  BXDateDestroy(date);
  BXDateDestroy(again);
  return 0;
}
