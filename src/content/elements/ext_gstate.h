/* ExtGState dictionaries. That of an element holds all parameters that differ from those at the start of its
 * content, except the ones that PDEGraphicState has fields for. */
#pragma once

#include "content/resource.h"
#include "tovk/pde/graphics_state.h"

struct PDEExtGStateRec final : tovk::PDEResource {
  static constexpr PDEType kind = kPDEExtGState;
  explicit PDEExtGStateRec(KelObj dict) : PDEResource(kind, dict) {}
  ~PDEExtGStateRec() override;

  void dump(const tovk::PDEDump& out) override { out.print(this, "ExtGState"); }
  void setKelObj(KelObj dict) override;
  void put(BXAtom key, KelObj value) override;

  /* Itself, or a copy without the parameters that PDEGraphicState has fields for. */
  PDEExtGState withoutFields();

  /* A soft mask stays where the matrix at its `gs` operator has put it. */
  tovk::PDEDoubleMatrix maskMatrix;
  /* The dictionary is direct, stands in no container, and is destroyed with this object. */
  bool ownsDict = false;

 private:
  tovk::PDERef<PDEExtGStateRec> withoutFields_;
};

namespace tovk {

using ExtGStateRef = PDERef<PDEExtGStateRec>;

/* A parameter that only an ExtGState can set. */
struct ExtGStateParameter {
  BXAtom key;
  BXAtom olderKey; /* which sets the same parameter and gives way to `key`; BXAtomNull for most */
  KelObj (*initialValue)();
};
std::span<const ExtGStateParameter> extGStateParameters();

/* Whether the dictionary has parameters that PDEGraphicState has fields for, or a font. */
bool setsGraphicStateFields(KelObj dict);
/* Copies those parameters into the record. Malformed ones are ignored. */
void applyExtGStateFields(KelObj dict, PDEGraphicState& state);
/* False for too many lengths, negative ones, or nothing but zeros. */
bool isValidDash(std::span<const double> lengths);
/* Raises invalidDash for more lengths than the record holds. */
PDEDash makeDash(std::span<const double> lengths, double phase);

/* A new object that owns a new, empty dictionary of `doc`. */
ExtGStateRef newOwnedExtGState(KelDoc doc);

/* Whether `previous` sets a parameter that `next` leaves as it is. Either may be the null object. */
bool leavesParameterBehind(KelObj previous, KelObj next);
/* A new indirect dictionary of `doc` that sets what `next` sets, and the initial value of what only
 * `previous` sets. */
KelObj PDEExtGStateMerge(KelObj previous, KelObj next, KelDoc doc);

}  // namespace tovk
