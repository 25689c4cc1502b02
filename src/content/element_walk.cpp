/*
 * Runs a depth-first walk over page elements with an explicit stack. `run` pushes the starting
 * content, then keeps taking the next element of the top level and hands its place to the visitor.
 * If the visitor asks to enter, `enter` pushes the element's inner content or its form's content,
 * and a level is popped once its elements run out. Visits and form entries draw on one budget, so
 * total work stays bounded.
 */
#include "content/element_walk.h"

#include "content/elements/form.h"
#include "objects/walks/guarded_walks.h"
#include "support/limits.h"

namespace tovk {
namespace {

/* Costs counted against limits::walkedElements, where an element outside forms costs 1. A form costs more
 * because each use of it is parsed again and its elements stay in memory. */
constexpr uint32_t costOfForm = 256;
constexpr uint32_t costInsideForm = 4;

struct PDEContentStackElem {
  ContentRef content;
  int32_t next;
  KelObj form;
  PDEDoubleMatrix toPage;
  // Set just for the level that `enterForm` pushes. Containers inside a form carry the same
  // `form`, and popping them must not take it off `formsOnPath_`.
  bool isFormContent = false;
};

class ElementWalk {
 public:
  explicit ElementWalk(const ElementWalkOptions& options) : options_(options) {}

  bool run(PDEContent start, const std::function<ElementStep(const ElementPlace&)>& visit) {
    if (start) stack_.push_back({ContentRef(&checked(start)), options_.first, kelNullObj, options_.toPage});
    while (!stack_.empty()) {
      PDEContentStackElem& level = stack_.back();
      if (level.next >= std::ssize(level.content->elements)) {
        if (level.isFormContent) formsOnPath_.forget(level.form);
        stack_.pop_back();
        continue;
      }
      spend(KelObjIsNullValue(level.form) ? 1 : costInsideForm);
      // Advance before the visit: `enter` may grow `stack_`, after which `level` dangles. `place`
      // holds copies for the same reason.
      const int32_t index = level.next++;
      const ElementPlace place = {level.content->elements[index].get(),
                                  level.content.get(),
                                  index,
                                  stack_.size() - 1,
                                  level.form,
                                  level.toPage};
      const ElementStep step = visit(place);
      if (step == ElementStep::stop) return false;
      if (step == ElementStep::enter) enter(place);
    }
    return true;
  }

 private:
  void spend(uint32_t cost) {
    spent_ += cost;
    require(spent_ <= limits::walkedElements, err::tooComplex);
  }

  void enter(const ElementPlace& place) {
    if (const PDEContent inner = place.element->innerContent())
      stack_.push_back({ContentRef(inner), 0, place.form, place.toPage});
    const PDEForm form = PDEObjectAs<PDEFormRec>(place.element);
    if (!form || formsOnPath_.contains(form->kelObj())) return;
    // Charged outside `unlessDamaged`, so that running out of budget here ends the walk and is not
    // taken for a damaged form.
    spend(costOfForm);
    if (!options_.skipDamagedForms) return enterForm(form, place.toPage);
    unlessDamaged([&] { enterForm(form, place.toPage); });
  }

  void enterForm(PDEForm form, const PDEDoubleMatrix& toPage) {
    const ContentRef content = ContentRef::adopt(PDEFormGetContent(form));
    const PDEDoubleMatrix formMatrix =
        PDEKelArrayToMatrix(entryOf(form->kelObj(), atoms::Matrix)).value_or(identityMatrix);
    // Marked only after the content and matrix have been read; if either raises, path and stack
    // are unchanged.
    formsOnPath_.first(form->kelObj());
    // The left factor applies first. If the form's Matrix doubles x and the element's matrix adds
    // 10, x = 3 becomes 6, then 16, and then goes through `toPage`.
    stack_.push_back({content, 0, form->kelObj(), formMatrix * form->matrix * toPage, true});
  }

  const ElementWalkOptions& options_;
  Vector<PDEContentStackElem> stack_;
  // Holds the forms being walked now, not all those seen, so a form painted twice side by side is
  // entered twice.
  Visited formsOnPath_;
  uint32_t spent_ = 0;
};

}  // namespace

bool walkElements(PDEContent content, const std::function<ElementStep(const ElementPlace&)>& visit,
                  const ElementWalkOptions& options) {
  return ElementWalk(options).run(content, visit);
}

}  // namespace tovk
