/* The cmap table: subtables that map character codes to glyph IDs. */
#pragma once

#include "fonts/bytes.h"

namespace tovk {

using CodeMap = Map<uint16_t, uint16_t>; /* codes to glyphs */

struct CmapTable {
  CodeMap macintosh, windows, unicode;
  int macintoshFormat = -1; /* 0 or 6; -1: absent */
  int windowsEncoding = -1; /* 0 for symbols, 1 for Unicode */
  bool hasUnicode = false;
  bool hasBothWindows = false; /* symbols and Unicode, of which only the last is here */
};

/* Raises badFontProgram for malformed data, and for subtables of other kinds. */
CmapTable readCmap(ByteSpan table);

/* Raises badFontProgram when the codes do not fit the format. */
Vector<uint8_t> writeCmap(const CmapTable& cmap);

}  // namespace tovk
