#include "save/compressor.h"

#include "document/pages/page_tree.h"
#include "objects/array.h"
#include "objects/dictionary.h"
#include "objects/streams/stream.h"
#include "objects/syntax/peek.h"

namespace tovk {

Compressor::Compressor(PDDocRec& doc) : doc_(doc), parent_(doc.kel->names.find(atoms::Parent)) {
  followed.marks.resize(doc.kel->indirect.size);
}

/* The pages and the root of the structure tree are marked as visited before the catalog is followed. Many
 * objects refer to them, and they must end up in groups of their own. */
Vector<KelSaveGroup> Compressor::Run(bool everything) {
  KelSaveGroup document, pages, resources, structure, others;
  KelObj structureRoot = KelDictGet(doc_.catalog, atoms::StructTreeRoot);
  if (structureRoot.indirect) visit(numberOf(structureRoot));
  addPages(pages, resources);
  follow(doc_.catalog, document);
  if (structureRoot.indirect) {
    followed.marks[numberOf(structureRoot)] = KelFollowed::notFound;
    follow(structureRoot, structure);
  }
  if (everything) {
    KelDocForEachIndirect(doc_.kel, 1, [&](KelIndirectEntry* entry) {
      if (entry->state != kelFree && !followed.marks[entry->number()])
        others.members.push_back(entry->number());
      return true;
    });
  }
  if (!doc_.kel->weakKeys.empty() || !doc_.kel->weakIndices.empty())
    followed = {}; /* weak references count here */
  if (!everything) return {structure};
  return {document, pages, resources, structure, others};
}

void Compressor::addPages(KelSaveGroup& pages, KelSaveGroup& resources) {
  Vector<KelObj> all;
  for (int32_t index = 0, count = PDDocGetNumPages(&doc_); index < count; ++index) {
    KelObj page = {};
    /* A damaged tree may lack pages. */
    unlessDamaged([&] { page = PDPageTreeFindPageObj(doc_.pagesRoot, index); });
    if (page.indirect && visit(numberOf(page), KelFollowed::inPart)) all.push_back(page);
  }
  for (KelObj page : all) {
    pages.members.push_back(numberOf(page));
    follow(KelDictGet(page, atoms::Annots), pages);
    follow(KelDictGet(page, atoms::Resources), resources);
  }
}

/* Adds an object and everything unvisited that it refers to. Unloaded objects stay so: a large file has too
 * many. */
void Compressor::follow(KelObj start, KelSaveGroup& group) {
  open_.push_back(start);
  while (!open_.empty()) {
    const KelObj obj = open_.back();
    open_.pop_back();
    if (obj.indirect) {
      if (!KelObjGetEntryAny(obj) || !visit(numberOf(obj))) continue;
      group.members.push_back(numberOf(obj));
      if (KelObjPeek(obj, tree_)) {
        openParsed(tree_.value());
        continue;
      }
    }
    const KelObjView view = KelObjResolve(obj, kelAny);
    if (view.type == kelArray) {
      for (KelObj value : static_cast<KelArrayValue*>(view.entry->record)->elements)
        openEntry(kelNoKey, value);
    } else if (view.type == kelDict || view.type == kelStream) {
      for (const KelDictItem& item : KelObjEntryGetDictValue(view.entry).items())
        openEntry(item.key, item.value);
    }
  }
}

/* Parents are left for later: they would pull in all siblings. */
void Compressor::openEntry(KelKey key, KelObj value) {
  if (KelObjHasEntry(value)) (key == parent_ && value.indirect ? followed.parents : open_).push_back(value);
}

void Compressor::openParsed(ObjValue value, KelKey key) {
  if (value.Type() == kelReference) return openEntry(key, MakeKelObj(doc_.kel, value, *doc_.kel->input));
  if (value.Type() == kelArray) {
    for (uint32_t index = 0; index < value.Count(); ++index) openParsed(value.GetAt(index));
  } else if (value.Type() == kelDict || value.Type() == kelStream) {
    for (const KelDictItem& item : KelOrderedPairs(doc_.kel, value))
      openParsed(value.valueAt(item.value.value), item.key);
  }
}

}  // namespace tovk
