/* The version of PDDocEnumResources given to plug-ins: it first checks the document's export permission. */
#include "document/document.h"
#include "tovk/pd/resources.h"

using namespace tovk;

extern "C" void PDDocEnumResourcesChecked(PDDoc doc, int32_t first, int32_t last, BXAtom category,
                                          PDResourceEnumProc procedure, void* clientData) {
  edge([&] { PDDocRequirePerm(&checked(doc), kPDPermObjDocument, kPDPermOprExport); });
  PDDocEnumResources(doc, first, last, category, procedure, clientData);
}
