/* Templates with expressions, over a cabinet that they may change. */
#include "decode.h"
#include "support/cabinets/cabinet.h"
#include "support/errors.h"
#include "support/text/text.h"

using namespace tovk;

// Evaluates the input, read as UTF-8 text, against a fresh cabinet that offers an integer, a text
// and a native procedure. What the evaluation raises is ignored.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  startLibrary();
  ignoreErrors([&] {
    CabHolder cabinet(BXCabNew());
    BXCabPutInt(cabinet.get(), "a", 3);
    BXCabPutText(cabinet.get(), "c:d", textFromUnits(u"x"));
    // The unary plus makes the lambda a plain function pointer, since a closure object itself
    // cannot be cast to a void pointer.
    BXCabPutPointerRaw(cabinet.get(), "f", "BXTextEvalProc", reinterpret_cast<void*>(+[](BXCab arguments) {
                         return BXTextDup(BXCabGetText(arguments, "x"));
                       }),
                       nullptr);
    TextHolder text(BXTextFromSizedUnicode(data, kBXTextUTF8, static_cast<int32_t>(size)));
    BXTextEval(text.get(), cabinet.get());
  });
  return 0;
}
