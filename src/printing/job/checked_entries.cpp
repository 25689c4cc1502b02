/* What plug-ins get in place of PDDocEnumResources: the same, after asking whether the document allows it. */
#include "document/document.h"
#include "tovk/pd/resources.h"

using namespace tovk;

extern "C" void PDDocEnumResourcesChecked(PDDoc doc, int32_t first, int32_t last, BXAtom category,
                                          PDResourceEnumProc procedure, void* clientData) {
  edge([&] { PDDocRequirePerm(&checked(doc), kPDPermObjDocument, kPDPermOprExport); });
  PDDocEnumResources(doc, first, last, category, procedure, clientData);
}
