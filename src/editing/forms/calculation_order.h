/* Updates a form's calculation order (CO) when fields of another form are added. */
#pragma once

#include "editing/forms/field_index.h"

namespace tovk {

/* Whether the form has a CO array. Without one, calculationOrder goes through all fields. */
bool hasCalculationOrder(KelObj form);
bool hasCalculateAction(KelObj field);

/* Returns the fields in CO. Without CO, returns the fields that have a calculate action, in tree order. */
Vector<KelObj> calculationOrder(KelObj form);

/* Writes CO: first the form's `own` fields, then those of the added (`arriving`) fields that are in
 * `index`, each once. If a dictionary that was both field and widget has been split in two, the new field
 * dictionary is listed. A form without CO gets none unless calculated fields are added. */
void extendCalculationOrder(KelObj form, const FormFieldIndex& index, const Vector<KelObj>& own,
                            const Vector<KelObj>& arriving);

}  // namespace tovk
