/* Writes graphics-layer functions as new PDF function objects. Resource<Function> converts in the other
 * direction. */
#pragma once

#include "frame/bindings/qel.h"
#include "tovk/kel.h"

namespace tovk {

/* Returns an indirect dictionary or stream in `doc`; the null object when `function` is empty. */
KelObj QELFunctionToKelObj(KelDoc doc, const CQELFunction& function);

/* Returns the value for the Function entry of a shading: the null object for an empty list, the function
 * itself for a list of one, else a direct array. */
KelObj FunctionListToKelValue(KelDoc doc, const CQELFunctionList& functions);

}  // namespace tovk
