#include "fonts/repair.h"

#include <algorithm>

#include "fonts/sfnt/writer.h"

namespace tovk {
namespace {

using Program = std::vector<uint8_t>;

constexpr std::string_view whiteSpace = " \t\r\n";

std::string_view textOf(const Program& program) {
  return {reinterpret_cast<const char*>(program.data()), program.size()};
}

void dropFront(Program& program, size_t count) {
  program.erase(program.begin(), program.begin() + static_cast<ptrdiff_t>(count));
}

/* ---- TrueType and OpenType ---- */

constexpr uint32_t cffTag = fourCharacters("CFF "), glyfTag = fourCharacters("glyf"),
                   headTag = fourCharacters("head"), hheaTag = fourCharacters("hhea"),
                   hmtxTag = fourCharacters("hmtx"), locaTag = fourCharacters("loca"),
                   maxpTag = fourCharacters("maxp"), openTypeVersion = fourCharacters("OTTO");

/* Returns as much of a table as the file holds; empty if the font has no such table. */
ByteSpan presentPart(const SfntReadCtx& font, uint32_t tag) {
  const SfntTableEntry* entry = SfntFindTable(font, tag);
  if (!entry || entry->offset > font.data.size()) return {};
  return font.data.subspan(entry->offset, std::min<size_t>(entry->length, font.data.size() - entry->offset));
}

bool hasTable(const SfntReadCtx& font, uint32_t tag) { return !presentPart(font, tag).empty(); }

bool hasMetrics(const SfntReadCtx& font) { return hasTable(font, hheaTag) && hasTable(font, hmtxTag); }

/* FreeType ignores a table that reaches beyond the end of the file, even if only its padding is missing. */
bool hasCutTable(const SfntReadCtx& font) {
  return std::ranges::any_of(font.tables, [&](const SfntTableEntry& entry) {
    return !rangeFits(entry.offset, entry.length, font.data.size());
  });
}

/* Adds hhea and hmtx tables in which each glyph is one em wide; a document gives its own widths anyway. The
 * left side bearing of each glyph is its xMin, so that the outline stays where it is. */
void addMetrics(SfntTables& tables) {
  constexpr size_t unitsPerEmOffset = 18, locaFormatOffset = 50, numGlyphsOffset = 4, xMinOffset = 2;
  constexpr size_t numberOfHMetricsOffset = 34;
  const ByteSpan head = tables[headTag], loca = tables[locaTag], glyf = tables[glyfTag];
  const size_t entrySize = u16At(head, locaFormatOffset) != 0 ? 4 : 2;
  const size_t count = std::min<size_t>(u16At(tables[maxpTag], numGlyphsOffset), loca.size() / entrySize);
  ByteWriter hmtx, hhea;
  for (size_t glyph = 0; glyph < count; ++glyph) {
    const size_t start = entrySize == 4 ? u32At(loca, 4 * glyph) : 2u * u16At(loca, 2 * glyph);
    hmtx.u16(u16At(head, unitsPerEmOffset));
    hmtx.u16(rangeFits(start, xMinOffset + 2, glyf.size()) ? u16At(glyf, start + xMinOffset) : 0);
  }
  hhea.u32(trueTypeVersion);
  hhea.data.resize(numberOfHMetricsOffset);
  hhea.u16(static_cast<uint32_t>(count));
  tables[hmtxTag] = std::move(hmtx.data);
  tables[hheaTag] = std::move(hhea.data);
}

/* PDF lets an OpenType font with CFF outlines omit most tables, but FreeType requires them. The CFF table of
 * such a font is a complete font on its own. */
void unwrapIncompleteOpenType(const SfntReadCtx& font, Program& program) {
  if (font.version == openTypeVersion && hasTable(font, headTag) && hasTable(font, maxpTag) &&
      hasMetrics(font) && !hasCutTable(font))
    return;
  const ByteSpan cff = presentPart(font, cffTag);
  program = Program(cff.begin(), cff.end());
}

void repairSfnt(Program& program) {
  const SfntReadCtx font = SfntReadStartFont(program);
  if (!hasTable(font, glyfTag)) {
    if (hasTable(font, cffTag)) unwrapIncompleteOpenType(font, program);
    return;
  }
  const bool isMislabeled = font.version == openTypeVersion && !hasTable(font, cffTag);
  if (!isMislabeled && !hasCutTable(font) && hasMetrics(font)) return;
  SfntTables tables;
  for (const SfntTableEntry& entry : font.tables)
    if (const ByteSpan table = presentPart(font, entry.tag); !table.empty())
      tables[entry.tag].assign(table.begin(), table.end());
  if (!hasMetrics(font)) addMetrics(tables);
  const Vector<uint8_t> repaired = SfntWriteFont(trueTypeVersion, std::move(tables));
  program.assign(repaired.begin(), repaired.end());
}

/* ---- CFF ---- */

/* The four bytes of a CFF header: major version 1, minor version 0, the header's size, and offSize. */
constexpr std::string_view cffStart("\1\0\4", 3);
constexpr size_t offSizeOffset = 3;
constexpr uint8_t largestOffSize = 4;

/* Nothing depends on the offSize of the header, but FreeType refuses one that is too large. */
void repairCffHeader(Program& program) {
  if (program.size() > offSizeOffset)
    program[offSizeOffset] = std::min(program[offSizeOffset], largestOffSize);
}

/* ---- Type 1 ---- */

/* Removes the segment headers of a PFB file whose last segment is incomplete or missing. */
void unwrapIncompletePFB(Program& program) {
  constexpr uint8_t marker = 0x80, endOfFile = 3;
  constexpr size_t headerSize = 6; /* the marker, the type, and a little-endian 32-bit length */
  Program joined;
  ByteSpan rest = program;
  while (rest.size() >= headerSize && rest[0] == marker && rest[1] != endOfFile) {
    size_t length = 0;
    for (size_t i = headerSize; i-- > 2;) length = length << 8 | rest[i];
    const ByteSpan segment = rest.subspan(headerSize, std::min(length, rest.size() - headerSize));
    joined.insert(joined.end(), segment.begin(), segment.end());
    rest = rest.subspan(headerSize + segment.size());
  }
  if (rest.empty()) program = std::move(joined);
}

/* FreeType recognizes a Type 1 program by its first line, which PostScript treats as a mere comment. Drops
 * what precedes that line, or supplies the line. */
void repairType1Header(Program& program, size_t clearTextSize) {
  constexpr std::string_view firstLine = "%!FontType1\r";
  const std::string_view clearText = textOf(program).substr(0, clearTextSize);
  for (std::string_view start : {"%!PS-AdobeFont", "%!FontType", "%!PS-Adobe-3.0 Resource-Font"})
    if (const size_t found = clearText.find(start); found != clearText.npos) return dropFront(program, found);
  program.insert(program.begin(), firstLine.begin(), firstLine.end());
}

/* Appends the trailer (512 zeros and "cleartomark") that PDF allows a file to omit. */
void appendType1Trailer(Program& program) {
  constexpr size_t zeroLines = 8, zerosInLine = 64;
  constexpr std::string_view lastLine = "cleartomark\r";
  program.push_back('\r');
  for (size_t line = 0; line < zeroLines; ++line) {
    program.insert(program.end(), zerosInLine, '0');
    program.push_back('\r');
  }
  program.insert(program.end(), lastLine.begin(), lastLine.end());
}

void repairType1(Program& program) {
  constexpr std::string_view pfbStart = "\x80\1";
  if (textOf(program).starts_with(pfbStart)) unwrapIncompletePFB(program);
  const std::string_view text = textOf(program);
  const size_t encrypted = text.find("eexec");
  if (encrypted == text.npos || text.starts_with(pfbStart)) return;
  if (text.find("cleartomark", encrypted) == text.npos) appendType1Trailer(program);
  repairType1Header(program, encrypted);
}

}  // namespace

void repairFontProgram(std::vector<uint8_t>& program) {
  dropFront(program, std::min(textOf(program).find_first_not_of(whiteSpace), program.size()));
  if (isSfnt(program))
    unlessDamaged([&] { repairSfnt(program); });
  else if (textOf(program).starts_with(cffStart))
    repairCffHeader(program);
  else
    repairType1(program);
}

}  // namespace tovk
