/* Form elements. The form's own content is parsed only when somebody asks for it. */
#pragma once

#include "content/elements/content.h"
#include "content/elements/text_item.h"
#include "content/elements/xobject.h"

namespace tovk {

/* State that a form may inherit from its caller, but that its parsed elements need concrete values for. */
struct InheritedState {
  FontRef font;
  BXFixed fontSize = 0;
  double leading = 0;
  std::array<ColorSpaceRef, 2> spaces; /* of the fill and the stroke color */
};

}  // namespace tovk

struct PDEFormRec final : tovk::PDEXObjectElement {
  static constexpr PDEType kind = kPDEForm;
  explicit PDEFormRec(tovk::XObjectRef xObject) : PDEXObjectElement(kind, std::move(xObject)) {}

  BXFixedRect bbox() override;
  tovk::ElementRef copy(uint32_t flags) override;
  void dump(const tovk::PDEDump& out) override { out.print(this, "Form\n"); }

  tovk::ContentRef content;
  /* The text state that the form inherits, in addition to the graphics state. */
  PDETextState textState = tovk::PDETextDefaultState;
  tovk::InheritedState inherited;
};
