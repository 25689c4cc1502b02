#include "printing/port/color/halftones.h"

namespace tovk {

void WritePlateHalftones(PDPSPrintPortImpl&) {}

}  // namespace tovk
