/* Soft masks of ExtGState dictionaries. The mask's group is recorded in a display list, once in a run of a
 * machine, with the colors of its first use and with all optional content shown. */
#pragma once

#include "frame/bindings/qel.h"
#include "graphics/resources/resource.h"

namespace tovk {

class IPMachine;

class SoftMask : public CachedRes {
 public:
  static constexpr BXAtom kind = atoms::SMask;
  static Resource<SoftMask> of(KelObj dict, IPMachine& machine);
  static Resource<SoftMask> create(KelObj dict, IPMachine& machine);

  explicit SoftMask(TAVRef<qel::SoftMaskPaint> paint);
  size_t memorySize() const override;

  /* Is defined in the user space of the gs operator that installs the mask. */
  const TAVRef<qel::SoftMaskPaint> paint;
  double replayCost = 0; /* the cost of painting the mask's group once, in RunBudget units */
};

}  // namespace tovk
