/* Stand-ins for functions that are being written; the real ones take their place at link time. */
#include "objects/document.h"
#include "objects/parsed_value.h"
#include "objects/stream.h"
#include "support/streams/kinds.h"

#define PENDING __attribute__((weak))

namespace tovk {

PENDING IOStm KelStreamGetDataStm(KelObj, uint32_t) { BXRaise(err::notImplemented); }
PENDING void KelStreamSetDataInternal(KelObj, IOStm, int64_t, bool, KelObj, KelObj, int64_t, bool) {
  BXRaise(err::notImplemented);
}
PENDING bool KelStreamIsByReference(KelObj) { return false; }
PENDING bool KelStreamIsObjStm(KelObj) { return false; }
PENDING KelObj KelNewEmptyStream(KelDoc) { BXRaise(err::notImplemented); }
PENDING IOStm KelFileRangeStmNew(BXFile, size_t, uint64_t, uint64_t) { BXRaise(err::notImplemented); }

PENDING IOStm BXFileWriteStmNew(BXFile, size_t, bool) { BXRaise(err::notImplemented); }
PENDING IOStm BXFileReadStmNew(BXFile, size_t, bool) { BXRaise(err::notImplemented); }

PENDING KelObj KelStreamFromParsed(KelDoc, ObjValue, BXStmRec&, KelObjEntry*) { BXRaise(err::notImplemented); }
PENDING void KelObjStmLoadAll(KelObj) { BXRaise(err::notImplemented); }

}  // namespace tovk

PENDING KelObj KelStreamDict(KelObj) { BXRaise(tovk::err::notImplemented); }
PENDING int64_t KelStreamLength64(KelObj) { BXRaise(tovk::err::notImplemented); }
