/* The fonts of page content: a font dictionary, and what it takes to cut text into codes and to measure them.
 *
 * Text must stay editable whatever its font lacks, so `next` and `widthOf` never fail for damage: what is
 * missing counts as 0. The exported functions report it. */
#pragma once

#include <array>
#include <optional>

#include "content/resource.h"
#include "fonts/codes/code_reader.h"
#include "fonts/records/cid_widths.h"
#include "tovk/pde/fonts.h"

namespace tovk {

struct StandardFont;

/* Bits of PDEFontRec::createFlags. */
enum PDEFontState : uint32_t {
  fontWidthsPending = 0x10000,
  fontToUnicodePending = 0x20000,
  fontEmbeddingPending = 0x40000,
  fontWorkPending = fontWidthsPending | fontToUnicodePending | fontEmbeddingPending,
  fontFromDictionary = 0x10000000
};

struct PDEFontCode {
  std::string_view bytes; /* at least one */
  uint32_t code;          /* those as a number */
  uint16_t cid;           /* in a simple font, the code */
};

struct PDEFontWidths : BXAlloc {
  std::array<float, 256> simple = {};
  double scale = 1; /* from `simple` to thousandths of the font size; Type 3 fonts have units of their own */
  PDFontCIDWidths byCID;
  BXErrorCode damage = 0;
};

}  // namespace tovk

struct PDEFontRec final : tovk::PDEResource {
  static constexpr PDEType kind = kPDEFont;
  PDEFontRec(KelObj dict, uint32_t createFlags);

  void dump(const tovk::PDEDump& out) override;
  void noteCopy(KelObj source, KelObj copy) override;

  bool isMultiByte() const { return subtype == tovk::atoms::Type0; }
  /* The null object where there is none. */
  KelObj descendant() const;
  KelObj descriptor() const;

  /* Takes the next code off `text`, which is not empty. */
  tovk::PDEFontCode next(std::string_view& text) const;
  /* The advance in the direction of writing, in thousandths of the font size. */
  double widthOf(const tovk::PDEFontCode& code) const;
  const tovk::PDEFontWidths& widths() const;
  /* After the dictionary has got other widths. */
  void forgetWidths() { widths_.reset(); }
  /* In thousandths of the font size, relative to the origin of a glyph in the direction of writing. */
  const tovk::PDEDoubleRect& glyphBox() const;

  const BXAtom subtype;
  const BXAtom name;                            /* BXAtomNull for a Type 3 font without one */
  const tovk::StandardFont* const standardFont; /* null unless the name is that of one */
  uint32_t createFlags;
  uint32_t savedCreateFlags = 0; /* what `createFlags` returns to when text uses a new code */
  tovk::PDCodeReader reader;
  bool isVertical = false;

 private:
  KelObj neededResources(KelObj inherited, KelDoc target) const override;

  mutable std::unique_ptr<tovk::PDEFontWidths> widths_;
  mutable std::optional<tovk::PDEDoubleRect> glyphBox_;
};

namespace tovk {

using FontRef = PDERef<PDEFontRec>;

/* Takes any dictionary, where PDEFontCreateFromKelObj asks for a complete one. */
FontRef PDEFontCreateFromKelDict(KelObj dict, uint32_t createFlags = fontFromDictionary);

size_t PDEFontCountCodes(const PDEFontRec& font, std::string_view text);
/* Where code `index` begins; the length for the one behind the last. Raises badParameter beyond that. */
size_t PDEFontCodeOffset(const PDEFontRec& font, std::string_view text, size_t index);

/* Notes that text of `doc` uses these codes, if the font has work pending there. */
void PDEFontCodeUseRecord(KelDoc doc, PDEFontRec& font, std::string_view text);

/* By its name or an alias; null for other fonts. */
const StandardFont* PDEFontStd14GetMetrics(BXAtom name);
/* Raises badType3Matrix. */
PDEDoubleMatrix PDEFontGetType3Matrix(const PDEFontRec& font);

}  // namespace tovk
