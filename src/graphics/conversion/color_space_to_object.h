/* Writes graphics-layer color spaces as new PDF objects. Resource<ColorSpace> converts in the other
 * direction. */
#pragma once

#include "frame/bindings/qel.h"
#include "tovk/kel.h"

namespace tovk {

/* An indirect name or array in `doc`; the null object for an empty holder and for what PDF cannot express. */
KelObj QELColorSpaceToKelObj(KelDoc doc, const CQELColorSpace& space);

}  // namespace tovk
