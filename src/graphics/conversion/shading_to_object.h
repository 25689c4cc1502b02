/* Writes graphics-layer shading paints as new PDF shadings. Resource<ShadingDict> converts in the other
 * direction. */
#pragma once

#include "frame/bindings/qel.h"
#include "tovk/kel.h"

namespace tovk {

/* Returns a new indirect object in `doc`: a stream for a mesh, else a dictionary. Raises err::internal for a
 * paint that is no shading, or whose color space PDF cannot express. */
KelObj QELShadeToKelShading(KelDoc doc, const CQELPaint& paint);

}  // namespace tovk
