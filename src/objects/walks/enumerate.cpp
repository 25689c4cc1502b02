/* KelObjEnum: enumerates a dictionary, array or stream. The callback may change the container. */
#include "objects/array.h"
#include "objects/dictionary.h"
#include "objects/document.h"

namespace tovk {
namespace {

bool enumerateDict(KelObj dict, KelObjEnumProc procedure, void* clientData) {
  KelDoc doc = KelObjGetDoc(dict);
  for (const KelDictItem& item : KelDictItems(dict))
    if (!KelObjIsNull(item.value) && !procedure(KelNameFromKey(doc, item.key), item.value, clientData))
      return false;
  return true;
}

/* Registers a running enumeration with the array while the scope lasts, so that changes of the array can
 * update it. */
class ViewScope {
 public:
  // Puts the view at the head of a list linked by `outer`, so nested enumerations of one array are
  // all registered, the innermost first.
  ViewScope(KelArrayValue& array, KelArrayView& view) : array_(array) {
    view.outer = array.view;
    array.view = &view;
  }
  // Nested scopes end in reverse order, so the head is the view that this scope added.
  ~ViewScope() { array_.view = array_.view->outer; }

 private:
  KelArrayValue& array_;
};

bool enumerateArray(KelObjEntry* entry, KelObjEnumProc procedure, void* clientData) {
  // Declared before `scope` and therefore released after it, because the destructor of `scope`
  // still writes to the array.
  KelObjEntryLock lock(entry);
  auto& array = *static_cast<KelArrayValue*>(entry->record);
  KelArrayView view;
  ViewScope scope(array, view);
  for (;;) {
    // Chosen again in each round, since the callback may have changed the array: a settled view
    // continues with its own `rest`.
    const Vector<KelObj>& elements = view.settled ? view.rest : array.elements;
    if (view.next >= elements.size()) return true;
    // `next` advances before the call, so a change made by the callback finds it already at the
    // following element.
    if (!procedure(elements[view.next++], kelNullObj, clientData)) return false;
  }
}

}  // namespace
}  // namespace tovk

using namespace tovk;

BXBool KelObjEnum(KelObj obj, KelObjEnumProc procedure, void* clientData) {
  return edge([&]() -> BXBool {
    require(procedure, err::expectedProcedure);
    KelObjView view = KelObjResolve(obj, kelAny);
    switch (view.type) {
      case kelDict: return enumerateDict(obj, procedure, clientData);
      case kelArray: return enumerateArray(view.entry, procedure, clientData);
      // A stream gives a single call, with its dictionary as the object.
      case kelStream: return procedure(KelStreamDict(obj), kelNullObj, clientData) != 0;
      default: return true;
    }
  });
}

BXBool KelDocEnumIndirect(KelDoc doc, KelObjEnumProc procedure, void* clientData) {
  return edge([&]() -> BXBool {
    require(procedure, err::expectedProcedure);
    require(doc);
    return KelDocForEachIndirect(doc, 1, [&](KelIndirectEntry* entry) {
      // Returning true here means to go on, so free entries are passed over without a call, as are
      // null objects below.
      if (entry->state == kelFree) return true;
      const KelObjView view = KelObjResolve(KelObjFromEntry(entry), kelAny, false);
      return view.type == kelNull || procedure(view.obj, kelNullObj, clientData);
    });
  });
}
