/* The job's own copies of a client's settings. */
#pragma once

#include "optional_content/contexts/visibility.h"
#include "support/records.h"
#include "tovk/pd/print_params.h"

namespace tovk {

/* Returns a full-size copy of `given` with all values brought into range and the EPS restrictions applied. */
PrintParamsRec settledParams(const PrintParamsRec* given);
/* Like `settledParams`, but returns the default parameters if `given` is null. */
PrintParamsRec PrintParamsInitDefaults(const PrintParamsRec* given);
/* Returns the client's flattener settings. Fields that the client did not give get default values; the
 * default resolutions come from `params`. */
FlattenerSettingsRec settledFlattenerSettings(const PrintParamsRec& params);

/* Returns `given`. If `given` is null, returns a copy of the document's optional content context with the
 * Print usage applied. */
OCContextHolder printingOCContext(PDDoc doc, PDOCContext given = nullptr);

/* Whether a switch of TOVKPrintParamsRec is on. Only the low 16 bits of the field count. */
inline bool isOn(uint32_t field) { return static_cast<uint16_t>(field) != 0; }

bool PrintParamsHasBoundingBox(const PrintParamsRec& params);

}  // namespace tovk
