/* Wrappers, for plug-ins, of the functions that return text: each first checks that the document permits
 * copying. They are entered in the HFTs "PDModel" and "CoreTool" (library/tables). */
#include "document/document.h"
#include "text/access/text_access.h"
#include "text/selection/selection.h"

using namespace tovk;

namespace {

/* Raises unless the document of `holder` permits copying. `holder` is a finder, a selection or null. */
void requireCopying(const DocumentObserver* holder) {
  edge([&] { PDDocRequirePerm(holder ? holder->doc : nullptr, kPDPermObjDocument, kPDPermOprExport); });
}

bool allowsCopying(PDDoc doc) {
  return PDDocPermRequest(doc, kPDPermObjDocument, kPDPermOprExport, nullptr) == 0;
}

}  // namespace

extern "C" {

void PDWordFinderAcquireWordListChecked(PDWordFinder finder, int32_t page, PDWord* first, PDWord** xyTable,
                                        PDWord** orderTable, int32_t* count) {
  requireCopying(finder);
  PDWordFinderAcquireWordList(finder, page, first, xyTable, orderTable, count);
}

void PDWordFinderAcquireVisibleWordListChecked(PDWordFinder finder, int32_t page, PDOCContext context,
                                               PDWord* first, PDWord** xyTable, PDWord** orderTable,
                                               int32_t* count) {
  requireCopying(finder);
  PDWordFinderAcquireVisibleWordList(finder, page, context, first, xyTable, orderTable, count);
}

BXBool PDWordFinderEnumWordsChecked(PDWordFinder finder, int32_t page, PDWordProc procedure,
                                    void* clientData) {
  requireCopying(finder);
  return PDWordFinderEnumWords(finder, page, procedure, clientData);
}

BXBool PDWordFinderEnumVisibleWordsChecked(PDWordFinder finder, int32_t page, PDOCContext context,
                                           PDWordProc procedure, void* clientData) {
  requireCopying(finder);
  return PDWordFinderEnumVisibleWords(finder, page, context, procedure, clientData);
}

void PDTextSelectEnumTextHostChecked(PDTextSelect selection, PDTextSelectTextProc procedure,
                                     void* clientData) {
  requireCopying(selection);
  PDTextSelectEnumTextHost(selection, procedure, clientData);
}

void PDTextSelectEnumTextUCSChecked(PDTextSelect selection, PDTextSelectTextProc procedure,
                                    void* clientData) {
  requireCopying(selection);
  PDTextSelectEnumTextUCS(selection, procedure, clientData);
}

/* These two return null instead of raising when copying is not permitted. */

PDDocTextObj CoreToolTextAccessNewChecked(PDDoc doc, PDWordFinder finder, uint32_t flags,
                                          const PDTextKindPair* kinds, uint16_t kindCount) {
  return allowsCopying(doc) ? CoreToolTextAccessNew(doc, finder, flags, kinds, kindCount) : nullptr;
}

PDTextWordList CoreToolTextAccessNewCheckedForObj(PDDocTextObj object, int32_t page, uint16_t kind,
                                                  uint16_t part) {
  return allowsCopying(object ? object->doc() : nullptr)
             ? CoreToolTextAccessNewForObj(object, page, kind, part)
             : nullptr;
}

}  // extern "C"
