/* The cmap table: subtables that map character codes to glyph IDs. */
#pragma once

#include "fonts/bytes.h"

namespace tovk {

using CodeMap = Map<uint16_t, uint16_t>; /* codes to glyphs */

struct CmapTable {
  CodeMap macintosh, windows, unicode;
  int macintoshFormat = -1; /* the format of the Macintosh subtable, 0 or 6; -1 if there is none */
  /* The encoding ID of the Windows subtable: 0 symbols, 1 Unicode; -1 if there is none. */
  int windowsEncoding = -1;
  bool hasUnicode = false;
  bool hasBothWindows = false; /* both Windows subtables were present; `windows` holds the last one */
};

/* Reads the Macintosh Roman, Windows and Unicode BMP subtables. Raises badFontProgram for malformed data, for
 * other platforms, and for formats other than 0, 4 and 6. */
CmapTable readCmap(ByteSpan table);

/* Raises badFontProgram when the codes do not fit the format. */
Vector<uint8_t> writeCmap(const CmapTable& cmap);

}  // namespace tovk
