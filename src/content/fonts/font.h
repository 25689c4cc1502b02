/* The fonts of page content: a font dictionary, and what it takes to split text into codes and to measure
 * them. A font that is linked to a system font also has a `source` (font_source.h), and may have pending
 * work: widths, a ToUnicode CMap or a font program still to be written into the documents that use it
 * (pending_work.h).
 *
 * Text must stay editable whatever its font lacks, so `next` and `widthOf` never fail for damage: what is
 * missing counts as 0. Only the exported functions raise an error for the damage. */
#pragma once

#include <array>
#include <optional>

#include "content/resource.h"
#include "fonts/codes/code_reader.h"
#include "fonts/records/cid_widths.h"
#include "support/big_endian.h"
#include "tovk/pde/new_fonts.h"

namespace tovk {

struct PDEFontSource;
struct StandardFont;

/* Bits of PDEFontRec::createFlags, which also holds the public kPDEFontCreate flags. */
inline constexpr uint32_t fontWorkPending =
    kPDEFontNeedsWidths | kPDEFontNeedsToUnicode | kPDEFontNeedsEmbedding;
inline constexpr uint32_t fontFromDictionary = 0x10000000;   /* the font wraps an existing dictionary */
inline constexpr uint32_t fontHasGivenEncoding = 0x40000000; /* its creator supplied `sysEncoding` */

struct PDEFontCode {
  std::string_view bytes; /* the code as it stands in the text; never empty */
  uint32_t code;          /* `bytes` as a big-endian number */
  uint16_t cid;           /* in a simple font, equal to `code` */
};

struct PDETextMeasure {
  double width = 0;  /* in thousandths of the font size */
  size_t codes = 0;  /* the number of codes */
  size_t spaces = 0; /* the number of one-byte codes 32, to which word spacing applies */
};

struct PDEFontWidths : BXAlloc {
  std::array<float, 256> simple = {};
  /* The codes that the Widths array covers. Viewers give the others `missingWidth`. */
  int32_t firstChar = 0, lastChar = UINT8_MAX;
  float missingWidth = 0;
  double scale = 1; /* converts `simple` to thousandths of the font size; 1 except in Type 3 fonts */
  PDFontCIDWidths byCID;
  BXErrorCode damage = 0; /* the error that stopped the reading of the widths, or 0 */
};

}  // namespace tovk

struct PDEFontRec final : tovk::PDEResource {
  static constexpr PDEType kind = kPDEFont;
  PDEFontRec(KelObj dict, uint32_t createFlags);
  ~PDEFontRec() override;

  void dump(const tovk::PDEDump& out) override;
  void noteCopy(KelObj source, KelObj copy) override;
  void threadStops() noexcept override;

  bool isMultiByte() const { return subtype == tovk::atoms::Type0; }
  BXAtom name() const { return baseFont.empty() ? BXAtomNull : tovk::atomFromText(baseFont); }
  /* Whether the font is assembled from other fonts, its components. This is not the same as Type 0. */
  bool isComposite() const { return subtype == tovk::atoms::DUZFont; }
  /* Sets `reader` and `isVertical` from the Encoding entry. */
  void readEncoding();
  /* Whether new text is vertical although the font dictionary is horizontal, so that each glyph must be
   * positioned separately below the previous one. */
  bool stacksGlyphs() const { return wMode == 1 && !isVertical; }

  /* Removes the next code from `text`, which must not be empty, and returns it. */
  tovk::PDEFontCode next(std::string_view& text) const;
  /* The advance in the direction of writing, in thousandths of the font size. */
  double widthOf(const tovk::PDEFontCode& code) const;
  /* Returns the sum of `widthOf` over the codes of `text`, and counts them. */
  tovk::PDETextMeasure measure(std::string_view text) const;
  const tovk::PDEFontWidths& widths() const;
  /* Whether the dictionary lacks usable widths, so that each viewer makes up its own. */
  bool lacksWidths() const { return isStandIn || (!source && widths().damage != 0); }
  /* Clears the cached widths and glyph box. Call it after changing the dictionary. */
  void forgetMetrics();
  /* Returns the font's bounding box in thousandths of the font size, relative to the glyph origin of its
   * writing mode. */
  const tovk::PDEDoubleRect& glyphBox() const;

  BXAtom subtype;
  /* Empty for a Type 3 font that has no Name. Not an atom, since those stay with the thread. */
  const tovk::String baseFont;
  const tovk::StandardFont* const standardFont; /* null unless it is a standard 14 font */
  uint32_t createFlags;
  /* The fontWorkPending bits to set again in `createFlags` when text uses a new code. */
  uint32_t savedCreateFlags = 0;
  tovk::PDCodeReader reader;
  bool isVertical = false;                     /* the writing mode of the dictionary */
  int16_t wMode = 0;                           /* the writing mode of newly added text */
  tovk::PDERef<PDSysEncodingRec> sysEncoding;  /* may be null until sysEncodingOf is called */
  std::unique_ptr<tovk::PDEFontSource> source; /* null without a system font */
  tovk::CMapRef toUnicode;                     /* the ToUnicode CMap, parsed on first use */
  /* Codes that the client declared as used with PDEFontAddGlyphs. */
  tovk::PDEFontCodeUse addedCodes;

 private:
  KelObj neededResources(KelObj inherited, KelDoc target) const override;

  mutable std::unique_ptr<tovk::PDEFontWidths> widths_;
  /* The widths of codes, by length and value, that the system font has been asked for. */
  mutable tovk::Map<std::pair<size_t, uint32_t>, int32_t> measuredWidths_;
  mutable std::optional<tovk::PDEDoubleRect> glyphBox_;
};

namespace tovk {

using FontRef = PDERef<PDEFontRec>;

/* Returns the PDEFont for `dict`. Unlike PDEFontCreateFromKelObj, does not check it with requireComplete. */
FontRef PDEFontCreateFromKelDict(KelObj dict, uint32_t createFlags = fontFromDictionary);
/* Raises badParameter unless the font has what the PDF standard requires of its kind. */
void requireComplete(const PDEFontRec& font);

/* Returns the encoding that the font was created with, or else one built from its dictionary on first use. */
PDSysEncodingRec& sysEncodingOf(PDEFontRec& font);

/* Returns the CIDFont of a Type 0 font dictionary; the null object for other fonts. */
KelObj descendantOf(KelObj dict);
/* Returns the font descriptor of a font dictionary or of its CIDFont; the null object if there is none. */
KelObj descriptorOf(KelObj dict);
/* descendantOf and descriptorOf for the dictionary of `font`. */
inline KelObj PDEFontGetDescendantKelObj(const PDEFontRec& font) { return descendantOf(font.kelObj()); }
inline KelObj PDEFontGetFontDescriptor(const PDEFontRec& font) { return descriptorOf(font.kelObj()); }
/* Returns the Subtype of the font's CIDFont; BXAtomNull if it has none. */
inline BXAtom PDEFontGetDescendantSubtype(const PDEFontRec& font) {
  return nameOf(PDEFontGetDescendantKelObj(font), atoms::Subtype);
}
/* Returns the default height of the glyph origin in vertical writing (from DW2), in ems. */
double PDEFontGetVerticalOriginY(const PDEFontRec& font);
/* Returns the FontFile, FontFile2 or FontFile3 of a font dictionary; the null object if it is not embedded.
 */
KelObj fontFileOf(KelObj dict);
inline KelObj PDEFontGetFontFile(const PDEFontRec& font) { return fontFileOf(font.kelObj()); }
/* Sets FontDescriptor, copying it into the font's document if necessary. Raises badParameter unless the
 * font is a simple font without pending work. */
void PDEFontSetFontDescriptor(PDEFontRec& font, KelObj descriptor);

struct PDEFontWidthsArray {
  KelObj widths;
  int32_t firstChar, lastChar;
};
PDEFontWidthsArray PDEFontGetWidthsArray(const PDEFontRec& font);
/* Sets FirstChar, LastChar and Widths, copying the array into the font's document. */
void PDEFontSetWidthsArray(PDEFontRec& font, const PDEFontWidthsArray& array);

size_t PDEFontCountCodes(const PDEFontRec& font, std::string_view text);
/* Returns the byte offset in `text` of the code at `index`, or the text's length if `index` equals the
 * number of codes. Raises badParameter for a greater `index`. */
size_t PDEFontCodeOffset(const PDEFontRec& font, std::string_view text, size_t index);

/* Records the codes of `text` as used in `doc`. Does nothing unless the font was made from a system font. */
void PDEFontCodeUseRecord(KelDoc doc, PDEFontRec& font, std::string_view text);

/* Looks up a standard 14 font by name or alias; null for other fonts. */
const StandardFont* PDEFontStd14GetMetrics(std::string_view name);
/* Whether `name` is exactly one of the standard 14 names; false for their aliases. */
bool PDEFontIsStd14Name(BXAtom name);
/* Returns the FontMatrix. Raises badType3Matrix if that entry is missing or malformed. */
PDEDoubleMatrix PDEFontGetType3Matrix(const PDEFontRec& font);

}  // namespace tovk
