/* Small operations on dictionaries, arrays and trees that the editing code shares. */
#pragma once

#include "objects/type_tests.h"
#include "support/memory.h"

namespace tovk {

struct DictEntry {
  KelObj key, value;
};
/* The entries as they are now, so that the caller may change the container. None for another type. */
Vector<DictEntry> dictEntries(KelObj dict);
Vector<DictEntry> treeEntries(KelObj nameOrNumberTree);
/* Of an entry that holds one item or an array of them. Nulls are left out. */
Vector<KelObj> itemsOf(KelObj value);

/* False also when `tree` is no dictionary. */
bool nameTreeHas(KelObj tree, std::string_view key);

/* The dictionary under `key`; a new direct one replaces anything else there. */
KelObj ensureDictEntry(KelObj dict, BXAtom key);
/* The value for a second container of its document: a direct one is copied, since it can have only one. */
KelObj shareable(KelDoc doc, KelObj value);
/* A new indirect dictionary, array or string of the same document with the contents of `value`. */
KelObj indirectCopy(KelObj value);

}  // namespace tovk
