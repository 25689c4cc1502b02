/* Variants of some functions that first check the document's permissions. Plug-ins get them through the
 * first "PDModel" HFT (library/tables/pd_model.def). */
#include "document/document.h"
#include "tovk/pd/annotations.h"
#include "tovk/pd/notes.h"

using namespace tovk;

namespace {

void requireForDoc(PDDoc doc, int32_t object, int32_t operation) {
  edge([&] { PDDocRequirePerm(&checked(doc), object, operation); });
}

void requireForAnnots(PDPage page, int32_t operation) {
  requireForDoc(PDPageGetDoc(page), kPDPermObjAnnotation, operation);
}

}  // namespace

extern "C" {

PDAction PDActionNewChecked(PDDoc doc, BXAtom subtype) {
  requireForDoc(doc, kPDPermObjDocument, kPDPermOprModify);
  return PDActionNew(doc, subtype);
}

PDAnnot PDPageCreateAnnotChecked(PDPage page, BXAtom subtype, const BXFixedRect* rect) {
  requireForAnnots(page, kPDPermOprCreate);
  return PDPageCreateAnnot(page, subtype, rect);
}

PDAnnot PDPageAddNewAnnotChecked(PDPage page, int32_t addAfter, BXAtom subtype, const BXFixedRect* rect) {
  requireForAnnots(page, kPDPermOprCreate);
  return PDPageAddNewAnnot(page, addAfter, subtype, rect);
}

void PDPageAddAnnotChecked(PDPage page, int32_t addAfter, PDAnnot annot) {
  requireForAnnots(page, kPDPermOprCreate);
  PDPageAddAnnot(page, addAfter, annot);
}

void PDPageRemoveAnnotChecked(PDPage page, int32_t index) {
  requireForAnnots(page, kPDPermOprDelete);
  PDPageRemoveAnnot(page, index);
}

KelDoc PDDocExportNotesChecked(PDDoc doc, void* reserved1, void* reserved2,
                               const BXProgressMonitorProcs* monitor, void* monitorData,
                               PDDocExportFilterProc filter, int32_t* count) {
  requireForDoc(doc, kPDPermObjDocument, kPDPermOprExport);
  return PDDocExportNotes(doc, reserved1, reserved2, monitor, monitorData, filter, count);
}

KelDoc PDDocExportSomeNotesChecked(PDDoc doc, void* reserved1, void* reserved2,
                                   const BXProgressMonitorProcs* monitor, void* monitorData,
                                   PDDocExportFilterProc filter, const PDPageAnnotList* selection,
                                   int32_t* count) {
  requireForDoc(doc, kPDPermObjAnnotation, kPDPermOprExport);
  return PDDocExportSomeNotes(doc, reserved1, reserved2, monitor, monitorData, filter, selection, count);
}

}  // extern "C"
