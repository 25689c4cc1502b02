/*
 * Finds the alternate description under a point with a table of image boxes for the page. The
 * table is built in one walk of the structure tree, which hands the nearest described ancestor
 * down to the marked-content leaves, whose images are then added. A lookup scans the boxes in that
 * order and reads the Alt text only on a hit.
 */
#include "text/structure/alt_text.h"

#include "document/catalog.h"
#include "document/text_strings.h"
#include "text/structure/page_lookups.h"
#include "text/structure/page_structure.h"

namespace tovk {
namespace {

struct DescribedImage {
  BXFixedRect box; /* in page space */
  KelObj element;  /* the structure element whose Alt describes the image */
};
using WXEPointToTextTable = Vector<DescribedImage>;
using WXEAltTextMap = PageLookups<WXEPointToTextTable, 10>;

void addImages(const WXEStructNode& leaf, KelObj element, WXEPointToTextTable& table) {
  auto add = [&](const ElementPlace& place) {
    if (place.element->type != kPDEImage) return ElementStep::enter;
    table.push_back({toFixedRect(place.toPage.map(toRect(place.element->bbox()))), element});
    return ElementStep::skip;
  };
  walkElements(leaf.container->innerContent(), add, {.skipDamagedForms = true, .toPage = leaf.toPage});
}

WXEPointToTextTable makeTable(PDPage page) {
  WXEPointToTextTable table;
  WXEStructBuilder builder;
  /* For each depth of the walk, the nearest enclosing structure element that has an Alt. */
  Vector<KelObj> describers{kelNullObj};
  builder.Build(page)->walk([&](const WXEStructNode& node, size_t depth) {
    // Cuts the stack back to this node's ancestors, so that nothing remains from a sibling's
    // subtree. At depth 2, entries 0 to 2 stay, entry 2 is what the parent passed down, and this
    // node's own becomes entry 3.
    describers.resize(depth + 1);
    const KelObj inherited = describers.back();
    const bool hasAlt =
        node.kind == WXEStructNode::Kind::element && !stringBytes(entryOf(node.object, atoms::Alt)).empty();
    describers.push_back(hasAlt ? node.object : inherited);
    // Entry 0 is the null object, so images without a described ancestor fail the isDict test and
    // stay out of the table.
    if (node.container && isDict(inherited)) addImages(node, inherited, table);
  });
  return table;
}

}  // namespace

BXText WXEGetAltTextAtPoint(PDPage page, BXFixed x, BXFixed y) {
  return edge([&]() -> BXText {
    if (!PDDocIsTagged(checked(page).doc)) return nullptr;
    const auto table = WXEAltTextMap::of(page, makeTable);
    for (const DescribedImage& image : *table) {
      if (BXFixedPointInRect(x, y, &image.box)) return textFromString(entryOf(image.element, atoms::Alt));
    }
    return nullptr;
  });
}

}  // namespace tovk
