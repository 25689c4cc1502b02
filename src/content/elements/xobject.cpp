#include "content/elements/xobject.h"

using namespace tovk;

/* Removes StructParent(s) from a copied form, since they index the source document's parent tree, and adds
 * FormType and Matrix if they are missing. */
void PDEXObjectRec::noteCopy(KelObj source, KelObj copy) {
  PDEResource::noteCopy(source, copy);
  if (nameOf(copy, atoms::Subtype) != atoms::Form) return;
  KelDictRemove(copy, atoms::StructParent);
  KelDictRemove(copy, atoms::StructParents);
  if (!KelDictKnown(copy, atoms::FormType)) putInteger(copy, atoms::FormType, 1);
  if (!KelDictKnown(copy, atoms::Matrix))
    KelDictPut(copy, atoms::Matrix, PDEKelMatrixToArray(KelObjGetDoc(copy), fixedIdentity));
}

namespace tovk {

XObjectRef PDEXObjectNew(KelObj stream) {
  require(PDEKelObjGetDoc(stream));
  return PDEResourceFor<PDEXObjectRec>(stream);
}

void PDEXObjectElement::PDEElementEnumResources(PDEResourceVisitor& visitor) {
  PDEElementRec::PDEElementEnumResources(visitor);
  if (xObject && type != kPDEShading) visitor.visit(*xObject);
}

}  // namespace tovk

PDEXObject PDEXObjectCreate(const KelObj* stream) {
  return edge([&] { return PDEXObjectNew(required(stream)).detach(); });
}

KelObj* PDEXObjectGetKelObj(PDEXObject xObject, KelObj* stream) {
  edge([&] { required(stream) = checked(xObject).kelObj(); });
  return stream;
}

PDEPS PDEPSCreateFromKelObj(const KelObj* stream) {
  return edge([&] {
    return PDEKelObjGetDoc(required(stream)) ? PDEObjectCreate<PDEPSRec>(PDEXObjectNew(*stream)).detach()
                                             : nullptr;
  });
}

/* PostScript XObjects are only kept and copied, so the functions for their data do nothing. */
PDEPS PDEPSCreate(const void*, uint32_t, BXStm, const uint8_t*, int32_t) { return nullptr; }
void PDEPSGetAttrs(PDEPS, void*, uint32_t) {}
int32_t PDEPSGetData(PDEPS, uint8_t*, int32_t, int32_t) { return 0; }
BXStm PDEPSGetDataStm(PDEPS) { return nullptr; }
void PDEPSSetData(PDEPS, const uint8_t*, int32_t) {}
void PDEPSSetDataStm(PDEPS, BXStm) {}
