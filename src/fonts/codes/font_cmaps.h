/* The CMaps that font dictionaries name or embed, and those of character collections. */
#pragma once

#include "fonts/codes/code_reader.h"
#include "support/streams/stream.h"
#include "tovk/kel.h"

namespace tovk {

/* The CMap of an Encoding or ToUnicode entry: a name or a stream. Null for any other object. Raises noCMap or
 * badCMap. */
CMapRef PDCMapFromKelObj(KelObj entry);

struct CMapWithScript {
  CMapRef cmap;
  int32_t script; /* -1 when its texts belong to none */
};
/* The same for a ToUnicode entry, with the script of the host encoding that holds its texts best;
 * `preferredCharset` where that will do. */
CMapWithScript PDCMapFromKelObjWithCharset(KelObj entry, uint32_t preferredCharset);

enum class CIDTarget { host, unicode };
/* The CMap from the CIDs of a collection (Registry-Ordering) to text; null when there is none. */
CMapRef PDCMapAcquireForCollection(BXAtom collection, CIDTarget target);

/* Copies the file of a predefined CMap to `out`; nothing when there is none. */
void PDWriteCMapResourceToStream(BXStmRec& out, std::string_view name);

}  // namespace tovk
