/* What plug-ins get in place of the functions that hand out text: the same, after asking whether the document
 * allows copying. The first tables of "PDModel" and "CoreTool" hold them (library/tables). */
#include "document/document.h"
#include "text/access/text_access.h"
#include "text/selection/selection.h"

using namespace tovk;

namespace {

/* Of a finder or a selection, which may be null. */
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

/* These two return null in place of raising. */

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
