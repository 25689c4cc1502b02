/* Turns the writer's output into a stream object, for a whole content and for a PDEWriter. */
#include "content/writer/write.h"

#include "content/borrowed_resources.h"
#include "content/copied_layers.h"
#include "content/object_cache.h"
#include "content/page_cache.h"
#include "content/state.h"
#include "content/writer/writer.h"
#include "document/document.h"
#include "document/pages/page_matrices.h"
#include "objects/streams/stream.h"
#include "objects/walks/guarded_walks.h"
#include "tovk/pde/streaming.h"

namespace tovk {
namespace {

/* With the preference OptimizeForSpeed, gives a Flate filter without parameters a low Effort. That takes
 * less than half the time of the default, and makes content streams about a fifth larger. */
PDEFilters withPreferredEffort(PDEFilters filters, KelDoc doc) {
  // The loop works on the by-value copy of the filters, so the caller's array keeps its empty
  // parameters.
  constexpr int32_t lowEffort = 2;
  if (!contentState().optimizeForSpeed) return filters;
  for (PDEFilterSpec& filter : filters) {
    // A filter that came with parameters of either kind is skipped, so an explicit choice by the
    // caller wins over the preference.
    if (filter.name != atoms::FlateDecode || !isNull(filter.encodeParms) || !isNull(filter.decodeParms))
      continue;
    filter.encodeParms = KelNewDict(doc, false, 1);
    putInteger(filter.encodeParms, atoms::Effort, lowEffort);
  }
  return filters;
}

// Ends `writer` and wraps its bytes in a new stream object. The braced result is evaluated from
// left to right, so finish() has added any ProcSet to the resources before they are handed out.
// Call this once per writer, since finish() moves the data out of the buffer.
WrittenContent PDEContentWriterFinish(PDEContentWriterState& writer, uint32_t flags,
                                      const PDEContentAttrs& attrs, const PDEFilters& filters) {
  const KelDoc doc = KelObjGetDoc(writer.resources());
  const KelObj dict = KelNewDict(doc, false, 0);
  if (flags & kPDEContentToForm) {
    putName(dict, atoms::Subtype, atoms::Form);
    KelDictPut(dict, atoms::BBox, PDEKelRectToArray(doc, attrs.bbox));
    // Without the flag the form gets no Matrix entry, which PDF reads as the identity.
    if (attrs.flags & kPDEFormMatrix) KelDictPut(dict, atoms::Matrix, PDEKelMatrixToArray(doc, attrs.matrix));
  }
  return {newStream(dict, withPreferredEffort(filters, doc), writer.finish(), StreamData::decoded),
          writer.resources()};
}

/* Gives the new contents of the page the default color spaces of its present resources. */
void keepDefaultSpaces(PDEContentWriterState& writer, KelObj page) {
  // This content is only a carrier between the two calls. The lookup includes inherited entries,
  // because a page may take its Resources from a parent node. It has to run before putIntoPage,
  // which replaces the dictionary that is read here.
  const ContentRef defaults = newContent();
  readDefaultSpaces(*defaults, KelDictGetInherited(page, atoms::Resources));
  writer.addDefaultSpaces(*defaults);
}

void writeAll(PDEContentWriterState& writer, const PDEContentRec& content) {
  // One copy map covers both the elements and the default spaces. The layers are registered after
  // both, so a failure on the way registers none.
  const PDEWriterCopyMap copyMap(KelObjGetDoc(writer.resources()));
  writer.PDEContentWriterWriteElems(&content);
  writer.addDefaultSpaces(content);
  registerCopiedLayers(copyMap);
}

}  // namespace

WrittenContent writeContent(const PDEContentRec& content, uint32_t flags, const PDEContentAttrs& attrs,
                            KelDoc doc, const PDEFilters& filters) {
  PDEContentWriterState writer(doc, flags, attrs, content.inheritsState);
  writeAll(writer, content);
  return PDEContentWriterFinish(writer, flags, attrs, filters);
}

void putIntoPage(const WrittenContent& written, KelObj page) {
  // Runs while the page still has its old Resources, which are replaced below. Damage met here
  // does not keep the page from getting its new contents.
  unlessDamaged([&] { giveResourcesToAppearances(page); });
  KelDictPut(page, atoms::Contents, written.stream);
  KelDictPut(page, atoms::Resources, written.resources);
}

// Writes the whole content and merges the resources before it changes the stream, so a content
// that cannot be written leaves the stream's data and filters as they were.
void writeIntoStream(const PDEContentRec& content, KelObj stream, KelObj shared) {
  const KelObj dict = KelStreamDict(stream);
  const bool isGlyph = content.attrs.flags & (kPDESetCacheDevice | kPDESetCharWidth);
  PDEContentWriterState writer(KelObjGetDoc(stream), isGlyph ? kPDEContentToCharProc : kPDEContentToForm,
                               content.attrs, content.inheritsState);
  // Must come before writeAll, because the names chosen there become part of the written operators
  // and can't be changed afterwards. A stream with the ID 12 passes "S12".
  if (isDict(shared)) writer.resourceNames().avoidNamesOf(shared, "S" + std::to_string(KelObjGetID(stream)));
  writeAll(writer, content);
  const IOStm data = writer.finish();
  const KelObj resources = writer.resources();
  if (isDict(shared)) PDEMergeResourcesDict(&shared, KelObjGetDoc(stream), &resources);

  const KelObj filter = KelDictGet(dict, atoms::Filter), decodeParms = KelDictGet(dict, atoms::DecodeParms);
  // putFilters changes the dictionary before the data is replaced. If a step in between fails, the
  // old data would be described by the new filters, so the old entries are put back.
  const auto undo = onFailure([&] {
    KelDictPut(dict, atoms::Filter, filter);
    KelDictPut(dict, atoms::DecodeParms, decodeParms);
  });
  const KelObj encodeParms =
      putFilters(dict, withPreferredEffort(contentFiltersOf(stream), KelObjGetDoc(stream)));
  KelStreamSetDataInternal(stream, data, -1, true, dict, encodeParms, -1, false);
  KelDictRemove(dict, atoms::F); /* F names an external file, which no longer holds the data */
  KelDictPut(dict, atoms::Resources, resources);
  PDEObjCacheNoteChange(stream);
}

}  // namespace tovk

using namespace tovk;

// Without `attrs` the content's own attributes apply. The two results are assigned only after the
// writing has succeeded, so a failure leaves the caller's variables untouched.
void PDEContentToKelObj(PDEContent content, uint32_t flags, const PDEContentAttrs* attrs, uint32_t attrsSize,
                        KelDoc doc, const PDEFilterArray* filters, KelObj* stream, KelObj* resources) {
  edge([&] {
    checked(content);
    require(doc && stream && resources);
    const WrittenContent written = writeContent(
        *content, flags, attrs ? takeRecord(attrs, attrsSize) : content->attrs, doc, filtersOf(filters));
    *stream = written.stream;
    *resources = written.resources;
  });
}

/* ---- PDEWriter ---- */

struct PDEWriterRec final : PDEObjectRec {
  static constexpr PDEType kind = kPDEWriter;
  PDEWriterRec(KelDoc doc, const PDEContentAttrs& attrs)
      : PDEObjectRec(kind, doc),
        doc(doc),
        attrs(attrs),
        writerState(std::make_unique<PDEContentWriterState>(doc, kPDEContentToPage, attrs, false)) {}

  // Drops the state along with the document's objects that it holds. A later PDEWriterPut finds no
  // state to write to.
  void documentCloses() override { writerState.reset(); }

  // The flags arrive after the elements have been written for a page, so they affect only the
  // stream dictionary: kPDEContentToForm adds Subtype and BBox here, but changes no operator.
  WrittenContent finish(uint32_t flags, const PDEFilters& filters) {
    // Taking the state out first uses up the writer even if the next line fails.
    const auto state = std::move(writerState);
    return PDEContentWriterFinish(required(state.get()), flags, attrs, filters);
  }

  const KelDoc doc;
  const PDEContentAttrs attrs;
  // Set only for a writer made from a page; PDEWriterClose installs the result there.
  KelObj pageObj = {};
  std::unique_ptr<PDEContentWriterState> writerState; /* null once writing has finished or failed */
};

// The caller receives the reference that detach() gives up, and returns it through PDEWriterClose.
PDEWriter PDEWriterCreateFromKelDocEx(KelDoc doc, const PDEContentAttrs* attrs, uint32_t size) {
  return edge([&] {
    require(doc);
    return PDEObjectCreate<PDEWriterRec>(doc, attrs ? takeRecord(attrs, size) : PDEContentAttrs{}).detach();
  });
}

PDEWriter PDEWriterCreateFromKelDoc(KelDoc doc) { return PDEWriterCreateFromKelDocEx(doc, nullptr, 0); }

PDEWriter PDEWriterCreateFromPDPage(PDPage page) {
  return edge([&] {
    const PDEWriter writer = PDEWriterCreateFromKelDoc(checked(page).doc->kel);
    writer->pageObj = page->page;
    return writer;
  });
}

void PDEWriterPut(PDEWriter writer, PDEElement element) {
  edge([&] {
    checked(writer);
    PDECheckElement(element);
    PDEContentWriterState& state = required(writer->writerState.get());
    // A failed write can leave an operator or a level half written, so nothing more may be added
    // and no stream can be made. The checks above come first, so a rejected element does not cost
    // the writer its state.
    const auto fail = onFailure([&] { writer->writerState.reset(); });
    const PDEWriterCopyMap copyMap(writer->doc);
    state.write(*element);
    registerCopiedLayers(copyMap);
  });
}

// Uses up the state but not the writer, which still has to be closed. PDEWriterClose then leaves
// the page alone.
void PDEWriterToKelObj(PDEWriter writer, uint32_t flags, uintptr_t, const PDEFilterArray* filters,
                       KelObj* stream, KelObj* resources) {
  edge([&] {
    checked(writer);
    require(stream && resources);
    const WrittenContent written = writer->finish(flags, filtersOf(filters));
    *stream = written.stream;
    *resources = written.resources;
  });
}

void PDEWriterClose(PDEWriter writer) {
  edge([&] {
    // Takes over the caller's reference, so it is released on each way out, including a failure
    // below.
    const auto held = PDERef<PDEWriterRec>::adopt(&checked(writer));
    // There is nothing to install if the output was already taken, if a write failed, or if the
    // writer has no page.
    if (!writer->writerState || !isDict(writer->pageObj)) return writer->writerState.reset();
    const AcquiredPDPage page(acquirePageOf(writer->pageObj));
    keepDefaultSpaces(*writer->writerState, writer->pageObj);
    putIntoPage(writer->finish(0, {}), writer->pageObj);
    if (page) contentState().pageCache->announceNewContents(page);
  });
}
