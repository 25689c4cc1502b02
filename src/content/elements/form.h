/* Form elements. The form's own content is parsed only when somebody asks for it. */
#pragma once

#include "content/elements/content.h"
#include "content/elements/text_item.h"
#include "content/elements/xobject.h"

struct PDEFormRec final : tovk::PDEXObjectElement {
  static constexpr PDEType kind = kPDEForm;
  explicit PDEFormRec(tovk::XObjectRef xObject) : PDEXObjectElement(kind, std::move(xObject)) {}

  BXFixedRect bbox() override;
  tovk::ElementRef copy(uint32_t flags) override;
  void dump(const tovk::PDEDump& out) override { out.print(this, "Form\n"); }

  tovk::ContentRef content;
  /* What the form's text inherits, beside the graphics state. */
  PDETextState textState = tovk::PDETextDefaultState;
};
