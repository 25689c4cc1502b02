/* Shading elements: the operator sh. */
#pragma once

#include "content/elements/xobject.h"

struct PDEShadingRec final : tovk::PDEXObjectElement {
  static constexpr PDEType kind = kPDEShading;
  explicit PDEShadingRec(tovk::XObjectRef shading) : PDEXObjectElement(kind, std::move(shading)) {}

  /* Unlike the boxes of other elements, this one is intersected with the clip's bounds, since most
   * shadings are otherwise unbounded. */
  BXFixedRect bbox() override;
  tovk::ElementRef copy(uint32_t flags) override;
  void PDEElementEnumResources(tovk::PDEResourceVisitor& visitor) override;
  void dump(const tovk::PDEDump& out) override { out.print(this, "Shading\n"); }

 private:
  tovk::ColorSpaceRef colorSpace_; /* created by the first PDEElementEnumResources */
};
