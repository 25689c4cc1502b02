/* Pending work: the parts of a new font that depend on the text shown in it (widths, ToUnicode CMap and
 * font program). Each has a kPDEFontNeeds... bit in the font's createFlags until it is written.
 *
 * The font's own dictionary is in the scratch document. Each document that uses the font has a copy of the
 * dictionary and a table of the codes in use, and the work is done on that copy. `dict` below is the
 * original or a copy. Only work on the original clears a bit, since other documents may still need the
 * work. */
#pragma once

#include "content/fonts/font_source.h"

namespace tovk {

/* ---- pending_work.cpp ---- */

/* Returns the font's dictionary in `doc`, original or copy; the null object if `doc` has neither. */
KelObj PDEDocFontCopy(PDEFontRec& font, KelDoc doc);
/* For a font assembled from component fonts: returns the components that text in `doc` uses, or to which
 * the client has added codes with PDEFontAddGlyphs. */
Vector<FontRef> componentsInUse(const PDEFontRec& font, KelDoc doc);
/* Marks the font's widths, ToUnicode CMap and program as pending again, as far as `savedCreateFlags` lists
 * them. Called when text uses a new code. */
void PDEFontRestoreFlags(PDEFontRec& font);
/* Gives `dict`, if it is a copy, its own CIDFont and descriptor. After font merging, several fonts share
 * these two dictionaries, and rewriting them for one font would destroy the glyphs and widths of the
 * others. */
void unshareDescriptor(const PDEFontRec& font, KelObj dict);
/* Makes drawing, printing and text extraction reload the changed font dictionary. */
void rereadInDocument(KelObj dict);
/* Clears the pending bits `work` if `dict` is the font's original dictionary, not a copy. */
void finishWork(PDEFontRec& font, KelObj dict, uint32_t work);

struct CodeAndGlyph {
  uint32_t code;
  uint8_t length; /* the length of `code` in bytes */
  uint16_t cid;
  uint16_t glyph;
};
using UsedGlyphs = Vector<CodeAndGlyph>;

/* Returns, sorted, the codes used in `doc` and those added by the client; all 256 for a simple font that
 * is not a subset or has no recorded use. Raises badParameter for a Type 0 font that is not used in `doc`. */
UsedGlyphs PDEFontCodesUsed(PDEFontRec& font, KelDoc doc);
/* Returns every code of a Type 0 font that maps to a glyph. */
UsedGlyphs PDEFontAllCodesAndGlyphs(const PDEFontRec& font);

/* A new stream with the FlateDecode filter. */
KelObj newCompressedStream(KelDoc doc, std::string_view data);

/* ---- embedding.cpp ---- */

/* Adds Differences for the codes whose glyph is named differently in the font program and in the encoding.
 * Viewers look up the glyphs of a CFF font by name only, whereas our font layer may have found the glyph
 * by its Unicode character. Does nothing for other kinds of programs. */
void nameGlyphsAsTheProgramDoes(const PDEFontRec& font, KelObj dict, const UsedGlyphs& codes);

/* ---- new_widths.cpp ---- */

/* Writes the widths if they are pending. */
void PDEFontDoWidths(PDEFontRec& font, KelObj dict);
/* Writes FirstChar, LastChar and Widths. */
void PDEFontWriteSimpleWidths(PDEFontRec& font, KelObj dict);
enum class WidthsOf { usedGlyphs, allGlyphs };
/* Writes DW, W and the vertical metrics of the CIDFont. Every failure is raised as noFontWidths. */
void PDEFontCreateCIDWidths(PDEFontRec& font, KelObj dict, WidthsOf which);

struct WEntry {
  uint16_t cid;
  int32_t width;
};
struct W2Entry {
  uint16_t cid;
  int32_t vx, vy;
};
/* Build the W and W2 arrays from unsorted entries. Return the null object if there are no entries. */
KelObj PDEFontBuildW(KelDoc doc, Vector<WEntry> entries);
KelObj PDEFontBuildW2(KelDoc doc, Vector<W2Entry> entries);

/* ---- to_unicode.cpp ---- */

/* Writes the ToUnicode CMap if it is pending. */
void PDEFontDoToUnicode(PDEFontRec& font, KelObj dict);
void PDEFontMakeToUnicode(PDEFontRec& font, KelObj dict);

}  // namespace tovk
