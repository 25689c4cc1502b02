/* The exported getters for the handles of XObjects in general and of forms. */
#include "content/enumeration/handles.h"
#include "content/kel_utilities.h"
#include "objects/accessors.h"
#include "objects/streams/stream.h"
#include "support/atoms.h"

using namespace tovk;

namespace {

// Reads the entry through PDXObjectGetKelObj, so each getter built on this checks the handle's
// type first.
KelObj PDXObjectDictGet(PDXObject xobject, BXAtom key) {
  return KelDictGet(PDXObjectGetKelObj(xobject), key);
}

BXFixed numberAt(KelObj array, int32_t index) { return KelNumberToFixedClamped(KelArrayGet(array, index)); }

}  // namespace

KelObj PDXObjectGetKelObj(PDXObject xobject) {
  return edge([&] { return checkedHandle(xobject, HandleType::xObject).stream; });
}

BXAtom PDXObjectGetSubtype(PDXObject xobject) {
  return edge([&] { return KelNameValue(PDXObjectDictGet(xobject, atoms::Subtype)); });
}

// Gives the Length entry, which counts the bytes as stored. With a filter this usually differs
// from the number of bytes that PDXObjectGetData delivers.
int32_t PDXObjectGetDataLength(PDXObject xobject) {
  return edge([&] { return KelIntegerValue(PDXObjectDictGet(xobject, atoms::Length)); });
}

// Delivers the data in pieces of at most 1024 bytes. The buffer is reused for each piece, so the
// callback must copy what it wants to keep. Empty data leads to no call at all.
void PDXObjectGetData(PDXObject xobject, PDXObjectDataProc procedure, void* clientData) {
  edge([&] {
    require(procedure);
    const IOStm data = KelStreamGetDataStm(PDXObjectGetKelObj(xobject), KelStmModeDecodedOwnData);
    uint8_t chunk[1024];
    while (const size_t count = data->Read(chunk, sizeof chunk))
      procedure(chunk, static_cast<int32_t>(count), clientData);
  });
}

void PDXObjectEnumFilters(PDXObject xobject, PDXObjectFilterProc procedure, void* clientData) {
  edge([&] {
    require(procedure);
    for (const PDEFilterSpec& filter : PDEKelStreamGetFilters(PDXObjectGetKelObj(xobject)))
      if (!procedure(atomText(filter.name).data(), filter.decodeParms, clientData)) return;
  });
}

int32_t PDFormGetFormType(PDForm form) {
  return edge([&] { return KelIntegerValue(PDXObjectDictGet(form, atoms::FormType)); });
}

void PDFormGetBBox(PDForm form, BXFixedRect* box) {
  edge([&] {
    const KelObj a = PDXObjectDictGet(form, atoms::BBox);
    // The array is ordered left, bottom, right, top, unlike the record: [0 10 200 100] gives left
    // 0, top 100, right 200 and bottom 10. The corners are not put in order if the file has them
    // swapped.
    required(box) = {
        .left = numberAt(a, 0), .top = numberAt(a, 3), .right = numberAt(a, 2), .bottom = numberAt(a, 1)};
  });
}

void PDFormGetMatrix(PDForm form, BXFixedMatrix* matrix) {
  edge([&] {
    const KelObj m = PDXObjectDictGet(form, atoms::Matrix);
    required(matrix) = {numberAt(m, 0), numberAt(m, 1), numberAt(m, 2),
                        numberAt(m, 3), numberAt(m, 4), numberAt(m, 5)};
  });
}

KelObj PDFormGetXUIDKelObj(PDForm form) {
  return edge([&] { return PDXObjectDictGet(form, atoms::XUID); });
}
