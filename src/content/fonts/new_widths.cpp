/* Writes the widths of a new font into a dictionary: Widths for simple fonts, W and W2 for CIDFonts. */
#include <algorithm>

#include "content/fonts/pending_work.h"
#include "objects/entries.h"

namespace tovk {
namespace {

// Written as DW, so a CID of this width can usually be left out of W.
constexpr int32_t defaultWidth = 1000;

void appendIntegers(KelObj array, std::initializer_list<int32_t> values) {
  for (int32_t value : values) append(array, KelNewInteger(KelObjGetDoc(array), false, value));
}

// Sorts the entries and keeps one for each CID. The sort is stable, so the first entry collected
// wins: CIDs 5, 3, 5 with widths 600, 500, 700 become 3 with 500 and 5 with 600. The builders of W
// and W2 rely on this order.
template <class Entry>
void sortByCID(Vector<Entry>& entries) {
  std::stable_sort(entries.begin(), entries.end(), [](auto& a, auto& b) { return a.cid < b.cid; });
  entries.erase(std::unique(entries.begin(), entries.end(), [](auto& a, auto& b) { return a.cid == b.cid; }),
                entries.end());
}

struct CIDMetrics {
  Vector<WEntry> widths;
  Vector<W2Entry> origins;
  /* If DW2 alone can describe all vertical origins: their common y, in thousandths of the font size.
   * `origins` is then empty. */
  std::optional<int32_t> uniformVY;
};

// Finds the vertical origin by comparing the boxes of the same glyph in the horizontal and the
// vertical instance. If the left edge is at 50 in the first and at -450 in the second, vx is 500.
// Needs a horizontal instance, which the caller checks.
W2Entry verticalOriginOf(const PDEFontSource& source, const CodeAndGlyph& used) {
  const gv::Rect horizontal = source.horizontalInstance->GetBBox(used.glyph);
  const gv::Rect vertical = source.instance->GetBBox(used.glyph);
  return {used.cid, saturate<int16_t>(horizontal.x0 - vertical.x0 + 0.5),
          saturate<int16_t>(vertical.y1 - horizontal.y1 + 0.5)};
}

CIDMetrics PDEFontCollectCIDMetrics(const PDEFontRec& font, const UsedGlyphs& glyphs) {
  CIDMetrics metrics;
  bool uniform = true;
  for (const CodeAndGlyph& used : glyphs) {
    // CID 0 gets the width of glyph 0, whatever glyph the code was mapped to.
    const int32_t width = PDEFontGlyphWidth(font, used.cid == 0 ? 0 : used.glyph);
    // Codes up to 255 are listed even at the default width: at width 1000, code 0x41 gets an entry
    // and code 0x3042 does not.
    if (width != defaultWidth || used.code <= UINT8_MAX) metrics.widths.push_back({used.cid, width});
    if (!font.isVertical || !font.source->horizontalInstance) continue;
    const W2Entry origin = verticalOriginOf(*font.source, used);
    metrics.origins.push_back(origin);
    // DW2 has no vx; a viewer takes half the width instead. So the origins are uniform only if
    // each vx is within 1 of that, for example 499 to 501 at width 1000, and all share the vy of
    // the first.
    uniform &= std::abs(origin.vx - width / 2) <= 1 && origin.vy == metrics.origins[0].vy;
  }
  if (uniform && !metrics.origins.empty()) metrics.uniformVY = std::exchange(metrics.origins, {})[0].vy;
  return metrics;
}

void putCIDMetrics(KelObj cidFont, CIDMetrics metrics) {
  const KelDoc doc = KelObjGetDoc(cidFont);
  putInteger(cidFont, atoms::DW, defaultWidth);
  KelDictPut(cidFont, atoms::W2, PDEFontBuildW2(doc, std::move(metrics.origins)));
  // An earlier DW2 has to go even if no new one follows, or it would still apply to glyphs whose
  // origins are no longer uniform. It also lets the new values start in an empty array.
  KelDictRemove(cidFont, atoms::DW2);
  if (metrics.uniformVY)
    appendIntegers(ensureArray(cidFont, atoms::DW2), {*metrics.uniformVY, verticalAdvance});
  KelDictPut(cidFont, atoms::W, PDEFontBuildW(doc, std::move(metrics.widths)));
}

}  // namespace

/* Consecutive CIDs of equal width are written as `first last width`, the others as `first [widths]`. */
KelObj PDEFontBuildW(KelDoc doc, Vector<WEntry> entries) {
  if (entries.empty()) return kelNullObj;
  sortByCID(entries);
  // Looks at the entry before `i`, so `i` must be at least 1. The loop below starts at `first + 1`
  // for that reason.
  const auto follows = [&](size_t i) {
    return i < entries.size() && entries[i].cid == entries[i - 1].cid + 1;
  };
  const auto repeats = [&](size_t i) { return follows(i) && entries[i].width == entries[i - 1].width; };
  const KelObj w = KelNewArray(doc, false, 0);
  // Widths 500, 500, 600, 700, 700 for CIDs 1 to 5 become `1 2 500 3 [600] 4 5 700`. The list for
  // CID 3 ends before CID 4 because 4 and 5 are equal and form a range of their own.
  for (size_t first = 0, end = 0; first < entries.size(); first = end) {
    end = first + 1;
    appendIntegers(w, {entries[first].cid});
    if (repeats(end)) {
      while (repeats(end)) ++end;
      appendIntegers(w, {entries[end - 1].cid, entries[first].width});
      continue;
    }
    while (follows(end) && !repeats(end + 1)) ++end;
    const KelObj list = KelNewArray(doc, false, 0);
    for (size_t i = first; i < end; ++i) appendIntegers(list, {entries[i].width});
    append(w, list);
  }
  return w;
}

/* Writes each sequence of entries with equal origins as one range. A range may span CIDs that have no
 * entry, since no text uses those. */
KelObj PDEFontBuildW2(KelDoc doc, Vector<W2Entry> entries) {
  if (entries.empty()) return kelNullObj;
  sortByCID(entries);
  const KelObj w2 = KelNewArray(doc, false, 0);
  for (auto first = entries.begin(), end = first; first != entries.end(); first = end) {
    // The first entry always matches itself, so `end` moves on by at least one. With equal
    // origins, CIDs 10, 11 and 20 give the single range 10 to 20.
    end = std::find_if(first, entries.end(), [&](auto& e) { return e.vx != first->vx || e.vy != first->vy; });
    appendIntegers(w2, {first->cid, (end - 1)->cid, verticalAdvance, first->vx, first->vy});
  }
  return w2;
}

void PDEFontWriteSimpleWidths(PDEFontRec& font, KelObj dict) {
  constexpr uint32_t onlyUsed = kPDEFontCreateDeferWidths | kPDEFontCreateSubset;
  std::array<int16_t, 256> widths;
  PDEFontGetWidths(&font, widths.data());
  // Only a subset with deferred widths is limited to the codes in use. The exchange sets all
  // widths to 0, and those of the used codes are then copied back.
  if ((font.createFlags & onlyUsed) == onlyUsed) {
    const auto all = std::exchange(widths, {});
    for (const CodeAndGlyph& used : PDEFontCodesUsed(font, KelObjGetDoc(dict)))
      widths[used.code] = all[used.code];
  }
  // Zero widths at both ends are trimmed. If only codes 65 to 90 have widths, the array has 26
  // elements. If all widths are 0, both indices end at 255 and a single 0 is written, so the array
  // is never empty.
  size_t first = 0, last = UINT8_MAX;
  while (first < last && widths[first] == 0) ++first;
  while (last > first && widths[last] == 0) --last;
  const KelObj array = KelNewArray(KelObjGetDoc(dict), false, 0);
  for (size_t code = first; code <= last; ++code) appendIntegers(array, {widths[code]});
  KelDictPut(dict, atoms::Widths, array);
  putInteger(dict, atoms::FirstChar, static_cast<int32_t>(first));
  putInteger(dict, atoms::LastChar, static_cast<int32_t>(last));
}

// Writes the metrics into the descendant CIDFont, for all glyphs or only for those in use. Any
// error that unlessDamaged reports is raised as noFontWidths, and the work then stays pending
// because finishWork is not reached.
void PDEFontCreateCIDWidths(PDEFontRec& font, KelObj dict, WidthsOf which) {
  const bool all = which == WidthsOf::allGlyphs || font.createFlags & kPDEFontCreateAllWidths;
  const BXErrorCode error = unlessDamaged([&] {
    require(font.isMultiByte());
    const UsedGlyphs glyphs =
        all ? PDEFontAllCodesAndGlyphs(font) : PDEFontCodesUsed(font, KelObjGetDoc(dict));
    putCIDMetrics(descendantOf(dict), PDEFontCollectCIDMetrics(font, glyphs));
  });
  require(!error, err::noFontWidths);
  finishWork(font, dict, kPDEFontNeedsWidths);
  // Widths of all glyphs in the font's own document also cover codes added later, so the saved
  // flags need not ask for them again. After writing only the used glyphs the saved flag must
  // stay, since new codes may need more widths.
  if (all && KelObjGetDoc(dict) == font.doc()) font.savedCreateFlags &= ~kPDEFontNeedsWidths;
}

// Does nothing unless widths are pending, so repeated calls are harmless. The CID branch finishes
// the work itself; the simple one does so here.
void PDEFontDoWidths(PDEFontRec& font, KelObj dict) {
  if (!(font.createFlags & kPDEFontNeedsWidths)) return;
  if (font.isMultiByte()) return PDEFontCreateCIDWidths(font, dict, WidthsOf::usedGlyphs);
  PDEFontWriteSimpleWidths(font, dict);
  finishWork(font, dict, kPDEFontNeedsWidths);
}

}  // namespace tovk

using namespace tovk;

void PDEFontCreateWidthsNow(PDEFont font, KelDoc doc) {
  edge([&] {
    if (!(checked(font).createFlags & kPDEFontNeedsWidths)) return;
    // Without a document, the font's own is meant.
    if (!doc) doc = font->doc();
    // Components have their own pending flags and dictionaries, so each is handled by a call of
    // its own. The composite font has no widths to write and below is only marked as finished.
    for (const FontRef& component : componentsInUse(*font, doc)) PDEFontCreateWidthsNow(component.get(), doc);
    const KelObj dict = PDEDocFontCopy(*font, doc);
    // With no dictionary for the font in this document, the flag stays set and the widths remain
    // pending.
    if (isNull(dict)) return;
    if (font->isComposite()) return finishWork(*font, dict, kPDEFontNeedsWidths);
    if (font->isMultiByte()) unshareDescriptor(*font, dict);
    PDEFontDoWidths(*font, dict);
    rereadInDocument(dict);
  });
}

void PDEFontGetWidthsNow(PDEFont font, KelDoc doc) { PDEFontCreateWidthsNow(font, doc); }
