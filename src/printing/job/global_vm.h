/* Whether the job can use global VM, which `restore` does not affect. EPS and LanguageLevel 1 cannot. */
#pragma once

#include "printing/port/output.h"
#include "tovk/pd/print_params.h"

namespace tovk {

inline bool hasGlobalVM(const PrintParamsRec& params) { return !params.epsMode && params.psLevel >= 2; }
/* Whether downloaded fonts are put in global VM, and so outlive their page. */
inline bool usesGlobalVM(const PrintParamsRec& params) { return params.useGlobalVM && hasGlobalVM(params); }

/* Call this pair around definitions that belong in global VM. Pairs must not nest. */
inline void PSGlobalVMBegin(PSOutput& out, const PrintParamsRec& params) {
  if (hasGlobalVM(params)) out.print("userdict /pdf_svglb currentglobal put true setglobal\n");
}

inline void PSGlobalVMEnd(PSOutput& out, const PrintParamsRec& params) {
  if (hasGlobalVM(params)) out.print("\nuserdict /pdf_svglb get setglobal\n");
}

}  // namespace tovk
