/* Halftones of ExtGState dictionaries. Only printers use them. */
#pragma once

#include "frame/bindings/qel.h"
#include "graphics/resources/resource.h"

namespace tovk {

class Halftone;

/* Makes a halftone from a dictionary or stream of HalftoneType 1, 5, 6, 10 or 16, or the name Default. */
Resource<Halftone> HalftoneResCreate(KelObj object);

class Halftone : public CachedRes {
 public:
  static constexpr BXAtom kind = atoms::Halftone;
  static constexpr auto create = HalftoneResCreate;

  explicit Halftone(CQELHalftone made) : halftone(std::move(made)) { SetContainer(halftone.get()); }
  size_t memorySize() const override { return typicalSize + halftone->thresholds.size(); }

  const CQELHalftone halftone;
};

/* Returns the HalftoneType entry; 0 when there is none. Raises unless it is a positive integer. */
int32_t HalftoneTypeOf(KelObj object);

}  // namespace tovk
