/* The order in which a form calculates its fields (CO), when it takes in fields of another. */
#pragma once

#include "editing/forms/field_index.h"

namespace tovk {

/* The fields in CO; without CO those that have a calculate action, in the order of the tree. */
Vector<KelObj> calculationOrder(KelObj form);

/* Writes the form's own order and then the `arriving` fields that are in `index`, each once. A field that was
 * split is named by its new parent. A form without CO gets none unless calculated fields arrive. */
void extendCalculationOrder(KelObj form, const FormFieldIndex& index, const Vector<KelObj>& own,
                            const Vector<KelObj>& arriving);

}  // namespace tovk
