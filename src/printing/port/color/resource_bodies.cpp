#include "printing/port/resources.h"

namespace tovk {

bool WriteResourceBody(PDPSPrintPortImpl&, KelObj, ResKind) { return false; }

}  // namespace tovk
