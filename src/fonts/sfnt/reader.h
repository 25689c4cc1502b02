/* Reads the table directory of TrueType and OpenType fonts. */
#pragma once

#include "fonts/bytes.h"
#include "support/big_endian.h"

namespace tovk {

/* The first word of a font with TrueType outlines. */
inline constexpr uint32_t trueTypeVersion = 0x00010000;
/* The bytes of one entry of the table directory. */
inline constexpr size_t sfntEntrySize = 16;

struct SfntTableEntry {
  uint32_t tag, checksum;
  uint32_t offset, length; /* in bytes; the offset counts from the start of the file */
};

/* The directory of one font. It points into the font's data, which must outlive it. */
struct SfntReadCtx {
  /* Returns a table's bytes; empty when the font does not have the table. Raises badFontProgram if the table
   * lies outside the data. */
  ByteSpan Table(uint32_t tag) const;

  ByteSpan data;
  uint32_t version = 0;
  Vector<SfntTableEntry> tables; /* in the order of the file; no tag occurs twice */
};

/* Whether `data` begins like a TrueType font, an OpenType font or a collection of such fonts. */
bool isSfnt(ByteSpan data);

/* Reads the table directory. If `data` is a font collection, `font` is the index of the font to read. Raises
 * badFontProgram if `data` is not a TrueType or OpenType font. */
SfntReadCtx SfntReadStartFont(ByteSpan data, uint32_t font = 0);

/* Returns null when the font has no table with this tag. */
const SfntTableEntry* SfntFindTable(const SfntReadCtx& font, uint32_t tag);

/* Whether the font has a table with this tag that is not empty. */
inline bool FontTableGetEntry(const SfntReadCtx& font, uint32_t tag) { return !font.Table(tag).empty(); }
/* Returns a copy of a table's bytes; empty when the font does not have the table. */
Vector<uint8_t> FontStmCopyTable(const SfntReadCtx& font, uint32_t tag);

}  // namespace tovk
