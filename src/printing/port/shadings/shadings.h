/* Shadings: as the dictionaries of LanguageLevel 3, or imitated by strips, rings and pictures. */
#pragma once

#include "platform/graphics/paints/shading.h"

namespace tovk {

class PDPSPrintPortImpl;

inline bool isShading(const graphics::PaintRef& paint) {
  return paint && paint->type >= graphics::Paint::functionShading &&
         paint->type <= graphics::Paint::latticeShading;
}

/* Only a pattern has a background. */
enum class ShadingUse { fill, pattern };

/* Paints all of the clip. The paint's space is user space. */
void paintShading(PDPSPrintPortImpl& port, const graphics::Shading& shading, ShadingUse use);

/* Whether the printer cannot be given its dictionary. */
bool isEmulated(const PDPSPrintPortImpl& port, const graphics::Shading& shading);
/* For one that is not: leaves its dictionary on the operand stack, by name or in full. On the plates of the
 * host it is a gray one, and white where the shading has no ink. */
void WriteShadingOrRef(PDPSPrintPortImpl& port, const graphics::Shading& shading, ShadingUse use);
void WriteShadingDict(PDPSPrintPortImpl& port, const graphics::Shading& shading, ShadingUse use);

/* A bounding box of the clip in user space, limited to the largest possible sheet. */
graphics::Rect visibleArea(const PDPSPrintPortImpl& port);

}  // namespace tovk
