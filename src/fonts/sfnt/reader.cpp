/*
 * Finds the tables of a font by their tags, in a single font or in a member of a collection.
 * SfntReadStartFont checks the header and gathers the directory without looking into the tables.
 * Whether a table lies within the data is tested only when SfntReadCtx::Table is called, so a bad
 * entry does no harm until its table is asked for.
 */
#include "fonts/sfnt/reader.h"

#include <algorithm>

#include "support/limits.h"

namespace tovk {

namespace {

constexpr uint32_t collectionTag = fourCharacters("ttcf");
constexpr size_t headerSize = 12; /* in bytes */

/* Returns the byte offset of the directory of the font with this index in a collection. */
size_t offsetInCollection(ByteSpan collection, uint32_t font) {
  constexpr size_t numFontsOffset = 8;
  requireFont(font < u32At(collection, numFontsOffset));
  // The 32-bit font offsets follow the collection's header: index 2 is read at byte 12 + 8 = 20.
  return u32At(collection, headerSize + sizeof(uint32_t) * font);
}

SfntTableEntry SfntReadNextTable(ByteReader& directory) {
  SfntTableEntry entry;
  for (uint32_t* field : {&entry.tag, &entry.checksum, &entry.offset, &entry.length})
    *field = directory.u32();
  return entry;
}

}  // namespace

bool isSfnt(ByteSpan data) {
  constexpr uint32_t versions[] = {trueTypeVersion, fourCharacters("OTTO"), fourCharacters("true"),
                                   fourCharacters("typ1"), collectionTag};
  return data.size() >= headerSize && std::ranges::count(versions, u32At(data, 0)) != 0;
}

SfntReadCtx SfntReadStartFont(ByteSpan data, uint32_t font) {
  requireFont(isSfnt(data));
  const size_t start = u32At(data, 0) == collectionTag ? offsetInCollection(data, font) : 0;
  ByteReader reader(data, start);
  SfntReadCtx result = {data, reader.u32()};
  // isSfnt accepts collections too, so the first test is needed to reject one nested in another.
  requireFont(result.version != collectionTag && isSfnt(data.subspan(start)));
  const uint16_t count = reader.u16();
  // Skips the three search fields between the table count and the first entry.
  reader.seek(start + headerSize);
  requireFont(count <= limits::fontTables && reader.left() / sfntEntrySize >= count);
  uint64_t bytes = 0; /* total size of the tables; limited, since overlapping tables would make a copy huge */
  for (uint16_t i = 0; i < count; ++i) {
    const SfntTableEntry entry = SfntReadNextTable(reader);
    if (SfntFindTable(result, entry.tag)) continue; /* only the first table with a tag is used */
    // The cap lets an entry with an absurd length count as no more than the whole file.
    bytes += std::min<uint64_t>(entry.length, data.size());
    result.tables.push_back(entry);
  }
  requireFont(bytes <= limits::fontProgram);
  return result;
}

const SfntTableEntry* SfntFindTable(const SfntReadCtx& font, uint32_t tag) {
  // The result points into `font.tables` and is invalid once that vector changes. Unlike an empty
  // span from Table, null tells a missing table from one of length zero.
  const auto found = std::ranges::find(font.tables, tag, &SfntTableEntry::tag);
  return found == font.tables.end() ? nullptr : &*found;
}

ByteSpan SfntReadCtx::Table(uint32_t tag) const {
  const SfntTableEntry* entry = SfntFindTable(*this, tag);
  return entry ? bytesAt(data, entry->offset, entry->length) : ByteSpan();
}

Vector<uint8_t> FontStmCopyTable(const SfntReadCtx& font, uint32_t tag) {
  const ByteSpan table = font.Table(tag);
  return {table.begin(), table.end()};
}

}  // namespace tovk
