/*
 * Recognizes a linearized file by parsing the first object after the "%PDF-" header, and gives the
 * reader the layout values from which it plans its requests.
 */
#include "save/linearized/start.h"

#include "objects/syntax/parser.h"
#include "support/streams/kinds.h"

namespace tovk {

std::optional<LinearizedStart> CheckLinearizationDict(std::string_view head, uint32_t fileLength) {
  const size_t header = head.find("%PDF-");
  if (header == head.npos) return std::nullopt;
  LinearizedStart found;
  found.headerOffset = static_cast<uint32_t>(header);
  bool fits = false;
  // `fits` is set only by the last statement, so damage met while parsing, like the early return,
  // yields nullopt.
  unlessDamaged([&] {
    ObjParser parser(BXMemReadStmNew(head.data(), head.size()), header);
    ObjTree tree;
    ObjParserReadIndirectObject(parser, tree);
    found.end = static_cast<uint32_t>(ObjParserTell(parser) - header);
    const ObjValue dict = tree.value();
    if (!dict.Get("Linearized").IsNotNull() || dict.Get("Linearized").AsReal() > 1) return;
    LinearizationParams& params = found.params;
    params.length = dict.Get("L").AsUInt32();
    params.mainXref = dict.Get("T").AsUInt32();
    params.hintOffset = dict.Get("H").GetAt(0).AsUInt32();
    params.hintLength = dict.Get("H").GetAt(1).AsUInt32();
    params.firstPage = dict.Get("P").IsNotNull() ? dict.Get("P").AsUInt32() : 0;
    params.firstPageObj = dict.Get("O").AsUInt32();
    params.pageCount = dict.Get("N").AsUInt32();
    params.firstPageEnd = dict.Get("E").AsUInt32();
    // L may be less than what follows the header, as after an incremental update: with the header
    // at 10 in 5010 bytes, 4000 passes but 5001 fails.
    fits = params.length <= fileLength - header && params.firstPageEnd < params.length &&
           params.firstPage < params.pageCount;
  });
  if (!fits) return std::nullopt;
  return found;
}

}  // namespace tovk
