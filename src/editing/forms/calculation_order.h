/* Updates a form's calculation order (CO) when fields of another form are added. */
#pragma once

#include "editing/forms/field_index.h"

namespace tovk {

/* Returns the fields in CO. Without CO, returns the fields that have a calculate action, in tree order. */
Vector<KelObj> calculationOrder(KelObj form);

/* Writes CO: the `own` fields, then those `arriving` fields that are in `index`, each once. A field that
 * was split from its widget is listed as the new parent field. A form without CO gets none unless
 * calculated fields arrive. */
void extendCalculationOrder(KelObj form, const FormFieldIndex& index, const Vector<KelObj>& own,
                            const Vector<KelObj>& arriving);

}  // namespace tovk
