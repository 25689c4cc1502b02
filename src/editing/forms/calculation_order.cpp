/*
 * Collects the calculated fields of a form and merges two such lists into a new CO array. A list
 * comes from CO where it exists, else from a walk of the field tree, and the field index then
 * translates old dictionaries into those that now stand for the fields.
 */
#include "editing/forms/calculation_order.h"

#include "editing/containers.h"
#include "objects/entries.h"
#include "objects/walks/guarded_walks.h"
#include "support/atoms.h"

namespace tovk {

bool hasCalculationOrder(KelObj form) { return isArray(arrayOf(form, atoms::CO)); }

bool hasCalculateAction(KelObj field) {
  return isDict(field) && !isNull(entryOf(dictOf(field, atoms::AA), atoms::C));
}

Vector<KelObj> calculationOrder(KelObj form) {
  if (hasCalculationOrder(form)) return itemsOf(arrayOf(form, atoms::CO));
  Vector<KelObj> fields;
  walkTree(entryOf(form, atoms::Fields), [&](KelObj node, Vector<KelObj>& next) {
    for (KelObj field : elementsOf(node)) next.push_back(field);
    if (!isDict(node)) return true;
    if (hasCalculateAction(node)) fields.push_back(node);
    next.push_back(KelDictGet(node, atoms::Kids));
    return true;
  });
  return fields;
}

void extendCalculationOrder(KelObj form, const FormFieldIndex& index, const Vector<KelObj>& own,
                            const Vector<KelObj>& arriving) {
  Vector<KelObj> order;
  Visited listed;
  // A dictionary with an existing record is replaced by that record's. Without one, an own field
  // stays as it is, but an arriving field is dropped.
  const auto add = [&](KelObj field, bool mustBeInTree) {
    const FormFieldRec* record = index.FormFieldRecFind(field);
    if (record && record->exists())
      field = record->dict;
    else if (mustBeInTree)
      return;
    if (field.indirect && listed.first(field)) order.push_back(field);
  };
  for (KelObj field : own) add(field, false);
  const size_t ownCount = order.size();
  for (KelObj field : arriving) add(field, true);
  // With nothing added, an existing CO is still rewritten, because its entries may have been
  // replaced or repeated.
  if (order.size() == ownCount && !isArray(KelDictGet(form, atoms::CO))) return;
  const KelObj array = KelNewArray(KelObjGetDoc(form), false, 0);
  for (KelObj field : order) append(array, field);
  KelDictPut(form, atoms::CO, array);
}

}  // namespace tovk
