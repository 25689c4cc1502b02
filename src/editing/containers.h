/* Small operations on dictionaries, arrays and name trees that the editing code shares. */
#pragma once

#include "objects/dictionary.h"
#include "objects/entries.h"
#include "support/memory.h"

namespace tovk {

/* Returns the items of a value that is either one item or an array of items. Nulls are left out. */
Vector<KelObj> itemsOf(KelObj value);

/* Whether the name tree contains `key`. False when `tree` is not a dictionary. */
bool nameTreeHas(KelObj tree, std::string_view key);

/* A new indirect dictionary, array or string of the same document with the contents of `value`. */
KelObj indirectCopy(KelObj value);

}  // namespace tovk
