#include "fonts/sfnt/truetype.h"

#include <algorithm>

#include "fonts/sfnt/cmap_table.h"
#include "fonts/sfnt/glyphs.h"
#include "fonts/sfnt/name_table.h"
#include "platform/fonts/sfnt_ids.h"

namespace tovk {
namespace {

constexpr uint32_t cmap = sfntTag("cmap"), glyf = sfntTag("glyf"), loca = sfntTag("loca"),
                   name = sfntTag("name"), head = sfntTag("head"), maxp = sfntTag("maxp"),
                   hhea = sfntTag("hhea"), hmtx = sfntTag("hmtx");

constexpr size_t headSize = 54, headMagicNumberOffset = 12;
constexpr uint16_t firstSymbolCode = 0xF000;

void check(bool condition) { require(condition, err::badFontProgram); }
bool equal(ByteSpan a, ByteSpan b) { return std::equal(a.begin(), a.end(), b.begin(), b.end()); }
Vector<uint8_t> copyOf(ByteSpan data) { return {data.begin(), data.end()}; }

void requireTrueType(const SfntRead& font) {
  check(font.version() == 0x00010000 || font.version() == sfntTag("true"));
}

/* ---- Glyphs ---- */

/* Writes glyf and loca together. */
class GlyphTables {
 public:
  explicit GlyphTables(bool longOffsets) : longOffsets_(longOffsets) { addOffset(); }
  void add(ByteSpan glyph) {
    glyf_.bytes(glyph);
    if (glyf_.data.size() % 2) glyf_.u8(0);
    addOffset();
  }
  void moveTo(SfntTables& tables) {
    if (glyf_.data.empty()) glyf_.u32(0); /* some readers take an empty table for a missing one */
    tables[glyf] = std::move(glyf_.data);
    tables[loca] = std::move(loca_.data);
  }

 private:
  void addOffset() {
    const size_t offset = glyf_.data.size();
    check(offset <= (longOffsets_ ? 0xFFFFFFFF : 2 * 0xFFFF));
    loca_.number(longOffsets_ ? 4 : 2, static_cast<uint32_t>(longOffsets_ ? offset : offset / 2));
  }

  const bool longOffsets_;
  ByteWriter glyf_, loca_;
};

/* ---- Merging ---- */

/* Whether the two fonts agree in all tables other than cmap, glyf, loca and name, so that the merged font
 * can take them from either. `second` may lack a table that is not in `needed`. */
bool sameTables(const SfntRead& first, const SfntRead& second) {
  constexpr uint32_t needed[] = {sfntTag("cvt "), sfntTag("fpgm"), head, hhea, hmtx, maxp,
                                 sfntTag("prep"), sfntTag("OS/2")};
  for (const SfntTableEntry& entry : first.tables()) {
    if (entry.tag == cmap || entry.tag == glyf || entry.tag == loca || entry.tag == name) continue;
    ByteSpan a = first.Table(entry.tag), b = second.Table(entry.tag);
    if (!second.Find(entry.tag)) {
      if (std::find(std::begin(needed), std::end(needed), entry.tag) != std::end(needed)) return false;
      continue;
    }
    if (entry.tag == head) { /* skip the revision and the checksum, which may differ */
      check(a.size() >= headSize && b.size() >= headSize);
      a = a.subspan(headMagicNumberOffset);
      b = b.subspan(headMagicNumberOffset);
    }
    if (!equal(a, b)) return false;
  }
  return true;
}

/* Adds the codes of `from` to `into`. Raises badFontProgram if they map a code to different glyphs. */
void merge(CodeMap& into, const CodeMap& from) {
  for (const auto& [code, glyph] : from) check(into.try_emplace(code, glyph).first->second == glyph);
}

Vector<uint8_t> mergeCmaps(ByteSpan first, ByteSpan second) {
  if (second.empty() || equal(first, second)) return copyOf(first);
  if (first.empty()) return copyOf(second);
  CmapTable merged = readCmap(first);
  const CmapTable other = readCmap(second);
  auto agree = [](int a, int b) { return a < 0 || b < 0 || a == b; };
  check(!merged.hasBothWindows && !other.hasBothWindows);
  check(agree(merged.macintoshFormat, other.macintoshFormat) &&
        agree(merged.windowsEncoding, other.windowsEncoding));
  merge(merged.macintosh, other.macintosh);
  merge(merged.windows, other.windows);
  merge(merged.unicode, other.unicode);
  merged.macintoshFormat = std::max(merged.macintoshFormat, other.macintoshFormat);
  merged.windowsEncoding = std::max(merged.windowsEncoding, other.windowsEncoding);
  merged.hasUnicode |= other.hasUnicode;
  return writeCmap(merged);
}

void mergeGlyphs(SfntTables& tables, const SfntRead& first, const SfntRead& second) {
  const TrueTypeGlyphs a(first), b(second);
  GlyphTables merged(a.hasLongOffsets());
  for (size_t i = 0; i < a.size(); ++i) {
    const ByteSpan glyph = a[i], other = b[i];
    check(glyph.empty() || other.empty() || equal(glyph, other));
    merged.add(glyph.empty() ? other : glyph);
  }
  merged.moveTo(tables);
}

/* Whether the cmap table is that of a symbol font. False if the table is damaged, which is possible when
 * mergeCmaps copied it without parsing. */
bool isForSymbols(const SfntTables& tables) {
  bool forSymbols = false;
  if (const auto codes = tables.find(cmap); codes != tables.end())
    unlessDamaged([&] { forSymbols = readCmap(codes->second).windowsEncoding == sfnt::windowsSymbol; });
  return forSymbols;
}

void rename(SfntTables& tables, std::string_view newName, bool forSymbols) {
  tables[name] = writeNames(renamed(readNames(tables[name]), newName, forSymbols));
}

/* ---- Subsets ---- */

/* Zeroes the hmtx entries of the glyphs that are not wanted, so that the table compresses well. The last
 * entry that has an advance width is kept, since all later glyphs share that width. */
void clearMetricsOfOthers(SfntTables& tables, const Vector<bool>& wanted) {
  constexpr size_t numberOfHMetrics = 34, fullSize = 4, shortSize = 2;
  if (!tables.contains(hhea) || !tables.contains(hmtx)) return;
  Vector<uint8_t>& metrics = tables[hmtx];
  const size_t full = u16At(tables[hhea], numberOfHMetrics);
  for (size_t glyph = 0, offset = 0; glyph < wanted.size(); ++glyph) {
    const size_t size = glyph < full ? fullSize : shortSize;
    if (offset + size > metrics.size()) return;
    if (!wanted[glyph] && glyph + 1 != full) std::fill_n(metrics.data() + offset, size, 0);
    offset += size;
  }
}

}  // namespace

Vector<uint8_t> TrueTypeMerge(const SfntRead& first, const SfntRead& second, std::string_view newName) {
  requireTrueType(first);
  requireTrueType(second);
  check(sameTables(first, second));
  SfntTables tables;
  for (const SfntRead* font : {&first, &second})
    for (const SfntTableEntry& entry : font->tables())
      if (entry.length > 0) tables.try_emplace(entry.tag, copyOf(font->Table(entry.tag)));
  mergeGlyphs(tables, first, second);
  if (tables.contains(cmap)) tables[cmap] = mergeCmaps(first.Table(cmap), second.Table(cmap));
  if (!newName.empty())
    rename(tables, newName, isForSymbols(tables));
  else if (readNames(second.Table(name)).size() > readNames(first.Table(name)).size())
    tables[name] = copyOf(second.Table(name));
  return SfntWrite(first.version(), std::move(tables));
}

Vector<uint8_t> TrueTypeRename(const SfntRead& font, std::string_view newName) {
  requireTrueType(font);
  check(font.Table(head).size() >= headSize);
  const CmapTable codes = readCmap(font.Table(cmap));
  check(!codes.windows.empty() &&
        (codes.windowsEncoding == sfnt::windowsUnicode || codes.windows.begin()->first >= firstSymbolCode));
  SfntTables tables;
  for (const SfntTableEntry& entry : font.tables())
    tables.try_emplace(entry.tag, copyOf(font.Table(entry.tag)));
  rename(tables, newName, codes.windowsEncoding == sfnt::windowsSymbol);
  return SfntWrite(font.version(), std::move(tables));
}

Vector<uint8_t> TrueTypeSubset(const SfntRead& font, const Vector<uint16_t>& glyphs,
                               std::optional<Vector<uint8_t>> newCmap) {
  requireTrueType(font);
  const TrueTypeGlyphs all(font);
  Vector<uint16_t> listed = glyphs;
  listed.push_back(0);
  const Vector<bool> wanted = withParts(all, std::move(listed));
  SfntTables tables;
  for (uint32_t tag :
       {cmap, sfntTag("cvt "), sfntTag("fpgm"), head, hhea, hmtx, maxp, sfntTag("prep"), sfntTag("OS/2")})
    if (font.Find(tag)) tables[tag] = copyOf(font.Table(tag));
  if (newCmap) tables[cmap] = std::move(*newCmap);
  if (tables[cmap].empty()) tables.erase(cmap);
  clearMetricsOfOthers(tables, wanted);
  GlyphTables kept(all.hasLongOffsets());
  for (size_t i = 0; i < all.size(); ++i) kept.add(wanted[i] ? all[i] : ByteSpan());
  kept.moveTo(tables);
  return SfntWrite(font.version(), std::move(tables));
}

}  // namespace tovk
