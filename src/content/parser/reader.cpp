/* PDEReader: the parser in stepwise mode. */
#include "content/doc_data.h"
#include "content/parser/parser.h"
#include "document/document.h"
#include "tovk/pde/streaming.h"

using namespace tovk;

struct PDEReaderRec final : PDEObjectRec {
  static constexpr PDEType kind = kPDEReader;
  explicit PDEReaderRec(ContentSource source)
      : PDEObjectRec(kind, PDEKelObjGetDoc(source.contents)),
        parser(std::make_unique<PDEContentParser>(waiting, source, ParseMode::stepwise)) {}

  void documentCloses() override { parser.reset(); }

  bool hasMore() {
    if (handedOut < waiting->elements.size()) return true;
    waiting->elements.clear();
    handedOut = 0;
    if (!parser) return false;
    const auto fail = onFailure([&] { close(); });
    if (parser->PDEContentParserStep()) parser.reset();
    return !waiting->elements.empty();
  }

  void close() {
    parser.reset();
    waiting->elements.clear();
  }

  /* The elements of the last parsing step. The client has already taken the first `handedOut` of them. */
  const ContentRef waiting = newContent();
  size_t handedOut = 0;
  std::unique_ptr<PDEContentParser> parser; /* null when nothing more can be read */
};

PDEReader PDEReaderCreateFromKelObj(KelObj contents, KelObj resources) {
  return edge([&] {
    const ContentSource source = contentSourceOf(contents, resources);
    PDERequirePermission(contents, kPDPermObjDocument, kPDPermOprExport);
    return PDEObjectCreate<PDEReaderRec>(source).detach();
  });
}

PDEReader PDEReaderCreateFromPDPage(PDPage page) {
  return edge([&] { return PDEReaderCreateFromKelObj(PDPageGetKelObj(&required(page)), kelNullObj); });
}

BXBool PDEReaderHasMoreElements(PDEReader reader) {
  return edge([&] { return checked(reader).hasMore(); });
}

PDEElement PDEReaderGetNextElem(PDEReader reader) {
  return edge([&] {
    return checked(reader).hasMore() ? reader->waiting->elements[reader->handedOut++].detach() : nullptr;
  });
}

void PDEReaderClose(PDEReader reader) {
  edge([&] {
    checked(reader).close();
    reader->DropReference();
  });
}
