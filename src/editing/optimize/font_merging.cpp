#include "editing/optimize/font_merging.h"

#include "document/document.h"
#include "document/progress.h"
#include "editing/error_codes.h"
#include "editing/optimize/merged_fonts.h"
#include "fonts/records/font.h"
#include "fonts/records/font_table.h"
#include "fonts/temporary/temporary_fonts.h"
#include "graphics/resources/font_enumerator.h"
#include "objects/walks/guarded_walks.h"

namespace tovk {
namespace {

constexpr size_t leastMemory = 0x80000; /* the free bytes that merging needs */
constexpr int32_t pagesInBlock = 100;

constexpr int32_t purgePriority = 145;

BXBool PDDocMergedFontPurgeProc(size_t amount, void* doc);

/* A document's font merging state. Form fonts merge separately from page fonts, since they must keep their
 * names and all their glyphs for text typed later. */
struct PDDocMergedFontRec : DocumentPart {
  explicit PDDocMergedFontRec(PDDoc owner) : doc(owner) {
    BXMemoryPurgeProcAdd(PDDocMergedFontPurgeProc, doc, purgePriority);
  }
  ~PDDocMergedFontRec() override { BXMemoryPurgeProcRemove(PDDocMergedFontPurgeProc, doc); }

  const PDDoc doc;
  int32_t busyCount = 0; /* number of running passes; no purge while above 0 */
  PDDocMergedFontData pageFonts;
  PDDocMergedFontData formFonts;
  Visited arrivingFormFonts;           /* the fonts of form fields that are not yet in the document's form */
  bool programsMayHaveChanged = false; /* fonts were merged, so the realized fonts must be dropped */
};

PDDocMergedFontRec* findRecord(PDDoc doc) { return findDocumentPart<PDDocMergedFontRec>(*doc); }

BXBool PDDocMergedFontPurgeProc(size_t, void* data) {
  const auto doc = static_cast<PDDoc>(data);
  const PDDocMergedFontRec* record = doc->closing ? nullptr : findRecord(doc);
  return record && record->busyCount == 0 && PDDocFreeMergedFontData(doc);
}

/* Returns the document's record, created if missing, and keeps it from being purged until `release`. */
PDDocMergedFontRec& PDDocMergedFontRecAcquire(PDDoc doc) {
  auto& record = documentPart<PDDocMergedFontRec>(*doc, doc);
  ++record.busyCount;
  return record;
}

/* Undoes PDDocMergedFontRecAcquire. Looks the record up again, since a client's callback may have freed it
 * by deleting pages. */
void release(PDDoc doc) {
  if (PDDocMergedFontRec* record = findRecord(doc); record && record->busyCount > 0) --record->busyCount;
}

/* Merges one font. A damaged font is skipped. */
BXBool PDDocMergeFontsEnumProc(PDFont font, PDFontFlags* flags, void* data) {
  auto& record = *static_cast<PDDocMergedFontRec*>(data);
  const bool ofForm =
      (flags && flags->flags & kPDFontOfForm) || record.arrivingFormFonts.contains(font->fontDict);
  PDDocMergedFontData& fonts = ofForm ? record.formFonts : record.pageFonts;
  const size_t merges = fonts.merges();
  unlessDamaged([&] { fonts.ProcessFont(font->fontDict); });
  if (fonts.merges() == merges) return true;
  record.programsMayHaveChanged = true;
  unlessDamaged([&] { PDFontReread(font); });
  return true;
}

void PDDocMergeFontsInPages(PDDoc doc, int32_t first, int32_t last, bool areNew) {
  PDDocMergedFontRec& record = PDDocMergedFontRecAcquire(doc);
  const auto done = onExit([&] { release(doc); });
  const auto refresh = onExit([&] {
    if (std::exchange(record.programsMayHaveChanged, false)) PDDocUnrealizeFonts(doc);
  });
  if (areNew)
    enumFontsOutsideForm(doc, first, last, PDDocMergeFontsEnumProc, &record);
  else
    PDDocEnumFonts(doc, first, last, PDDocMergeFontsEnumProc, &record, nullptr, nullptr);
}

bool mergeInBlocks(PDDoc doc, int32_t first, int32_t last, bool areNew, const ProgressProcs& progress) {
  const int32_t blocks = progress.monitor ? (last - first + 1) / pagesInBlock : 0;
  ProgressScope scope(progress.monitor, progress.monitorData, blocks);
  PDProgressMonitorSetErrorText(progress.monitor, err::consolidatingFonts, progress.monitorData);
  for (int32_t block = 0; block < blocks; ++block, first += pagesInBlock) {
    PDDocMergeFontsInPages(doc, first, first + pagesInBlock - 1, areNew);
    scope.step(block);
    if (progress.cancelled()) return false;
  }
  if (first <= last) PDDocMergeFontsInPages(doc, first, last, areNew);
  return true;
}

bool PDDocMergeFontsInRange(PDDoc doc, int32_t first, int32_t count, bool areNew,
                            const ProgressProcs& progress) {
  PDDocMergedFontRecAcquire(doc);
  const auto done = onExit([&] { release(doc); });
  if (PDDocGetNumPages(doc) == 0) return true;
  int32_t last = count == kPDAllPages ? kPDLastPage : first + count - 1;
  PDDocCheckPageRange(doc, &first, &last, &count);
  const auto refresh = onExit([&] { PDDocRefreshTempFontState(doc); });
  auto forget = onExit([&] { PDDocFreeMergedFontData(doc); });
  if (!mergeInBlocks(doc, first, last, areNew, progress)) return false;
  forget.dismiss();
  return true;
}

}  // namespace

bool PDDocHasMergedFontRec(PDDoc doc) { return findRecord(doc) != nullptr; }

void PDDocNoteFormFont(PDDoc doc, KelObj font) {
  PDDocMergedFontRec& record = PDDocMergedFontRecAcquire(doc);
  const auto done = onExit([&] { release(doc); });
  record.arrivingFormFonts.first(font);
}

bool PDDocFreeMergedFontData(PDDoc doc) { return doc && dropDocumentPart<PDDocMergedFontRec>(*doc); }

bool PDDocMergeFontsForInsertedPages(PDDoc doc, int32_t first, int32_t count, bool areNew,
                                     const ProgressProcs& progress) {
  constexpr size_t memoryToFree = 0x84E20;
  PDDocRequirePerm(doc, kPDPermObjPage, kPDPermOprInsert);
  if (BXGetAvailableMemory() < leastMemory) PDFreeMemory(memoryToFree);
  require(BXGetAvailableMemory() >= leastMemory, err::outOfMemory);
  return PDDocMergeFontsInRange(doc, first, count, areNew, progress);
}

void PDDocMergeFontsForSave(PDDoc doc, const ProgressProcs& progress) {
  if (!doc || BXGetAvailableMemory() < leastMemory) return;
  PDDocFreeMergedFontData(doc);
  PDDocMergeFontsInRange(doc, 0, kPDAllPages, false, progress);
}

}  // namespace tovk
