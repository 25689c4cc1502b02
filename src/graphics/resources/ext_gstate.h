/* An ExtGState dictionary as a cached resource: which parameters the dictionary sets, and their values. */
#pragma once

#include "graphics/interpreter/graphics_state.h"

namespace tovk {

class EGState;

/* Reads an ExtGState dictionary. While content runs, an invalid entry is reported and counts as missing; at
 * any other time it raises. */
Resource<EGState> EGStateResCreate(KelObj dict);

class EGState : public CachedRes {
 public:
  static constexpr BXAtom kind = atoms::ExtGState;
  static constexpr auto create = EGStateResCreate;
  size_t memorySize() const override { return sizeof(EGState); }

  enum Key {
    alphaIsShape,
    blackGeneration,
    blendMode,
    strokeAlpha,
    fillAlpha,
    dash,
    flatness,
    font,
    halftone,
    halftonePhase,
    lineCap,
    lineJoin,
    lineWidth,
    miterLimit,
    strokeOverprint,
    fillOverprint,
    overprintMode,
    intent,
    strokeAdjust,
    smoothness,
    softMask,
    textKnockout,
    transfer,
    undercolorRemoval
  };
  bool has(Key key) const { return present >> key & 1; }

  uint32_t present = 0; /* a bit for each Key */
  IEGStateRec values;
  /* The SMask entry; the null object for None. A SoftMask is built from it only when a machine that draws
   * applies this ExtGState. */
  KelObj softMaskDict = {};
};

/* Returns the blend mode of a BM entry: a name, or the first known name in an array. Defaults to Normal. */
graphics::BlendMode EffectiveBlendMode(KelObj entry);

}  // namespace tovk
