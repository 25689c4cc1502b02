#include "editing/layers/flatten_content.h"

#include "content/element_walk.h"
#include "optional_content/contexts/context.h"
#include "tovk/pdoc/elements.h"

namespace tovk {

bool isDrawn(PDOCMD membership, PDOCContext context) {
  return synced(context).ApplyOCMD(membership, {}).drawn;
}

ContentFlattening::ContentFlattening(PDEContent content, PDOCContext context, bool insideVisible) {
  /* For each nesting depth: whether elements without an optional content membership are kept. */
  Vector<bool> spared{insideVisible || PDOCContextGetNonOCDrawing(context)};
  HashSet<PDEContent> entered{content};
  walkElements(content, [&](const ElementPlace& place) {
    spared.resize(place.depth + 1);
    const PDOCMD membership = PDEElementGetOCMD(place.element);
    const PDEContent inner = place.element->innerContent();
    const bool stays = membership ? isDrawn(membership, context) : spared.back();
    spared.push_back(stays);
    if (!stays) removals_.push_back({place.content, place.index, membership ? nullptr : inner});
    const PDEType type = place.element->type;
    if (stays && (type == kPDEForm || type == kPDEImage) && isStream(place.element->kelObj()))
      xObjects_.push_back(static_cast<PDEXObjectElement*>(place.element));
    if (stays && membership && type == kPDEContainer) visibleContainers_.push_back(place.element);
    const bool enters = inner && (stays || !membership) && entered.insert(inner).second;
    return enters ? ElementStep::enter : ElementStep::skip;
  });
}

bool ContentFlattening::apply() {
  for (PDEElement container : visibleContainers_) PDEElementRemoveOCMD(container);
  /* Remove in reverse order, so that inner elements are gone before their container is tested for
   * emptiness, and the remaining indexes stay valid. */
  bool changed = !visibleContainers_.empty();
  for (auto removal = removals_.rbegin(); removal != removals_.rend(); ++removal) {
    if (removal->onlyIfEmpty && PDEContentGetNumElems(removal->onlyIfEmpty) > 0) continue;
    PDEContentRemoveElem(removal->content, removal->index);
    changed = true;
  }
  return changed;
}

}  // namespace tovk
