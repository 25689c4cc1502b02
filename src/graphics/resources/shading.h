/* Shading dictionaries as paints of the graphics layer. */
#pragma once

#include "graphics/color/color_space.h"

namespace tovk {

class ShadingDict;

/* Builds a shading of ShadingType 1 to 7. The nonstandard types 8 and 9 are read as 6 and 7. */
Resource<ShadingDict> ShadingResCreate(KelObj object);

class ShadingDict : public CachedRes {
 public:
  static constexpr BXAtom kind = atoms::Shading;
  static constexpr auto create = ShadingResCreate;

  ShadingDict(TAVRef<qel::Shading> paint, Resource<ColorSpace> colorSpace);
  size_t memorySize() const override;

  const TAVRef<qel::Shading> paint; /* never empty; its `type` tells the kind of shading */
  const Resource<ColorSpace> colorSpace;
  /* What it costs to paint with this shading, in RunBudget units: each time, and for covering the page. */
  double costOfUse = 0, costOfPage = 0;
};

/* Returns the shading clipped to `clip` (in shading space), without its Background unless `keepBackground`
 * is set. Returns the shading itself when nothing would change. */
CQELPaint ClipShadingServer(const TAVRef<qel::Shading>& shading, const qel::Rect& clip, bool keepBackground);

/* A clipped shading and a recolored pattern are copies of a resource's paint. noteOriginalPaint records in
 * `copy` which paint it came from. originalPaint returns that paint, so that Resource<T>::ofContainer can
 * find the resource; for a paint that is not a copy it returns the paint itself. */
void noteOriginalPaint(qel::Paint& copy, const CQELPaint& original);
const qel::Paint* originalPaint(const qel::Paint& paint);

}  // namespace tovk
