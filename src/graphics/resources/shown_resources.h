/* A walk over only the resources that a page shows or prints, and the queries built on that walk. The
 * queries look at resource dictionaries, not at operators, so resources that no operator uses count too. */
#pragma once

#include "frame/bindings/qel.h"
#include "graphics/resources/resource_walker.h"
#include "tovk/pd/color.h"

namespace tovk {

class ResourceEnumerator : public KelResourceEnumerator {
 public:
  /* `options` holds kPDWalk flags. */
  explicit ResourceEnumerator(uint32_t options) : options_(options) { eachListOnce = true; }

  /* Walks `owner`, which is a page, an object with a Resources entry, or a resource dictionary. */
  void EnumOwner(KelObj owner);
  /* Only the appearance that would be drawn. */
  void EnumAnnot(KelObj annotation) override;

  bool printing() const { return options_ & kPDWalkForPrinting; }

 protected:
  void enumAnnotsOf(KelObj page) override;
  /* For printing, only the alternate that would be printed. */
  void enumAlternatesOf(KelObj image) override;

 private:
  const uint32_t options_;
};

/* Whether the resources use a constant alpha below 1, a blend mode or a soft mask. A transparency group
 * alone does not count. */
bool PDPageObjHasTransparency(KelObj owner, uint32_t options);
/* Whether an ExtGState turns overprint on. */
bool PDPageObjHasOverprint(KelObj owner, uint32_t options);
bool PDPageHasOverprint(PDPage page);

/* A Separation space for each colorant but All and None, in the order in which they are met; 27 at most. */
using SpotColorSpaceList = Vector<CQELColorSpace>;
SpotColorSpaceList PDPageCollectSpotColorSpaces(KelObj owner, uint32_t options);

}  // namespace tovk
