/* Stand-ins for functions that are being written; the real ones take their place at link time. */
#include "objects/document.h"
#include "objects/parsed_value.h"
#include "objects/stream.h"
#include "support/streams/kinds.h"

#define PENDING __attribute__((weak))

namespace tovk {

PENDING void KelObjStmLoadAll(KelObj) { BXRaise(err::notImplemented); }

}  // namespace tovk

