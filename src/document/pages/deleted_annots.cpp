#include "document/pages/deleted_annots.h"

#include "document/document.h"
#include "document/pruning.h"
#include "objects/lifetime.h"
#include "support/atoms.h"

namespace tovk {
namespace {

/* False for links, which nothing refers to, and for the other things that a damaged file lists as annotations. */
bool mayBeReferredTo(KelObj annot) {
  const BXAtom type = nameOf(annot, atoms::Type), subtype = nameOf(annot, atoms::Subtype);
  return annot.indirect && (type == BXAtomNull || type == atoms::Annot) && subtype != BXAtomNull &&
         subtype != atoms::Link;
}

/* Drops from `annots` what a remaining page lists too. */
void leaveSharedAnnots(PDDoc doc, Vector<KelObj>& annots) {
  Visited deleted;
  for (KelObj annot : annots) deleted.first(annot);
  walkTree(doc->pagesRoot, [&](KelObj node, Vector<KelObj>& kids) {
    for (KelObj kid : elementsOf(arrayOf(node, atoms::Kids))) kids.push_back(kid);
    for (KelObj annot : elementsOf(arrayOf(node, atoms::Annots))) deleted.forget(annot);
    return true;
  });
  std::erase_if(annots, [&](KelObj annot) { return !deleted.contains(annot); });
}

void removeKids(KelObj field, const Visited& gone) {
  const KelObj kids = arrayOf(field, atoms::Kids);
  if (hasExportValuesByKid(field)) {
    const KelObj options = KelDictGetKeyString(field, "Opt");
    for (int32_t i = lengthOf(kids); i-- > 0;)
      if (gone.contains(KelArrayGet(kids, i))) KelArrayRemoveNth(options, i);
  }
  removeElements(kids, gone);
}

}  // namespace

bool hasExportValuesByKid(KelObj field) {
  const KelObj options = entryOf(field, atomFromText("Opt"));
  return isArray(options) && lengthOf(options) == lengthOf(entryOf(field, atoms::Kids)) &&
         isName(KelDictGetInherited(field, atoms::FT), atomFromText("Btn"));
}

void destroyDeletedAnnots(PDDoc doc, Vector<KelObj> annots) {
  std::erase_if(annots, [](KelObj annot) { return !mayBeReferredTo(annot); });
  if (annots.empty()) return;
  leaveSharedAnnots(doc, annots);
  const Pruning fields(std::move(annots), atoms::Parent, atoms::Kids, kelNullObj);
  for (KelObj field : fields.trimmed) removeKids(field, fields.gone);
  const KelObj form = dictOf(doc->catalog, atoms::AcroForm);
  for (BXAtom key : {atoms::Fields, atomFromText("CO")}) removeElements(arrayOf(form, key), fields.gone);
  for (KelObj field : fields.removed) KelObjDestroyUnacquired(field, true);
}

}  // namespace tovk
