/* Soft masks, and the group dictionaries of forms. */
#pragma once

#include "content/resource.h"
#include "tovk/pde/graphics_state.h"

struct PDESoftMaskRec final : tovk::PDEResource {
  static constexpr PDEType kind = kPDESoftMask;
  explicit PDESoftMaskRec(KelObj mask) : PDEResource(kind, mask) {}
  void dump(const tovk::PDEDump& out) override { out.print(this, "SoftMask\n"); }

  /* Keeps alive the ExtGState whose dictionary owns the mask's direct dictionary. */
  tovk::PDERef<PDEObjectRec> container;
};

struct PDEXGroupRec final : tovk::PDEResource {
  static constexpr PDEType kind = kPDEXGroup;
  explicit PDEXGroupRec(KelObj dict) : PDEResource(kind, dict) {}
  void dump(const tovk::PDEDump& out) override { out.print(this, "XGroup\n"); }
};
