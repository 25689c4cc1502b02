/* PDEReader: the parser in stepwise mode. */
#include <algorithm>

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
    if (!waiting->elements.empty()) return true;
    if (!parser) return false;
    const auto fail = onFailure([&] { close(); });
    if (parser->PDEContentParserStep()) parser.reset();
    std::ranges::reverse(waiting->elements);
    return !waiting->elements.empty();
  }

  PDEElementRec* next() {
    if (!hasMore()) return nullptr;
    ElementRef element = std::move(waiting->elements.back());
    waiting->elements.pop_back();
    return element.detach();
  }

  void close() {
    parser.reset();
    waiting->elements.clear();
  }

  /* What is left of the elements of the last parsing step, which can be very many. The next one is at the
   * end, where it is quickly removed. */
  const ContentRef waiting = newContent();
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
  return edge([&] { return checked(reader).next(); });
}

void PDEReaderClose(PDEReader reader) {
  edge([&] {
    checked(reader).close();
    reader->DropReference();
  });
}
