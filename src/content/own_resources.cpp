/*
 * Walks through a content and the contents nested in it, and exchanges resources of other
 * documents for their copies in the target document. Contents still to be visited wait in a list,
 * so deep nesting does not use up the stack. Graphics states are shared and therefore replaced as
 * a whole, while marks and XObject elements are changed in place.
 */
#include "content/own_resources.h"

#include "content/doc_data.h"
#include "content/elements/form.h"
#include "content/elements/marked_content.h"
#include "content/elements/text/text.h"

namespace tovk {
namespace {

class ResourceTaker {
 public:
  explicit ResourceTaker(KelDoc doc) : doc_(doc) {}

  void run(PDEContentRec& start) {
    pending_.push_back(&start);
    while (!pending_.empty()) {
      const PDEContent content = pending_.back();
      pending_.pop_back();
      for (const ElementRef& element : content->elements) visit(*element);
    }
  }

  Vector<GStateRef> replaced;

 private:
  bool isForeign(PDEResource* resource) const {
    const KelDoc home = resource && !resource->isStandIn ? resource->doc() : nullptr;
    if (!home || home == doc_) return false;
    // A scratch resource counts as foreign only once a third document has a copy of it, since both
    // documents would otherwise share one object.
    return !PDEIsScratchKelDoc(home) || PDEObjCacheIsCopiedElsewhere(resource, doc_);
  }

  template <class T>
  PDERef<T> copyOf(T& resource) const {
    const PDERef<T> copy = PDEResourceFor<T>(resource.PDEObjectCopyKelObjToDoc(doc_));
    PDEObjCacheShareCopies(&resource, copy.get());
    return copy;
  }

  void visit(PDEElementRec& element) {
    take(element.gstate);
    if (const PDEText text = PDEObjectAs<PDETextRec>(&element))
      for (const TextItemRef& run : text->runs) take(run->gstate);
    if (const auto marked = asMarkedContent(element); marked && !marked->mark.isInline) take(marked->mark);
    if (element.isGraphic() && element.type != kPDEPath) take(static_cast<PDEXObjectElement&>(element));
    if (const PDEContent inner = element.innerContent()) pending_.push_back(inner);
  }

  void take(GStateRef& shared) {
    if (!shared) return;
    // A state used by many elements is rebuilt once, and the elements go on sharing the result.
    const auto [known, isNew] = states_.try_emplace(shared.get());
    if (isNew) known->second = ownState(*shared);
    if (known->second == shared) return;
    // Besides serving the caller, this keeps the old state alive, so that its address, a key in
    // `states_`, cannot be reused during the walk.
    replaced.push_back(shared);
    shared = known->second;
  }

  GStateRef ownState(const SharedGState& shared) const {
    FullGState state = shared;
    // `state` holds bare pointers, so these references keep the copies alive until PDEAttrIntern
    // has run.
    ExtGStateRef extGState;
    std::array<PDERef<PDEPatternRec>, 2> patterns;
    if (isForeign(state.extGState)) {
      extGState = copyOf(*state.extGState);
      // The copy is made from the KelObj, so what only the PDE object knows must be carried over
      // by hand.
      extGState->maskMatrix = state.extGState->maskMatrix;
      state.extGState = extGState.get();
    }
    for (PDEColorSpec* color : {&state.fill, &state.stroke}) {
      PDERef<PDEPatternRec>& pattern = patterns[color == &state.stroke];
      if (!isForeign(color->value.pattern)) continue;
      pattern = copyOf(*color->value.pattern);
      color->value.pattern = pattern.get();
    }
    return PDEAttrIntern(state);
  }

  void take(PDEMark& mark) const {
    if (isForeign(mark.properties.get())) mark.properties = copyOf(*mark.properties);
  }

  void take(PDEXObjectElement& element) {
    const PDEForm form = PDEObjectAs<PDEFormRec>(&element);
    // Must be worked out before the XObject is exchanged, because the copy has its own edit count.
    const bool isParsed = form && form->content && form->parsedEdits == form->xObject->contentEdits;
    if (isForeign(element.xObject.get())) {
      const XObjectRef copy = copyOf(*element.xObject);
      copy->croppedBoxes = element.xObject->croppedBoxes;
      element.xObject = copy;
    }
    if (!isParsed) return;
    // Without this the form's content would look outdated beside the copy's count.
    form->parsedEdits = form->xObject->contentEdits;
    pending_.push_back(form->content.get()); /* a client may be editing it */
  }

  const KelDoc doc_;
  Vector<PDEContent> pending_;
  HashMap<const SharedGState*, GStateRef> states_; /* what replaces each graphics state */
};

}  // namespace

Vector<GStateRef> takeOwnResources(PDEContentRec& content, KelDoc doc) {
  ResourceTaker taker(doc);
  taker.run(content);
  return std::move(taker.replaced);
}

}  // namespace tovk
