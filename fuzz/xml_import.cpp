/* Objects from any XML: as a whole document, then into an array of it. */
#include "decode.h"
#include "interactive/xml/chain_parser.h"

using namespace tovk;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  startLibrary();
  BXExceptionFrameGuard guard;
  const KelDoc doc = KelDocCreate(0);
  XMLParserRec* parser = XMLParserNewKelImporter();
  for (bool whole : {true, false}) {
    const BXStm stream = BXMemStmRdOpen(data, size);
    ignoreErrors([&] {
      if (whole) return XMLParserParse(parser, stream, doc);
      XMLParserParseIntoObject(parser, stream, KelNewArray(doc, true, 0));
    });
    BXStmClose(stream);
  }
  XMLParserDestroy(parser);
  KelDocClose(doc);
  return 0;
}
