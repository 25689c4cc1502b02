/* Whether an element is visible in an optional-content context. The content is walked, and the memberships
 * (PDOCMD) around the element are pushed on the context's stack, as in drawing. */
#include "content/element_walk.h"
#include "optional_content/contexts/context.h"
#include "tovk/pdoc/elements.h"

namespace tovk {
namespace {

/* Receives the occurrences of an element from PDEContentWalkWithOC. */
struct PDEElemHandler {
  virtual ~PDEElemHandler() = default;
  /* The stack of `there` holds all memberships that apply to the occurrence. Returns false to stop. */
  virtual bool Visit(const PDOCContextRec& there) = 0;
};

struct FindFirstElemData final : PDEElemHandler {
  bool Visit(const PDOCContextRec& there) override {
    visible = there.current().drawn;
    return false;
  }

  bool visible = false;
};

/* Counts all occurrences, and stores the visibility of as many as fit. */
struct FindAllElemInstancesData final : PDEElemHandler {
  explicit FindAllElemInstancesData(std::span<BXBool> out) : visibilities(out) {}

  bool Visit(const PDOCContextRec& there) override {
    if (count < visibilities.size()) visibilities[count] = there.current().drawn;
    ++count;
    return true;
  }

  std::span<BXBool> visibilities;
  uint32_t count = 0;
};

/* Records the first occurrence and the memberships around it. */
struct MakePDEElemVisibleData final : PDEElemHandler {
  bool Visit(const PDOCContextRec& there) override {
    found = true;
    visible = there.current().drawn;
    memberships = there.GetOCMDStack();
    return false;
  }

  bool found = false;
  bool visible = false;
  Vector<PDOCMD> memberships;
};

/* Gives each occurrence of `target` to `handler`. The walk uses a copy of `original`. */
void PDEContentWalkWithOC(PDEContent content, PDOCContext original, PDEElement target,
                          PDEElemHandler& handler) {
  const OCContextHolder context(PDOCContextMakeCopy(original));
  walkElements(content, [&](const ElementPlace& place) {
    while (context->stack.size() > place.depth) PDOCContextPopOCMD(context.get());
    PDOCContextPushOCMD(context.get(), PDEElementGetOCMD(place.element));
    return place.element != target || handler.Visit(*context) ? ElementStep::enter : ElementStep::stop;
  });
}

}  // namespace
}  // namespace tovk

using namespace tovk;

BXBool PDEElementIsCurrentlyVisible(PDEElement element, PDEContent content, PDOCContext context) {
  return edge([&]() -> BXBool {
    if (!content) return PDOCMDIsCurrentlyVisible(PDEElementGetOCMD(element), context);
    FindFirstElemData first;
    PDEContentWalkWithOC(content, context, element, first);
    return first.visible;
  });
}

uint32_t PDEElementGetAllVisibilities(PDEElement element, PDEContent content, PDOCContext context,
                                      BXBool* visibilities, uint32_t capacity) {
  return edge([&] {
    FindAllElemInstancesData all({visibilities, visibilities ? capacity : 0});
    if (element && content) PDEContentWalkWithOC(content, context, element, all);
    return all.count;
  });
}

BXBool PDEElementMakeVisible(PDEElement element, PDEContent content, PDOCContext context) {
  return edge([&]() -> BXBool {
    const OCContextHold hold(context);
    MakePDEElemVisibleData first;
    PDEContentWalkWithOC(content, context, element, first);
    if (!first.found || first.visible) return first.found;
    if (first.memberships.empty()) PDOCContextSetNonOCDrawing(context, true);
    first.memberships.push_back(nullptr);
    return PDOCMDsMakeContentVisible(first.memberships.data(), context);
  });
}
