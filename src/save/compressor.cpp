#include "save/compressor.h"

#include "document/pages/page_tree.h"
#include "objects/array.h"
#include "objects/dictionary.h"
#include "objects/streams/stream.h"

namespace tovk {

Compressor::Compressor(PDDocRec& doc) : doc_(doc), visited_(doc.kel->indirect.size) {}

/* The pages and the root of the structure tree are marked as visited before the catalog is followed. Many
 * objects refer to them, and they must end up in groups of their own. */
Vector<KelSaveGroup> Compressor::Run(bool everything) {
  KelSaveGroup document, pages, resources, structure, others;
  KelObj structureRoot = KelDictGet(doc_.catalog, atoms::StructTreeRoot);
  if (structureRoot.indirect) visit(numberOf(structureRoot));
  addPages(pages, resources);
  follow(doc_.catalog, document);
  if (structureRoot.indirect) {
    visited_[numberOf(structureRoot)] = 0;
    follow(structureRoot, structure);
  }
  if (!everything) return {structure};
  KelDocForEachIndirect(doc_.kel, 1, [&](KelIndirectEntry* entry) {
    if (entry->state != kelFree && visit(entry->number())) others.members.push_back(entry->number());
    return true;
  });
  return {document, pages, resources, structure, others};
}

void Compressor::addPages(KelSaveGroup& pages, KelSaveGroup& resources) {
  Vector<KelObj> all;
  for (int32_t index = 0, count = PDDocGetNumPages(&doc_); index < count; ++index) {
    KelObj page = {};
    /* A damaged tree may lack pages. */
    unlessDamaged([&] { page = PDPageTreeFindPageObj(doc_.pagesRoot, index); });
    if (page.indirect && visit(numberOf(page))) all.push_back(page);
  }
  for (KelObj page : all) {
    pages.members.push_back(numberOf(page));
    follow(KelDictGet(page, atoms::Annots), pages);
    follow(KelDictGet(page, atoms::Resources), resources);
  }
}

/* Adds an object and everything unvisited that it refers to. Parent entries are not followed: they would
 * pull in all siblings. */
void Compressor::follow(KelObj start, KelSaveGroup& group) {
  Vector<KelObj> open = {start};
  auto push = [&](KelObj value) {
    if (KelObjHasEntry(value)) open.push_back(value);
  };
  const KelKey parent = doc_.kel->names.find(atoms::Parent);
  while (!open.empty()) {
    KelObj obj = open.back();
    open.pop_back();
    if (obj.indirect) {
      if (!KelObjGetEntryAny(obj) || !visit(numberOf(obj))) continue;
      group.members.push_back(numberOf(obj));
    }
    const KelObjView view = KelObjResolve(obj, kelAny);
    if (view.type == kelArray) {
      for (KelObj value : static_cast<KelArrayValue*>(view.entry->record)->elements) push(value);
    } else if (view.type == kelDict || view.type == kelStream) {
      for (const KelDictItem& item : KelObjEntryGetDictValue(view.entry).items())
        if (item.key != parent) push(item.value);
    }
  }
}

}  // namespace tovk
