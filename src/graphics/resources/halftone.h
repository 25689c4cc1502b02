/* Halftones of ExtGState dictionaries. Only printers use them. */
#pragma once

#include "frame/bindings/qel.h"
#include "graphics/resources/resource.h"

namespace tovk {

class Halftone : public CachedRes {
 public:
  static constexpr BXAtom kind = atoms::Halftone;
  /* From a dictionary or stream of type 1, 5, 6, 10 or 16, or the name Default. */
  static Resource<Halftone> create(KelObj object);

  explicit Halftone(CQELHalftone made) : halftone(std::move(made)) { SetContainer(halftone.get()); }
  size_t memorySize() const override { return typicalSize + halftone->thresholds.size(); }

  const CQELHalftone halftone;
};

/* The HalftoneType entry; 0 when there is none. Raises unless it is a positive integer. */
int32_t HalftoneTypeOf(KelObj object);

}  // namespace tovk
