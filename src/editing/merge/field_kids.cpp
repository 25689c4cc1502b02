#include "editing/merge/field_kids.h"

#include "document/pages/deleted_annots.h"

namespace tovk {
namespace {

/* Keeps only the indirect kids, and their export values in Opt: uncopied kids are null, and a direct kid
 * cannot be the widget of any page. */
void dropMissingKidsOf(KelObj field) {
  const KelDoc doc = KelObjGetDoc(field);
  const KelObj kids = KelDictGet(field, atoms::Kids);
  const KelObj options = hasExportValuesByKid(field) ? KelDictGetKeyString(field, "Opt") : kelNullObj;
  const KelObj keptKids = KelNewArray(doc, false, 0);
  const KelObj keptOptions = isNull(options) ? kelNullObj : KelNewArray(doc, false, 0);
  for (int32_t i = 0; i < lengthOf(kids); ++i) {
    if (!KelArrayGet(kids, i).indirect) continue;
    append(keptKids, KelArrayGet(kids, i));
    if (!isNull(options)) append(keptOptions, storable(KelArrayGet(options, i)));
  }
  KelDictPut(field, atoms::Kids, keptKids);
  if (!isNull(options)) KelDictPutKeyString(field, "Opt", keptOptions);
}

}  // namespace

void dropMissingKids(const PDMergeCtx& context) {
  Visited fields;
  Visited lists;
  for (const ObjectPair& pair : context.copies()) {
    if (!isDict(pair.copy) || nameOf(pair.copy, atoms::Type) == atoms::Page) continue;
    const KelObj parent = dictOf(pair.copy, atoms::Parent);
    const KelObj kids = arrayOf(parent, atoms::Kids);
    if (isNull(kids) || !fields.first(parent)) continue;
    if (lists.first(kids))
      dropMissingKidsOf(parent);
    else
      KelDictRemove(parent, atoms::Kids); /* another field shares this Kids array */
  }
}

}  // namespace tovk
