#include "document/pages/deleted_annots.h"

#include "document/pruning.h"
#include "document/until_change.h"
#include "objects/array.h"
#include "objects/lifetime.h"
#include "support/atoms.h"

namespace tovk {
namespace {

/* False for links, which nothing refers to, and for the other things that a damaged file lists as
 * annotations. */
bool mayBeReferredTo(KelObj annot) {
  const BXAtom type = nameOf(annot, atoms::Type), subtype = nameOf(annot, atoms::Subtype);
  return annot.indirect && (type == BXAtomNull || type == atoms::Annot) && subtype != BXAtomNull &&
         subtype != atoms::Link;
}

/* The annotations that several pages list, as only damaged files have them. Those that only removed pages
 * list do not count. */
struct SharedAnnots {
  void find(PDDoc doc, const Vector<KelObj>& removed) {
    Visited listed;
    const auto count = [&](KelObj annot) {
      if (!listed.first(annot)) annots.first(annot);
    };
    for (KelObj annot : removed) listed.first(annot);
    walkTree(doc->pagesRoot, [&](KelObj node, Vector<KelObj>& kids) {
      for (KelObj kid : elementsOf(arrayOf(node, atoms::Kids))) kids.push_back(kid);
      for (KelObj annot : elementsOf(arrayOf(node, atoms::Annots))) count(annot);
      return true;
    });
    areKnown = true;
  }

  bool areKnown = false;
  Visited annots;
};

/* Kept from one deletion to the next, for clients that delete page after page. */
using SharedAnnotsCache = UntilChange<SharedAnnots>;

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

/* Drops the cache if the document has changed since the last deletion. */
DeletedAnnots::DeletedAnnots(PDDoc doc) : doc_(doc) {
  ignoreErrors([&] { SharedAnnotsCache::of(doc); });
}

void DeletedAnnots::add(KelObj page) {
  for (KelObj annot : elementsOf(arrayOf(page, atoms::Annots))) addAnnot(annot);
}

void DeletedAnnots::addAnnot(KelObj annot) {
  /* Some files make a field with kids a widget too. It goes with the last kid. */
  const bool hasKids = lengthOf(arrayOf(annot, atoms::Kids)) > 0;
  if (mayBeReferredTo(annot) && !hasKids) annots_.push_back(annot);
}

void DeletedAnnots::destroy() {
  SharedAnnotsCache::keep(doc_);
  if (annots_.empty()) return;
  SharedAnnots& shared = SharedAnnotsCache::of(doc_);
  if (!shared.areKnown) shared.find(doc_, annots_);
  std::erase_if(annots_, [&](KelObj annot) { return shared.annots.contains(annot); });

  const Pruning fields(std::move(annots_), atoms::Parent, atoms::Kids, kelNullObj);
  for (KelObj field : fields.trimmed) removeKids(field, fields.gone);
  const KelObj form = dictOf(doc_->catalog, atoms::AcroForm);
  for (BXAtom key : {atoms::Fields, atoms::CO}) removeElements(arrayOf(form, key), fields.gone);
  for (KelObj field : fields.removed) KelObjDestroyUnacquired(field, true);
  SharedAnnotsCache::keep(doc_);
}

}  // namespace tovk
