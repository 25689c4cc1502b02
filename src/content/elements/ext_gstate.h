/* ExtGState dictionaries. An element's ExtGState holds all parameters that differ from those at the start
 * of its content, except the ones that PDEGraphicState has fields for. */
#pragma once

#include "content/resource.h"
#include "tovk/pde/graphics_state.h"

struct PDEExtGStateRec final : tovk::PDEResource {
  static constexpr PDEType kind = kPDEExtGState;
  explicit PDEExtGStateRec(KelObj dict) : PDEResource(kind, dict) {}
  ~PDEExtGStateRec() override;

  void dump(const tovk::PDEDump& out) override { out.print(this, "ExtGState"); }
  void PDEObjectSetKelObj(KelObj dict) override;
  void put(BXAtom key, KelObj value) override;

  /* Returns a copy without the parameters that PDEGraphicState has fields for (line width, dash and so
   * on), or this object itself if it sets none of them. */
  PDEExtGState withoutFields();

  /* Calls inheritResources for the form of the soft mask, if there is one. */
  void inheritMaskResources(const tovk::ResourceChain& resources);
  /* Gives the form of the soft mask, or its copy in `target`, the resources that it has inherited. */
  void completeMaskForm(KelDoc target);

  /* The CTM at the `gs` operator that set the soft mask, which fixes the mask's position. */
  tovk::PDEDoubleMatrix maskMatrix;
  /* True if the dictionary is direct, is in no array or dictionary, and is destroyed with this object. */
  bool ownsDict = false;

 private:
  tovk::PDERef<PDEExtGStateRec> withoutFields_;
  tovk::PDERef<tovk::PDEResource> maskForm_; /* null unless the soft mask's form has inherited resources */
};

namespace tovk {

using ExtGStateRef = PDERef<PDEExtGStateRec>;

/* A parameter that only an ExtGState can set. */
struct ExtGStateParameter {
  BXAtom key;
  BXAtom olderKey; /* older key for the same parameter, overridden by `key`; or BXAtomNull */
  KelObj (*initialValue)();
  bool (*accepts)(KelObj value); /* whether `value` has a type that the parameter allows */

  /* Returns the value of `dict` under `whichKey`, which is `key` or `olderKey`. Returns the null object for a
   * value of a wrong type, which viewers ignore. */
  KelObj valueIn(KelObj dict, BXAtom whichKey) const;
};
std::span<const ExtGStateParameter> extGStateParameters();

/* Whether the dictionary sets a font, or any parameter that PDEGraphicState has a field for. */
bool setsGraphicStateFields(KelObj dict);

/* A new object that owns a new, empty dictionary of `doc`. */
ExtGStateRef newOwnedExtGState(KelDoc doc);

/* Whether `previous` sets a parameter that `next` does not set. Either may be the null object. */
bool leavesParameterBehind(KelObj previous, KelObj next);
/* Returns a new indirect ExtGState dictionary of `doc` that changes the state from `previous` to `next`.
 * It has the entries of `next`, plus the initial value of each parameter that only `previous` sets. */
KelObj PDEExtGStateMerge(KelObj previous, KelObj next, KelDoc doc);

}  // namespace tovk
