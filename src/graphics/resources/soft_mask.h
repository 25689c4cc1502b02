/* Soft masks of ExtGState dictionaries. The mask's group is recorded in a display list once per run of a
 * machine. The recording inherits the colors in effect when the mask is first used. */
#pragma once

#include "frame/bindings/qel.h"
#include "graphics/resources/resource.h"

namespace tovk {

class IPMachine;

class SoftMask;

/* Builds a mask from a soft-mask dictionary. Its group is run with the settings of `machine`. Raises
 * err::invalidSoftMask. */
Resource<SoftMask> SoftMaskResCreate(KelObj dict, IPMachine& machine);

class SoftMask : public CachedRes {
 public:
  static constexpr BXAtom kind = atoms::SMask;
  /* Returns the mask of `dict` for the current run of `machine`, from the cache if possible. */
  static Resource<SoftMask> of(KelObj dict, IPMachine& machine);
  static constexpr auto create = SoftMaskResCreate;

  explicit SoftMask(TAVRef<qel::SoftMaskPaint> paint);
  size_t memorySize() const override;

  /* The mask as a paint. Its coordinates are in the user space of the gs operator that installs the mask. */
  const TAVRef<qel::SoftMaskPaint> paint;
  /* In RunBudget units: the cost of running the mask's group, and that of painting it on a whole page. */
  double costOfUse = 0, replayCost = 0;
};

}  // namespace tovk
