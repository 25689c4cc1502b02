/* Writes shadings as LanguageLevel 3 dictionaries, or emulates them with strips, rings and images. */
#pragma once

#include "platform/graphics/paints/shading.h"

namespace tovk {

class PDPSPrintPortImpl;

inline bool isShading(const graphics::PaintRef& paint) {
  return paint && paint->type >= graphics::Paint::functionShading &&
         paint->type <= graphics::Paint::latticeShading;
}

/* Whether a shading is painted by `sh` or as a pattern. Only a pattern paints the Background. */
enum class ShadingUse { fill, pattern };

/* Fills the current clip with the shading. The shading's matrix is concatenated to the current matrix for
 * that. */
void paintShading(PDPSPrintPortImpl& port, const graphics::Shading& shading, ShadingUse use);

/* Whether the shading must be emulated: below LanguageLevel 3, or for a degenerate axis or huge
 * coordinates. */
bool isEmulated(const PDPSPrintPortImpl& port, const graphics::Shading& shading);
/* Writes PostScript that pushes the dictionary of a non-emulated shading, by name or in full. In
 * host-based separation each plate gets a gray shading, white where it has no ink. */
void WriteShadingOrRef(PDPSPrintPortImpl& port, const graphics::Shading& shading, ShadingUse use);
void WriteShadingDict(PDPSPrintPortImpl& port, const graphics::Shading& shading, ShadingUse use);
/* Like WriteShadingOrRef, for the Shading entry of a pattern. In host-based separation, a plate that the
 * shading leaves untouched gets a short placeholder, which is never painted. */
void writeShadingOfPattern(PDPSPrintPortImpl& port, const graphics::Shading& shading);

/* A bounding box of the clip in user space, limited to the largest possible sheet. */
graphics::Rect visibleArea(const PDPSPrintPortImpl& port);

}  // namespace tovk
