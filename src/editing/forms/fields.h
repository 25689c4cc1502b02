/* Reading the field tree of an interactive form (ISO 32000-1, 12.7.3). All walks end on loops. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

/* The catalog's form dictionary, direct or not; the null object when there is none. */
KelObj FormGetFormDict(PDDoc doc);

/* Names are UTF-8, with dots between their parts. A field without T has its parent's name. */
String partialName(KelObj field);
String joinNames(const String& parent, const String& partial);
String FormFieldFullName(KelObj field);

/* Whether no kid has a name of its own. */
bool isTerminalField(KelObj field);
/* The leaves below a field, or the field itself when it has no kids. */
Vector<KelObj> widgetsOf(KelObj field);

/* The topmost dictionary of each full name. */
using FormFieldIndex = Map<String, KelObj>;
FormFieldIndex indexFields(KelObj form);

/* The names in CO; without CO those of the fields with a calculate action. */
Vector<String> calculationOrder(KelObj form, const FormFieldIndex& index);

}  // namespace tovk
