#include "fonts/sfnt/reader.h"

#include <algorithm>

#include "support/limits.h"

namespace tovk {

bool SfntRead::Recognises(ByteSpan data) {
  if (data.size() < 12) return false;
  constexpr uint32_t versions[] = {0x00010000, sfntTag("OTTO"), sfntTag("true"), sfntTag("typ1"),
                                   sfntTag("ttcf")};
  return std::find(std::begin(versions), std::end(versions), u32At(data, 0)) != std::end(versions);
}

SfntRead::SfntRead(ByteSpan data, uint32_t font) : data_(data) {
  require(Recognises(data), err::badFontProgram);
  ByteReader reader(data);
  if (u32At(data, 0) == sfntTag("ttcf")) {
    require(font < u32At(data, 8), err::badFontProgram);
    reader.seek(u32At(data, 12 + size_t{4} * font));
  }
  version_ = reader.u32();
  require(version_ != sfntTag("ttcf") && Recognises(data.subspan(reader.tell() - 4)), err::badFontProgram);
  const uint16_t count = reader.u16();
  reader.skip(6);
  require(count <= limits::fontTables && reader.left() / 16 >= count, err::badFontProgram);
  uint64_t bytes = 0; /* total size of the tables; limited, since overlapping tables would make a copy huge */
  for (uint16_t i = 0; i < count; ++i) {
    SfntTableEntry entry;
    for (uint32_t* field : {&entry.tag, &entry.checksum, &entry.offset, &entry.length}) *field = reader.u32();
    if (Find(entry.tag)) continue; /* only the first table with a tag is used */
    bytes += std::min<uint64_t>(entry.length, data.size());
    tables_.push_back(entry);
  }
  require(bytes <= limits::fontProgram, err::badFontProgram);
}

const SfntTableEntry* SfntRead::Find(uint32_t tag) const {
  auto found = std::find_if(tables_.begin(), tables_.end(),
                            [&](const SfntTableEntry& entry) { return entry.tag == tag; });
  return found == tables_.end() ? nullptr : &*found;
}

ByteSpan SfntRead::Table(uint32_t tag) const {
  const SfntTableEntry* entry = Find(tag);
  return entry ? bytesAt(data_, entry->offset, entry->length) : ByteSpan();
}

}  // namespace tovk
