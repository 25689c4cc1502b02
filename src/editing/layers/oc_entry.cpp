/*
 * Sets or removes OC entries, for annotations through the public functions and for any holder
 * through setOCEntry(). That function makes its checks before writing and notifies the registry
 * last.
 */
#include "editing/layers/oc_entry.h"

#include "interactive/annotations/annotation.h"
#include "objects/entries.h"
#include "optional_content/edits.h"
#include "tovk/pdoc/pages.h"

namespace tovk {
namespace {

void setAnnotMembership(PDAnnot annot, PDOCMD membership) {
  changeAnnot(annot, atoms::OC, [&] {
    // Both permissions are required, whatever the annotation's subtype.
    const PDDoc doc = PDDocFromKelDoc(KelObjGetDoc(checkedAnnot(annot)));
    for (int32_t object : {kPDPermObjAnnotation, kPDPermObjLink})
      PDDocRequirePerm(doc, object, kPDPermOprModify);
    setOCEntry(annot, membership);
  });
}

}  // namespace

KelObj referenceTo(PDOCMD membership) {
  require(required(membership).alive(), err::badLayerValue);
  return storable(membership->dict);
}

void setOCEntry(KelObj holder, PDOCMD membership) {
  OCProperties* registry = OCProperties::FromKelObj(holder);
  if (membership) require(registry == membership->registry, err::differentDocuments);
  if (registry) requireEditPermission(registry->doc());
  // referenceTo() runs before the write, so a destroyed membership raises with the old entry still
  // in place.
  KelDictPut(holder, atoms::OC, membership ? referenceTo(membership) : kelNullObj);
  if (registry) registry->noteChange();
}

}  // namespace tovk

using namespace tovk;

void PDAnnotSetOCMD(PDAnnot annot, PDOCMD membership) {
  // Null must be caught here, because setAnnotMembership() takes it as a request for removal.
  edge([&] { setAnnotMembership(annot, &required(membership)); });
}

void PDAnnotRemoveOCMD(PDAnnot annot) {
  edge([&] { setAnnotMembership(annot, nullptr); });
}
