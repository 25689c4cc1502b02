#include "editing/forms/arrivals.h"

#include "document/pages/page_tree.h"

namespace tovk {
namespace {

/* Pages are excluded, in case a damaged Parent entry leads to one. A copied page links to objects that the
 * target document already had, such as the page tree, and those must not be changed. */
bool canBeField(KelObj obj) { return isDict(obj) && nameOf(obj, atoms::Type) != atoms::Page; }

/* Adds the widget and its ancestors to `reached` and `fields`, stopping at one already reached. Removes
 * Parent entries that loop or are not fields. */
void climb(KelObj widget, Visited& reached, Vector<KelObj>& fields) {
  Visited chain;
  chain.first(widget);
  for (KelObj node = widget; isDict(node) && reached.first(node); node = KelDictGet(node, atoms::Parent)) {
    fields.push_back(node);
    const KelObj parent = KelDictGet(node, atoms::Parent);
    if (!canBeField(parent) || !chain.first(parent))
      KelDictRemove(node, atoms::Parent);
    else if (!parent.indirect)
      KelDictPut(node, atoms::Parent, indirectCopy(parent));
  }
}

/* Reduces Kids to the reached fields whose Parent is `field`, and adds those to `listed`. Their order is
 * kept, since a button's export values (Opt) are in the same order. */
void keepOwnKids(KelObj field, const Visited& reached, Visited& listed) {
  const KelObj kids = KelDictGet(field, atoms::Kids);
  KelDictRemove(field, atoms::Kids);
  if (!listed.first(kids)) return;
  for (KelObj kid : elementsOf(kids))
    if (reached.contains(kid) && KelObjEqual(entryOf(kid, atoms::Parent), field) && listed.first(kid))
      append(ensureArray(field, atoms::Kids), kid);
}

}  // namespace

Vector<KelObj> widgetsOnPages(PDDoc doc, int32_t first, int32_t count) {
  Vector<KelObj> widgets;
  Visited lists;
  for (int32_t index = first; index < first + count; ++index) {
    const KelObj annots = arrayOf(PDPageTreeFindPageObj(doc->pagesRoot, index), atoms::Annots);
    if (!lists.first(annots)) continue;
    for (int32_t i = 0; i < lengthOf(annots); ++i) {
      const KelObj annot = KelArrayGet(annots, i);
      if (!canBeField(annot) || nameOf(annot, atoms::Subtype) != atoms::Widget) continue;
      if (!annot.indirect) KelArrayPut(annots, i, indirectCopy(annot));
      widgets.push_back(KelArrayGet(annots, i));
    }
  }
  return widgets;
}

Vector<KelObj> makeFieldTrees(const Vector<KelObj>& widgets) {
  Visited reached;
  Vector<KelObj> fields;
  for (KelObj widget : widgets) climb(widget, reached, fields);
  Visited listed;
  for (KelObj field : fields) keepOwnKids(field, reached, listed);
  Vector<KelObj> roots;
  for (KelObj field : fields) {
    const KelObj parent = KelDictGet(field, atoms::Parent);
    if (isNull(parent))
      roots.push_back(field);
    else if (listed.first(field))
      append(ensureArray(parent, atoms::Kids), field);
  }
  return roots;
}

}  // namespace tovk
