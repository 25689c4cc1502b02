/* Form elements. The form's own content is parsed only when somebody asks for it. */
#pragma once

#include "content/elements/content.h"
#include "content/elements/text/text_item.h"
#include "content/elements/xobject.h"

namespace tovk {

/* State that a form may inherit from the content that paints it, and that the parser must know to build
 * the form's elements. */
struct InheritedState {
  FontRef font;
  double fontSize = 0;
  double leading = 0;
  std::array<ColorSpaceRef, 2> spaces; /* the fill and the stroke color space */
};

}  // namespace tovk

struct PDEFormRec final : tovk::PDEXObjectElement {
  static constexpr PDEType kind = kPDEForm;
  explicit PDEFormRec(tovk::XObjectRef xObject) : PDEXObjectElement(kind, std::move(xObject)) {}

  BXFixedRect bbox() override;
  tovk::ElementRef copy(uint32_t flags) override;
  void dump(const tovk::PDEDump& out) override { out.print(this, "Form\n"); }

  tovk::ContentRef content; /* null until PDEFormGetContent parses it */
  uint32_t parsedEdits = 0; /* the `contentEdits` of the XObject when `content` was parsed */
  /* The text state that the form inherits, in addition to the graphics state. */
  tovk::ExactTextState textState;
  tovk::InheritedState inherited;
};
