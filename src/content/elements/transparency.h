/* Soft masks, and the group dictionaries of forms. */
#pragma once

#include "content/resource.h"
#include "tovk/pde/graphics_state.h"

struct PDESoftMaskRec final : tovk::PDEResource {
  static constexpr PDEType kind = kPDESoftMask;
  explicit PDESoftMaskRec(KelObj mask) : PDEResource(kind, mask) {}
  void dump(const tovk::PDEDump& out) override { out.print(this, "SoftMask\n"); }

  /* An ExtGState that would destroy the mask's direct dictionary with its own. */
  tovk::PDERef<PDEObjectRec> container;
};

struct PDEXGroupRec final : tovk::PDEResource {
  static constexpr PDEType kind = kPDEXGroup;
  explicit PDEXGroupRec(KelObj dict) : PDEResource(kind, dict) {}
  void dump(const tovk::PDEDump& out) override { out.print(this, "XGroup\n"); }
};
