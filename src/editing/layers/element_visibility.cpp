/* Whether an element is visible in an optional-content context. The content is walked, and the memberships
 * (PDOCMD) around the element are pushed on the context's stack, as in drawing. */
#include "content/element_walk.h"
#include "optional_content/context.h"
#include "tovk/pdoc/elements.h"

namespace tovk {
namespace {

/* Calls `visit` for each occurrence of `target`, with a copy of the context whose stack holds all
 * memberships that apply there. `visit` returns false to stop. */
template <class Visit>
void PDEContentWalkWithOC(PDEContent content, PDOCContext original, PDEElement target, Visit&& visit) {
  const OCContextHolder context(PDOCContextMakeCopy(original));
  walkElements(content, [&](const ElementPlace& place) {
    while (context->stack.size() > place.depth) PDOCContextPopOCMD(context.get());
    PDOCContextPushOCMD(context.get(), PDEElementGetOCMD(place.element));
    return place.element != target || visit(*context) ? ElementStep::enter : ElementStep::stop;
  });
}

}  // namespace
}  // namespace tovk

using namespace tovk;

BXBool PDEElementIsCurrentlyVisible(PDEElement element, PDEContent content, PDOCContext context) {
  return edge([&]() -> BXBool {
    if (!content) return PDOCMDIsCurrentlyVisible(PDEElementGetOCMD(element), context);
    bool visible = false;
    PDEContentWalkWithOC(content, context, element, [&](const PDOCContextRec& there) {
      visible = there.current().drawn;
      return false;
    });
    return visible;
  });
}

uint32_t PDEElementGetAllVisibilities(PDEElement element, PDEContent content, PDOCContext context,
                                      BXBool* visibilities, uint32_t capacity) {
  return edge([&] {
    uint32_t count = 0;
    if (!element || !content) return count;
    PDEContentWalkWithOC(content, context, element, [&](const PDOCContextRec& there) {
      if (visibilities && count < capacity) visibilities[count] = there.current().drawn;
      ++count;
      return true;
    });
    return count;
  });
}

BXBool PDEElementMakeVisible(PDEElement element, PDEContent content, PDOCContext context) {
  return edge([&]() -> BXBool {
    bool found = false;
    bool visible = false;
    Vector<PDOCMD> memberships;
    PDEContentWalkWithOC(content, context, element, [&](const PDOCContextRec& there) {
      found = true;
      visible = there.current().drawn;
      memberships = there.GetOCMDStack();
      return false;
    });
    if (!found || visible) return found;
    if (memberships.empty()) PDOCContextSetNonOCDrawing(context, true);
    memberships.push_back(nullptr);
    return PDOCMDsMakeContentVisible(memberships.data(), context);
  });
}
