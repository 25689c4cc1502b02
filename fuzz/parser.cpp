/* Objects one after the other, with and without labels. */
#include "objects/syntax/parser.h"

#include "decode.h"

using namespace tovk;

namespace {

/* Touches every node, to show that all of them are inside the tree. */
uint64_t sum(ObjValue value) {
  uint64_t total = value.Type();
  if (value.Type() == kelString || value.Type() == kelName) {
    for (char c : value.text()) total += static_cast<uint8_t>(c);
  } else if (value.Type() == kelArray) {
    for (uint32_t n = 0; n < value.Count(); ++n) total += sum(value.GetAt(n));
  } else if (value.Type() == kelDict || value.Type() == kelStream) {
    for (uint32_t n = 0; n < value.pairs(); ++n) total += value.keyAt(n).size() + sum(value.valueAt(n));
  }
  return total;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  startLibrary();
  for (bool labelled : {false, true}) {
    ObjParser parser(BXMemReadStmNew(data, size));
    ignoreErrors([&] {
      for (ObjTree tree;;) {
        labelled ? ObjParserReadIndirectObject(parser, tree) : ObjParserReadObject(parser, tree, true);
        volatile uint64_t total = sum(tree.value());
        (void)total;
      }
    });
  }
  return 0;
}
