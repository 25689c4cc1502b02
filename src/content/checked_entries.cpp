/* Variants of some functions for plug-ins: each checks the document's permissions first. */
#include "content/doc_data.h"
#include "content/elements/marked_content.h"
#include "content/parser/parse.h"
#include "document/document.h"
#include "tovk/pd/enumeration.h"
#include "tovk/pde/page_content.h"

using namespace tovk;

namespace {

void requireExport(KelObj obj) { PDERequirePermission(obj, kPDPermObjDocument, kPDPermOprExport); }

void requireExportOfContents(const KelObj* contents) {
  edge([&] {
    contentSourceOf(required(contents), kelNullObj);
    requireExport(*contents);
  });
}

bool allows(PDPage page, int32_t operation) {
  return attempt([&] { PDDocRequirePerm(checked(page).doc, kPDPermObjDocument, operation); }) == 0;
}

/* Returns 0 if the page's document permits export. */
int32_t requestExport(PDPage page) {
  return edge(
      [&] { return PDDocPermRequest(checked(page).doc, kPDPermObjDocument, kPDPermOprExport, nullptr); });
}

}  // namespace

extern "C" {

PDEContent PDEContentCreateFromKelObjChecked(const KelObj* contents, const KelObj* resources) {
  requireExportOfContents(contents);
  return PDEContentCreateFromKelObj(contents, resources);
}

void PDEEnumElementsChecked(const KelObj* contents, const KelObj* resources, uint32_t flags,
                            PDEElementEnumProc procedure, void* clientData) {
  requireExportOfContents(contents);
  PDEEnumElements(contents, resources, flags, procedure, clientData);
}

PDEContent PDEContainerGetContentChecked(PDEContainer container) {
  edge([&] { requireExport(checked(container).mark.dict()); });
  return PDEContainerGetContent(container);
}

PDEContainer PDEContainerCreateChecked(BXAtom tag, const KelObj* dict, BXBool isInline) {
  if (dict) edge([&] { requireExport(*dict); });
  return PDEContainerCreate(tag, dict, isInline);
}

PDEContent PDPageAcquirePDEContentChecked(PDPage page, BXExtension self) {
  return allows(page, kPDPermOprExport) ? PDPageAcquirePDEContent(page, self) : nullptr;
}

BXBool PDPageSetPDEContentChecked(PDPage page, BXExtension self) {
  return allows(page, kPDPermOprModify) && PDPageSetPDEContent(page, self);
}

void PDPageSetPDEContentCanRaiseChecked(PDPage page, BXExtension self) {
  edge([&] { PDDocRequirePerm(checked(page).doc, kPDPermObjDocument, kPDPermOprModify); });
  PDPageSetPDEContentCanRaise(page, self);
}

int32_t PDPageEnumContentsChecked(PDPage page, const ContentEnumMonitor* monitor, void* clientData) {
  const int32_t refusal = requestExport(page);
  return refusal != 0 ? refusal : PDPageEnumContents(page, monitor, clientData);
}

int32_t PDPageEnumResourcesChecked(PDPage page, const ResourceEnumMonitor* monitor, void* clientData) {
  const int32_t refusal = requestExport(page);
  return refusal != 0 ? refusal : PDPageEnumResources(page, monitor, clientData);
}

}  // extern "C"
