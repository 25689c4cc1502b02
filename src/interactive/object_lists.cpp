/*
 * Inserts into arrays held by a dictionary, taking a newly made array out again on failure, and
 * recognises page tree objects.
 */
#include "interactive/object_lists.h"

#include "objects/accessors.h"
#include "objects/document.h"
#include "tovk/pd/annotations.h"

namespace tovk {

void insertIntoArray(KelObj dict, BXAtom key, int32_t addAfter, KelObj value) {
  require(addAfter >= kPDAfterLast, err::arrayBounds);
  const bool isNew = !isArray(KelDictGet(dict, key));
  const KelObj array = ensureArray(dict, key, true);
  auto undo = onFailure([&] {
    if (isNew) KelDictRemove(dict, key);
  });
  KelArrayInsert(array, insertionIndex(array, addAfter), value);
}

bool isPageOrCatalog(KelObj obj) {
  if (!isDict(obj)) return false;
  const BXAtom type = nameOf(obj, atoms::Type);
  // Comparing with the document's root finds a catalog whose Type is missing or wrong.
  return type == atoms::Page || type == atoms::Pages || type == atoms::Catalog ||
         KelObjEqual(obj, KelDocGetRoot(KelObjGetDoc(obj)));
}

}  // namespace tovk
