/* The reader of cabinets. What it accepts must also be written and read back equal. */
#include "decode.h"
#include "support/cabinets/cabinet.h"

using namespace tovk;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  startLibrary();
  CabHolder cabinet(BXCabReadFromStream(BXMemReadStmNew(data, size).get()));
  if (!cabinet) return 0;
  Vector<uint8_t> text;
  IOStm stream = BXVectorWriteStmNew(text);
  BXCabWriteToStream(cabinet.get(), stream.get());
  stream->Flush();
  CabHolder again(BXCabReadFromStream(BXMemReadStmNew(text.data(), text.size()).get()));
  if (!again || !BXCabEqual(cabinet.get(), again.get())) std::abort();
  return 0;
}
