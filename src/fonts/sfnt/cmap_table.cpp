/*
 * Converts the binary cmap table to a CmapTable and back, so that callers can merge and look up
 * codes in plain maps. readCmap walks the subtable records and passes the subtable's bytes to the
 * reader for its format; these readers store codes through put. writeCmap fills a separate buffer
 * for each subtable first, because the records in front of them hold their offsets. Segments are
 * computed afresh from the map, so a table that is read and written again can differ in its bytes.
 */
#include "fonts/sfnt/cmap_table.h"

#include <bit>

#include "platform/fonts/sfnt_ids.h"
#include "support/limits.h"

namespace tovk {
namespace {

enum Format { byteFormat = 0, segmentFormat = 4, trimmedFormat = 6 };

// Glyph 0 means a missing character, so its codes stay out of the map. A code that comes twice
// gets the later glyph.
void put(CodeMap& map, uint32_t code, uint32_t glyph) {
  if (glyph != 0) map.insert_or_assign(static_cast<uint16_t>(code), static_cast<uint16_t>(glyph));
}

void readBytes(ByteSpan table, CodeMap& map) {
  const ByteSpan glyphs = bytesAt(table, 6, 256);
  for (uint32_t code = 0; code < 256; ++code) put(map, code, glyphs[code]);
}

void readTrimmed(ByteSpan table, CodeMap& map) {
  ByteReader reader(table, 6);
  const uint32_t first = reader.u16(), count = reader.u16();
  // Keeps the codes within 16 bits: first 0xFFF0 with count 16 ends at 0xFFFF, but count 17 would
  // wrap to code 0.
  requireFont(first + count <= 0x10000);
  for (uint32_t i = 0; i < count; ++i) put(map, first + i, reader.u16());
}

/* Reads a format 4 subtable: four arrays, each with an entry for each segment of codes. Raises
 * badFontProgram for segments that overlap or are out of order. */
void readSegments(ByteSpan table, CodeMap& map) {
  const size_t segments = u16At(table, 6) / 2;
  // Two bytes of padding separate the end codes from the start codes. With 2 segments the arrays
  // begin at 14, 20, 24 and 28.
  const size_t ends = 14, starts = ends + 2 * segments + 2, deltas = starts + 2 * segments,
               offsets = deltas + 2 * segments;
  requireFont(offsets + 2 * segments <= table.size());
  uint32_t next = 0;
  for (size_t i = 0; i < segments; ++i) {
    const uint32_t start = u16At(table, starts + 2 * i), end = u16At(table, ends + 2 * i);
    if (start == 0xFFFF || start > end) return;
    // Ascending segments visit no code twice, which limits the inner loop to 65536 steps in all.
    requireFont(start >= next);
    next = end + 1;
    const uint16_t delta = u16At(table, deltas + 2 * i), offset = u16At(table, offsets + 2 * i);
    for (uint32_t code = start; code <= end; ++code) {
      if (offset == 0) {
        // The sum wraps at 16 bits, so a delta can also lower the number: code 0x41 with delta
        // 0xFFC2 gives glyph 3.
        put(map, code, (code + delta) & 0xFFFF);
        continue;
      }
      // The offset counts bytes from its own array entry. With 2 segments, offset 4 in the first
      // entry leads to 28 + 4 = 32, just behind the arrays.
      const size_t place = offsets + 2 * i + offset + 2 * (code - start);
      const uint16_t glyph = place + 2 <= table.size() ? u16At(table, place) : 0;
      if (glyph != 0) put(map, code, (glyph + delta) & 0xFFFF);
    }
  }
}

void writeSegments(ByteWriter& out, const CodeMap& map) {
  struct Segment {
    uint32_t start, end, delta;
  };
  Vector<Segment> segments;
  for (const auto& [code, glyph] : map) {
    if (glyph == 0 || code == 0xFFFF) continue;
    const uint32_t delta = (glyph - code) & 0xFFFF;
    // A segment grows while the codes are consecutive and the delta stays the same. Codes 0x20,
    // 0x21 and 0x22 with glyphs 3, 4 and 9 give two segments.
    if (!segments.empty() && segments.back().end + 1 == code && segments.back().delta == delta)
      ++segments.back().end;
    else
      segments.push_back({code, code, delta});
  }
  // The format demands a last segment for 0xFFFF; delta 1 wraps it to glyph 0. It also keeps
  // `count` above zero for the selector.
  segments.push_back({0xFFFF, 0xFFFF, 1});
  const size_t count = segments.size(), length = 8 * count + 16;
  requireFont(length <= 0xFFFF);
  const int selector = std::bit_width(count) - 1;
  out.u16(segmentFormat);
  out.u16(static_cast<uint32_t>(length));
  out.u16(0);
  out.u16(static_cast<uint32_t>(2 * count));
  // Values for a binary search, derived from the largest power of two within `count`: 5 segments
  // give 8, 2 and 2.
  out.u16(2u << selector);
  out.u16(static_cast<uint32_t>(selector));
  out.u16(static_cast<uint32_t>(2 * count) - (2u << selector));
  for (const Segment& segment : segments) out.u16(segment.end);
  out.u16(0);
  for (const Segment& segment : segments) out.u16(segment.start);
  for (const Segment& segment : segments) out.u16(segment.delta);
  for (size_t i = 0; i < count; ++i) out.u16(0);
}

void writeMacintosh(ByteWriter& out, const CodeMap& map, int format) {
  auto glyph = [&](uint32_t code) {
    const auto found = map.find(static_cast<uint16_t>(code));
    return found == map.end() ? uint16_t{0} : found->second;
  };
  out.u16(static_cast<uint32_t>(format));
  if (format == byteFormat) {
    constexpr uint16_t length = 6 + 256;
    out.u16(length);
    out.u16(0);
    for (uint32_t code = 0; code < 256; ++code) {
      requireFont(glyph(code) <= 0xFF);
      out.u8(glyph(code));
    }
    return;
  }
  // The array covers the whole range from the lowest to the highest code, with glyph 0 in the
  // gaps. Codes 0x41 and 0x44 give count 4 and length 18.
  const uint32_t first = map.empty() ? 0 : map.begin()->first,
                 count = map.empty() ? 0 : map.rbegin()->first - first + 1u;
  requireFont(2 * count + 10 <= 0xFFFF);
  out.u16(2 * count + 10);
  out.u16(0);
  out.u16(first);
  out.u16(count);
  for (uint32_t i = 0; i < count; ++i) out.u16(glyph(first + i));
}

}  // namespace

CmapTable readCmap(ByteSpan table) {
  CmapTable cmap;
  if (table.size() < 5) return cmap;
  ByteReader reader(table);
  requireFont(reader.u16() == 0);
  uint16_t left = reader.u16();
  requireFont(left <= limits::fontCmaps);
  for (; left > 0; --left) {
    const uint16_t platform = reader.u16(), encoding = reader.u16();
    const uint32_t offset = reader.u32();
    const uint16_t format = u16At(table, offset);
    const ByteSpan subtable =
        bytesAt(table, offset, format <= trimmedFormat ? u16At(table, size_t{offset} + 2) : 0);
    if (platform == sfnt::macintosh) {
      requireFont(encoding == sfnt::macRoman && (format == byteFormat || format == trimmedFormat));
      cmap.macintoshFormat = format;
      if (format == byteFormat)
        readBytes(subtable, cmap.macintosh);
      else
        readTrimmed(subtable, cmap.macintosh);
    } else if (platform == sfnt::windows) {
      requireFont(format == segmentFormat);
      if (encoding > sfnt::windowsUnicode) continue;
      // A later Windows subtable replaces an earlier one, and the flag records that another
      // encoding was lost.
      cmap.hasBothWindows |= cmap.windowsEncoding >= 0 && cmap.windowsEncoding != encoding;
      cmap.windowsEncoding = encoding;
      cmap.windows.clear();
      readSegments(subtable, cmap.windows);
    } else {
      requireFont(platform == sfnt::unicodePlatform && encoding == sfnt::unicodeBMP &&
                  format == segmentFormat);
      cmap.hasUnicode = true;
      readSegments(subtable, cmap.unicode);
    }
  }
  return cmap;
}

Vector<uint8_t> writeCmap(const CmapTable& cmap) {
  struct Subtable {
    uint16_t platform, encoding;
    ByteWriter data;
  };
  Vector<Subtable> subtables;
  auto add = [&](int platform, int encoding) -> ByteWriter& {
    subtables.push_back({static_cast<uint16_t>(platform), static_cast<uint16_t>(encoding), {}});
    // The reference is valid only until the next call, which may move the elements, so the callers
    // below fill the buffer at once.
    return subtables.back().data;
  };
  if (cmap.hasUnicode) writeSegments(add(sfnt::unicodePlatform, sfnt::unicodeBMP), cmap.unicode);
  if (cmap.macintoshFormat >= 0)
    writeMacintosh(add(sfnt::macintosh, sfnt::macRoman), cmap.macintosh, cmap.macintoshFormat);
  if (cmap.windowsEncoding >= 0) writeSegments(add(sfnt::windows, cmap.windowsEncoding), cmap.windows);

  ByteWriter out;
  out.u16(0);
  out.u16(static_cast<uint32_t>(subtables.size()));
  size_t offset = 4 + 8 * subtables.size();
  for (const Subtable& subtable : subtables) {
    out.u16(subtable.platform);
    out.u16(subtable.encoding);
    out.u32(static_cast<uint32_t>(offset));
    offset += subtable.data.data.size();
  }
  for (const Subtable& subtable : subtables) out.bytes(subtable.data.data);
  return std::move(out.data);
}

}  // namespace tovk
