/* Writes graphics-layer functions as new PDF function objects. Resource<Function> converts in the other
 * direction. */
#pragma once

#include "frame/bindings/qel.h"
#include "tovk/kel.h"

namespace tovk {

/* Returns an indirect dictionary or stream in `doc`; the null object when `function` is empty. */
KelObj QELFunctionToKelObj(KelDoc doc, const CQELFunction& function);

/* The Function entry of a shading: null, the one function, or a direct array of them. */
KelObj FunctionListToKelValue(KelDoc doc, const CQELFunctionList& functions);

}  // namespace tovk
