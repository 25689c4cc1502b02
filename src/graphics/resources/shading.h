/* Shading dictionaries as paints of the graphics layer. */
#pragma once

#include "graphics/color/color_space.h"

namespace tovk {

class ShadingDict : public CachedRes {
 public:
  static constexpr BXAtom kind = atoms::Shading;
  /* Types 1 to 7; 8 and 9 are read as 6 and 7. */
  static Resource<ShadingDict> create(KelObj object);

  ShadingDict(TAVRef<qel::Shading> paint, Resource<ColorSpace> colorSpace);
  size_t memorySize() const override;

  const TAVRef<qel::Shading> paint; /* never empty; its `type` tells the kind of shading */
  const Resource<ColorSpace> colorSpace;
};

/* Returns the shading clipped to `clip` (in shading space), without its Background unless `keepBackground`
 * is set. Returns the shading itself when nothing would change. */
CQELPaint ClipShadingServer(const TAVRef<qel::Shading>& shading, const qel::Rect& clip, bool keepBackground);

/* A clipped shading and a recolored pattern are copies of the paint of a resource. `originalPaint` leads back
 * to that paint, for Resource<T>::ofContainer; any other paint is its own original. */
void noteOriginalPaint(qel::Paint& copy, const CQELPaint& original);
const qel::Paint* originalPaint(const qel::Paint& paint);

}  // namespace tovk
