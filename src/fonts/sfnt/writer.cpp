#include "fonts/sfnt/writer.h"

#include <bit>

namespace tovk {
namespace {

/* The checksum that a whole font must have; checkSumAdjustment in the head table is set to achieve it. */
constexpr uint32_t fontChecksum = 0xB1B0AFBA;
constexpr size_t adjustmentOffset = 8; /* of checkSumAdjustment, in bytes from the start of the head table */

constexpr size_t padded(size_t length) { return (length + 3) / 4 * 4; }

/* Returns the sum of all big-endian 32-bit words; an incomplete last word is padded with zeros. */
uint32_t sumOf(ByteSpan data) {
  uint32_t sum = 0;
  for (size_t i = 0; i < data.size(); ++i) sum += uint32_t{data[i]} << (24 - 8 * (i % 4));
  return sum;
}

/* Writes the 12 bytes before the directory entries: the version, the number of tables, and three values
 * for a binary search of the directory. */
void SfntWritePrepare(ByteWriter& out, uint32_t version, uint16_t tableCount) {
  const int entrySelector = std::bit_width(std::max<unsigned>(tableCount, 1)) - 1;
  const auto searchRange = static_cast<uint16_t>(sfntEntrySize << entrySelector);
  out.u32(version);
  out.u16(tableCount);
  out.u16(searchRange);
  out.u16(static_cast<uint32_t>(entrySelector));
  out.u16(static_cast<uint32_t>(sfntEntrySize * tableCount - searchRange));
}

}  // namespace

Vector<uint8_t> SfntWriteFont(uint32_t version, SfntTables tables) {
  const auto head = tables.find(fourCharacters("head"));
  const bool adjusted = head != tables.end() && head->second.size() >= adjustmentOffset + 4;
  if (adjusted) std::fill_n(head->second.begin() + adjustmentOffset, 4, uint8_t{0});

  ByteWriter out;
  SfntWritePrepare(out, version, checkedCast<uint16_t>(tables.size(), err::badFontProgram));
  size_t offset = out.data.size() + sfntEntrySize * tables.size(), headOffset = 0;
  for (const auto& [tag, data] : tables) {
    if (tag == fourCharacters("head")) headOffset = offset;
    out.u32(tag);
    out.u32(sumOf(data));
    out.u32(checkedCast<uint32_t>(offset, err::badFontProgram));
    out.u32(checkedCast<uint32_t>(data.size(), err::badFontProgram));
    offset += padded(data.size());
  }
  out.data.reserve(offset);
  for (const auto& [tag, data] : tables) {
    out.bytes(data);
    out.data.resize(padded(out.data.size()));
  }
  if (adjusted) out.patch(headOffset + adjustmentOffset, 4, fontChecksum - sumOf(out.data));
  return std::move(out.data);
}

}  // namespace tovk
