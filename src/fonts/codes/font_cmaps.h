/* The CMaps that font dictionaries name or embed, and those of character collections. */
#pragma once

#include "fonts/codes/code_reader.h"
#include "support/streams/stream.h"
#include "tovk/kel.h"

namespace tovk {

/* Returns the CMap of an Encoding or ToUnicode entry, which is a name or a stream; null for any other
 * object. Raises noCMap or badCMap. */
CMapRef PDCMapFromKelObj(KelObj entry);

struct CMapWithScript {
  CMapRef cmap;
  int32_t script; /* -1 if the CMap's characters belong to no script */
};
/* Like PDCMapFromKelObj for a ToUnicode entry. Also returns the script (writing system) whose code page
 * best covers the CMap's characters, preferring the Windows character set `preferredCharset`. */
CMapWithScript PDCMapFromKelObjWithCharset(KelObj entry, uint32_t preferredCharset);

enum class CIDTarget { host, unicode };
/* Returns the CMap from the CIDs of a character collection (Registry-Ordering) to Unicode or, for
 * CIDTarget::host, to the legacy multi-byte encoding of the collection's language. Returns null if there
 * is no such CMap. */
CMapRef PDCMapAcquireForCollection(BXAtom collection, CIDTarget target);

/* Copies the file of a predefined CMap to `out`; writes nothing if there is no such file. */
void PDWriteCMapResourceToStream(BXStmRec& out, std::string_view name);

}  // namespace tovk
