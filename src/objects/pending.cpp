/* Stand-ins for functions that are being written; the real ones take their place at link time. */
#include "objects/xref_section.h"

#define PENDING __attribute__((weak))

namespace tovk {

PENDING void KelObjStmLoadAll(KelObj) { BXRaise(err::notImplemented); }

}  // namespace tovk
