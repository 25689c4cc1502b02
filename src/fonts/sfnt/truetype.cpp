#include "fonts/sfnt/truetype.h"

#include <algorithm>

#include "fonts/sfnt/cmap_table.h"
#include "fonts/sfnt/glyphs.h"
#include "fonts/sfnt/name_table.h"
#include "platform/fonts/sfnt_ids.h"

namespace tovk {
namespace {

constexpr uint32_t cmap = fourCharacters("cmap"), glyf = fourCharacters("glyf"),
                   loca = fourCharacters("loca"), name = fourCharacters("name"),
                   head = fourCharacters("head"), maxp = fourCharacters("maxp"),
                   hhea = fourCharacters("hhea"), hmtx = fourCharacters("hmtx");

constexpr size_t headSize = 54, headMagicNumberOffset = 12;
constexpr uint16_t firstSymbolCode = 0xF000;

bool equal(ByteSpan a, ByteSpan b) { return std::equal(a.begin(), a.end(), b.begin(), b.end()); }
Vector<uint8_t> copyOf(ByteSpan data) { return {data.begin(), data.end()}; }

void requireTrueType(const SfntReadCtx& font) {
  requireFont(font.version == trueTypeVersion || font.version == fourCharacters("true"));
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
    requireFont(offset <= (longOffsets_ ? 0xFFFFFFFF : 2 * 0xFFFF));
    loca_.number(longOffsets_ ? 4 : 2, static_cast<uint32_t>(longOffsets_ ? offset : offset / 2));
  }

  const bool longOffsets_;
  ByteWriter glyf_, loca_;
};

/* ---- Metrics ---- */

/* The layout of an hmtx table. The first glyphs have a full entry, of advance width and left side bearing.
 * The others have only a bearing, and share the advance width of the last full entry. */
class MetricsLayout {
 public:
  explicit MetricsLayout(ByteSpan hheaTable) : fullEntries_(u16At(hheaTable, numberOfHMetricsOffset)) {}

  /* The byte offset of a glyph's entry in the hmtx table. */
  size_t offsetOf(size_t glyph) const { return 2 * glyph + 2 * std::min(glyph, fullEntries_); }
  size_t sizeOf(size_t glyph) const { return offsetOf(glyph + 1) - offsetOf(glyph); }
  bool isLastFullEntry(size_t glyph) const { return glyph + 1 == fullEntries_; }

 private:
  static constexpr size_t numberOfHMetricsOffset = 34;
  const size_t fullEntries_;
};

/* Returns, for each glyph ID, whether a subsetter has removed the glyph together with its metrics, as
 * TrueTypeSubset does. If only a few glyphs have neither outline nor metrics, they are taken for real glyphs
 * of width zero, and all flags are false. */
Vector<bool> removedGlyphs(const SfntReadCtx& font) {
  constexpr size_t smallestShare = 4; /* at least one glyph in this many */
  const TrueTypeGlyphs glyphs(font);
  const MetricsLayout layout(font.Table(hhea));
  const ByteSpan metrics = font.Table(hmtx);
  Vector<bool> removed(glyphs.size());
  size_t count = 0;
  for (size_t i = 0; i < glyphs.size(); ++i) {
    const ByteSpan entry = bytesAt(metrics, layout.offsetOf(i), layout.sizeOf(i));
    removed[i] = glyphs[i].empty() && std::ranges::all_of(entry, [](uint8_t byte) { return byte == 0; });
    count += removed[i];
  }
  if (count * smallestShare < glyphs.size()) removed.assign(glyphs.size(), false);
  return removed;
}

/* ---- Merging ---- */

/* Whether the two fonts agree in all tables other than cmap, glyf, loca and name, so that the merged font
 * can take them from either. Of hmtx only the length is compared. `second` may lack a table that is not in
 * `needed`. */
bool sameTables(const SfntReadCtx& first, const SfntReadCtx& second) {
  constexpr uint32_t needed[] = {fourCharacters("cvt "), fourCharacters("fpgm"), head, hhea, hmtx, maxp,
                                 fourCharacters("prep"), fourCharacters("OS/2")};
  for (const SfntTableEntry& entry : first.tables) {
    if (entry.tag == cmap || entry.tag == glyf || entry.tag == loca || entry.tag == name) continue;
    ByteSpan a = first.Table(entry.tag), b = second.Table(entry.tag);
    if (!SfntFindTable(second, entry.tag)) {
      if (std::find(std::begin(needed), std::end(needed), entry.tag) != std::end(needed)) return false;
      continue;
    }
    if (entry.tag == head) { /* skip the revision and the checksum, which may differ */
      requireFont(a.size() >= headSize && b.size() >= headSize);
      a = a.subspan(headMagicNumberOffset);
      b = b.subspan(headMagicNumberOffset);
    }
    if (entry.tag == hmtx ? a.size() != b.size() : !equal(a, b)) return false;
  }
  return true;
}

/* Adds the codes of `from` to `into`. Raises badFontProgram if they map a code to different glyphs. */
void merge(CodeMap& into, const CodeMap& from) {
  for (const auto& [code, glyph] : from) requireFont(into.try_emplace(code, glyph).first->second == glyph);
}

/* The start of the 256 codes in which a symbol font has its glyphs: 0xF000, 0 or another. */
uint16_t symbolRange(const CodeMap& codes) { return codes.begin()->first & 0xFF00; }

Vector<uint8_t> mergeCmaps(ByteSpan first, ByteSpan second) {
  if (second.empty() || equal(first, second)) return copyOf(first);
  if (first.empty()) return copyOf(second);
  CmapTable merged = readCmap(first);
  const CmapTable other = readCmap(second);
  requireFont(!merged.hasBothWindows && !other.hasBothWindows);
  /* A viewer uses only the best subtable. One that came from only one font would hide the other's glyphs. */
  requireFont(merged.macintoshFormat == other.macintoshFormat &&
              merged.windowsEncoding == other.windowsEncoding && merged.hasUnicode == other.hasUnicode);
  /* Viewers look in one range after the other, so a code could get the glyph of the other font. */
  requireFont(merged.windowsEncoding != sfnt::windowsSymbol || merged.windows.empty() ||
              other.windows.empty() || symbolRange(merged.windows) == symbolRange(other.windows));
  merge(merged.macintosh, other.macintosh);
  merge(merged.windows, other.windows);
  merge(merged.unicode, other.unicode);
  return writeCmap(merged);
}

/* Whether most glyphs are empty, as in a subset that keeps the glyph IDs of its font. Other subsetters number
 * the glyphs anew, and then an empty one is a character without marks, such as the space. */
bool keepsGlyphIDs(const TrueTypeGlyphs& glyphs) {
  size_t empty = 0;
  for (size_t i = 0; i < glyphs.size(); ++i) empty += glyphs[i].empty();
  return 2 * empty > glyphs.size();
}

void mergeGlyphs(SfntTables& tables, const SfntReadCtx& first, const SfntReadCtx& second) {
  const TrueTypeGlyphs a(first), b(second);
  const bool firstMayLack = keepsGlyphIDs(a), secondMayLack = keepsGlyphIDs(b);
  GlyphTables merged(a.hasLongOffsets());
  for (size_t i = 0; i < a.size(); ++i) {
    const ByteSpan glyph = a[i], other = b[i];
    requireFont((glyph.empty() && firstMayLack) || (other.empty() && secondMayLack) || equal(glyph, other));
    merged.add(glyph.empty() ? other : glyph);
  }
  merged.moveTo(tables);
}

/* Returns the hmtx table of `first`, with the entries of the glyphs that only `second` has. Raises
 * badFontProgram if the fonts give one glyph different metrics. */
Vector<uint8_t> mergeMetrics(const SfntReadCtx& first, const SfntReadCtx& second) {
  Vector<uint8_t> merged = FontStmCopyTable(first, hmtx);
  const ByteSpan other = second.Table(hmtx);
  if (merged.empty() || equal(merged, other)) return merged.empty() ? copyOf(other) : merged;
  const MetricsLayout layout(first.Table(hhea));
  const Vector<bool> firstLacks = removedGlyphs(first), secondLacks = removedGlyphs(second);
  for (size_t glyph = 0; glyph < firstLacks.size(); ++glyph) {
    const size_t offset = layout.offsetOf(glyph), size = layout.sizeOf(glyph);
    if (firstLacks[glyph])
      std::ranges::copy(other.subspan(offset, size), merged.data() + offset);
    else
      requireFont(secondLacks[glyph] ||
                  equal(ByteSpan(merged).subspan(offset, size), other.subspan(offset, size)));
  }
  return merged;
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
  if (!tables.contains(hhea) || !tables.contains(hmtx)) return;
  Vector<uint8_t>& metrics = tables[hmtx];
  const MetricsLayout layout(tables[hhea]);
  for (size_t glyph = 0; glyph < wanted.size() && layout.offsetOf(glyph + 1) <= metrics.size(); ++glyph)
    if (!wanted[glyph] && !layout.isLastFullEntry(glyph))
      std::fill_n(metrics.data() + layout.offsetOf(glyph), layout.sizeOf(glyph), 0);
}

}  // namespace

Vector<uint8_t> TTFMergeFonts(const SfntReadCtx& first, const SfntReadCtx& second, std::string_view newName) {
  requireTrueType(first);
  requireTrueType(second);
  requireFont(sameTables(first, second));
  SfntTables tables;
  for (const SfntReadCtx* font : {&first, &second})
    for (const SfntTableEntry& entry : font->tables)
      if (FontTableGetEntry(*font, entry.tag))
        tables.try_emplace(entry.tag, FontStmCopyTable(*font, entry.tag));
  mergeGlyphs(tables, first, second);
  if (tables.contains(hmtx)) tables[hmtx] = mergeMetrics(first, second);
  if (tables.contains(cmap)) tables[cmap] = mergeCmaps(first.Table(cmap), second.Table(cmap));
  if (!newName.empty())
    rename(tables, newName, isForSymbols(tables));
  else if (readNames(second.Table(name)).size() > readNames(first.Table(name)).size())
    tables[name] = FontStmCopyTable(second, name);
  return SfntWriteFont(first.version, std::move(tables));
}

Vector<uint8_t> TrueTypeRename(const SfntReadCtx& font, std::string_view newName) {
  requireTrueType(font);
  requireFont(font.Table(head).size() >= headSize);
  const CmapTable codes = readCmap(font.Table(cmap));
  requireFont(!codes.windows.empty() && (codes.windowsEncoding == sfnt::windowsUnicode ||
                                         codes.windows.begin()->first >= firstSymbolCode));
  SfntTables tables;
  for (const SfntTableEntry& entry : font.tables)
    tables.try_emplace(entry.tag, FontStmCopyTable(font, entry.tag));
  rename(tables, newName, codes.windowsEncoding == sfnt::windowsSymbol);
  return SfntWriteFont(font.version, std::move(tables));
}

Vector<uint8_t> TrueTypeSubset(const SfntReadCtx& font, const Vector<uint16_t>& glyphs,
                               std::optional<Vector<uint8_t>> newCmap) {
  requireTrueType(font);
  const TrueTypeGlyphs all(font);
  Vector<uint16_t> listed = glyphs;
  listed.push_back(0);
  const Vector<bool> wanted = withParts(all, std::move(listed));
  SfntTables tables;
  for (uint32_t tag : {cmap, fourCharacters("cvt "), fourCharacters("fpgm"), head, hhea, hmtx, maxp,
                       fourCharacters("prep"), fourCharacters("OS/2")})
    if (SfntFindTable(font, tag)) tables[tag] = FontStmCopyTable(font, tag);
  if (newCmap) tables[cmap] = std::move(*newCmap);
  if (tables[cmap].empty()) tables.erase(cmap);
  clearMetricsOfOthers(tables, wanted);
  GlyphTables kept(all.hasLongOffsets());
  for (size_t i = 0; i < all.size(); ++i) kept.add(wanted[i] ? all[i] : ByteSpan());
  kept.moveTo(tables);
  return SfntWriteFont(font.version, std::move(tables));
}

}  // namespace tovk
