/* Rich text from any bytes. What is written from its runs must be well-formed. */
#include "interactive/rich_text/rich_text.h"

#include <cstdlib>

#include "decode.h"
#include "support/cabinets/cabinet.h"
#include "support/text/text.h"

using namespace tovk;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  startLibrary();
  BXExceptionFrameGuard guard;
  const CabHolder runs(BXCabNew()), again(BXCabNew());
  const BXStm stream = BXMemStmRdOpen(data, size);
  PDRichTextParseStm(stream, runs.get(), nullptr);
  BXStmClose(stream);
  const TextHolder written(PDRichTextToXML(runs.get(), BXCabGetCab(runs.get(), "0"), true));
  if (PDRichTextParseText(written.get(), again.get(), nullptr)) abort();
  return 0;
}
