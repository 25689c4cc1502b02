#include "editing/forms/arrivals.h"

#include "document/pages/page_tree.h"

namespace tovk {
namespace {

KelObj indirectCopy(KelDoc doc, KelObj dict) {
  const KelObj copy = KelNewDict(doc, true, 0);
  for (const DictEntry& entry : dictEntries(dict))
    KelDictPutKey(copy, entry.key, shareable(doc, entry.value));
  return copy;
}

/* Adds the widget and those of its ancestors that are new to `reached` and `fields`. */
void climb(KelObj widget, Visited& reached, Vector<KelObj>& fields) {
  Visited chain;
  chain.first(widget);
  for (KelObj node = widget; isDict(node) && reached.first(node); node = KelDictGet(node, atoms::Parent)) {
    fields.push_back(node);
    const KelObj parent = KelDictGet(node, atoms::Parent);
    if (!isDict(parent) || !chain.first(parent))
      KelDictRemove(node, atoms::Parent);
    else if (!parent.indirect)
      KelDictPut(node, atoms::Parent, indirectCopy(KelObjGetDoc(node), parent));
  }
}

/* An action may still refer to a field that was cut off: it must not carry the field's value. */
void eraseValues(KelObj field, const Visited& reached) {
  walkTree(field, [&](KelObj node, Vector<KelObj>& kids) {
    if (!isDict(node) || reached.contains(node)) return true;
    for (KelObj kid : elementsOf(KelDictGet(node, atoms::Kids))) kids.push_back(kid);
    for (const char* key : {"V", "DV", "RV", "AP", "AS", "Kids"}) KelDictRemoveKeyString(node, key);
    return true;
  });
}

}  // namespace

Vector<KelObj> widgetsOnPages(PDDoc doc, int32_t first, int32_t count) {
  Vector<KelObj> widgets;
  for (int32_t index = first; index < first + count; ++index) {
    const KelObj annots = arrayOf(PDPageTreeFindPageObj(doc->pagesRoot, index), atoms::Annots);
    for (int32_t i = 0; i < lengthOf(annots); ++i) {
      const KelObj annot = KelArrayGet(annots, i);
      if (!isDict(annot) || nameOf(annot, atoms::Subtype) != atoms::Widget) continue;
      if (!annot.indirect) KelArrayPut(annots, i, indirectCopy(doc->kel, annot));
      widgets.push_back(KelArrayGet(annots, i));
    }
  }
  return widgets;
}

Vector<KelObj> pruneToWidgets(const Vector<KelObj>& widgets) {
  Visited reached;
  Vector<KelObj> fields;
  for (KelObj widget : widgets) climb(widget, reached, fields);
  Visited listed;
  for (KelObj field : fields) { /* the order of kids matters to Opt */
    Vector<KelObj> kept;
    for (KelObj kid : elementsOf(KelDictGet(field, atoms::Kids))) {
      if (!reached.contains(kid))
        eraseValues(kid, reached);
      else if (KelObjEqual(entryOf(kid, atoms::Parent), field) && listed.first(kid))
        kept.push_back(kid);
    }
    KelDictRemove(field, atoms::Kids);
    for (KelObj kid : kept) append(ensureArray(field, atoms::Kids, false), kid);
  }
  Vector<KelObj> roots;
  for (KelObj field : fields) {
    const KelObj parent = KelDictGet(field, atoms::Parent);
    if (isNull(parent))
      roots.push_back(field);
    else if (listed.first(field))
      append(ensureArray(parent, atoms::Kids, false), field);
  }
  return roots;
}

}  // namespace tovk
