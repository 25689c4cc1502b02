#include "editing/optimize/font_merging.h"

#include "document/document.h"
#include "document/progress.h"
#include "editing/error_codes.h"
#include "editing/optimize/merged_fonts.h"
#include "fonts/records/font.h"
#include "fonts/records/font_table.h"
#include "fonts/temporary/temporary_fonts.h"

namespace tovk {
namespace {

constexpr size_t leastMemory = 0x80000;
constexpr int32_t pagesInBlock = 100;

/* A form's fonts must keep their names and all their glyphs for what is typed later, so they merge apart. */
struct PDDocMergedFontRec : DocumentPart {
  PDDocMergedFontData pageFonts;
  PDDocMergedFontData formFonts;
};

const char recordKey = 0;

/* A font that cannot be read stays as it is. */
BXBool PDDocMergeFontsEnumProc(PDFont font, PDFontFlags* flags, void* doc) {
  auto& record = documentPart<PDDocMergedFontRec>(*static_cast<PDDoc>(doc), &recordKey);
  PDDocMergedFontData& fonts = flags && flags->flags & kPDFontOfForm ? record.formFonts : record.pageFonts;
  const size_t merges = fonts.merges();
  unlessDamaged([&] { fonts.ProcessFont(font->fontDict); });
  if (fonts.merges() != merges) PDFontReread(font);
  return true;
}

void PDDocMergeFontsInPages(PDDoc doc, int32_t first, int32_t last) {
  PDDocEnumFonts(doc, first, last, PDDocMergeFontsEnumProc, doc, nullptr, nullptr);
}

bool mergeInBlocks(PDDoc doc, int32_t first, int32_t last, const ProgressProcs& progress) {
  const int32_t blocks = progress.monitor ? (last - first + 1) / pagesInBlock : 0;
  ProgressScope scope(progress.monitor, progress.monitorData, blocks);
  PDProgressMonitorSetErrorText(progress.monitor, err::consolidatingFonts, progress.monitorData);
  for (int32_t block = 0; block < blocks; ++block, first += pagesInBlock) {
    PDDocMergeFontsInPages(doc, first, first + pagesInBlock - 1);
    scope.step(block);
    if (progress.cancelled()) return false;
  }
  if (first <= last) PDDocMergeFontsInPages(doc, first, last);
  return true;
}

bool PDDocMergeFontsInRange(PDDoc doc, int32_t first, int32_t count, const ProgressProcs& progress) {
  documentPart<PDDocMergedFontRec>(*doc, &recordKey);
  if (PDDocGetNumPages(doc) == 0) return true;
  int32_t last = count == kPDAllPages ? kPDLastPage : first + count - 1;
  PDDocCheckPageRange(doc, &first, &last, &count);
  const auto refresh = onExit([&] {
    PDDocUnrealizeFonts(doc); /* those that absorbed others have new programs */
    PDDocRefreshTempFontState(doc);
  });
  auto forget = onExit([&] { PDDocFreeMergedFontData(doc); });
  if (!mergeInBlocks(doc, first, last, progress)) return false;
  forget.dismiss();
  return true;
}

}  // namespace

bool PDDocHasMergedFontRec(PDDoc doc) { return doc->parts.contains(&recordKey); }

bool PDDocFreeMergedFontData(PDDoc doc) { return doc && doc->parts.erase(&recordKey) > 0; }

bool PDDocMergeFontsForInsertedPages(PDDoc doc, int32_t first, int32_t count,
                                     const BXProgressMonitorProcs* monitor, void* monitorData,
                                     BXCancelProc cancel, void* cancelData) {
  constexpr size_t memoryToFree = 0x84E20;
  PDDocRequirePerm(doc, kPDPermObjPage, kPDPermOprInsert);
  if (BXGetAvailableMemory() < leastMemory) PDFreeMemory(memoryToFree);
  require(BXGetAvailableMemory() >= leastMemory, err::outOfMemory);
  return PDDocMergeFontsInRange(doc, first, count, {monitor, monitorData, cancel, cancelData});
}

void PDDocMergeFontsForSave(PDDoc doc, const ProgressProcs& progress) {
  if (!doc || BXGetAvailableMemory() < leastMemory) return;
  PDDocFreeMergedFontData(doc);
  PDDocMergeFontsInRange(doc, 0, kPDAllPages, progress);
}

}  // namespace tovk
