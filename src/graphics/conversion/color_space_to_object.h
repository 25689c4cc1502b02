/* Writes graphics-layer color spaces as new PDF objects. Resource<ColorSpace> converts in the other
 * direction. */
#pragma once

#include "frame/bindings/qel.h"
#include "tovk/kel.h"

namespace tovk {

/* Returns an indirect name or array in `doc`; the null object when `space` is empty or PDF cannot express
 * it. */
KelObj QELColorSpaceToKelObj(KelDoc doc, const CQELColorSpace& space);

}  // namespace tovk
