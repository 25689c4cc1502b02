/* System fonts: fonts of the font layer as PDE objects. Those in the thread's list (list.h) stand for
 * installed fonts. Fonts made from an embedded program and instances of multiple-master fonts are never
 * listed.
 *
 * "Composite font" here means a font assembled from other fonts, its components, not a Type 0 font. */
#pragma once

#include <optional>

#include "content/fonts/system/encoding.h"
#include "content/geometry.h"

namespace tovk {

enum class PDSysFontKind : int32_t {
  type1 = gv::technologyType1,
  trueType = gv::technologyTrueType,
  cid = gv::technologyCID,
  ocf = gv::technologyOCF,
  composite = gv::technologyComposite,
  multipleMaster = 55
};
PDSysFontKind sysFontKindOf(const gv::Font& font);

/* Lengths are in thousandths of the font size. */
struct PDSysFontMetrics {
  uint32_t flags; /* as in a font descriptor's Flags */
  BXFixedRect fontBBox;
  int16_t missingWidth, stemV, stemH, capHeight, xHeight, ascent, descent, leading, maxWidth, avgWidth;
  int16_t italicAngle;
};

}  // namespace tovk

struct PDSysFontRec final : PDEObjectRec {
  static constexpr PDEType kind = kPDESysFont;
  PDSysFontRec(BXAtom name, tovk::gv::FontRef font, bool isVertical);

  void PDEObjectDestroy() noexcept override;
  void threadStops() noexcept override { gvFont = nullptr; }

  const BXAtom registeredName; /* the PostScript name; BXAtomNull for an embedded program */
  BXAtom name;                 /* what PDSysFontGetName returns */
  tovk::gv::FontRef gvFont;    /* empty for an embedded program that cannot be read */
  const tovk::PDSysFontKind fontKind;
  const bool isVertical;
  bool isListed = false;

  /* For a multiple-master font: its coordinate on each design axis, and whether these are the font's
   * defaults. */
  tovk::Vector<float> designVector;
  bool dvIsDefault = true;

  /* Computed on first use. */
  std::optional<tovk::PDSysFontMetrics> metrics;
  std::optional<PDEFontAttrs> attrs;
};

namespace tovk {

using SysFontRef = PDERef<PDSysFontRec>;

/* ---- Fonts that are not listed ---- */

/* Raises badParameter for a composite font without components. */
SysFontRef PDSysFontNew(BXAtom name, const gv::FontRef& font, bool isVertical = false);
/* Creates a system font from the program in a FontFile stream, named with a new subset tag. */
SysFontRef PDSysFontCreateFromEmbeddedFont(KelObj stream);
/* Creates an instance of a multiple-master font; raises badParameter for any other font. If `name` is
 * BXAtomNull, the instance keeps the font's name. `vector` is empty for the default design, or has a value
 * for each axis. */
SysFontRef PDSysFontCreateVariant(PDSysFontRec& font, BXAtom name, std::span<const float> vector);

struct DesignVector {
  std::span<const float> coordinates; /* one for each axis */
  bool isDefault;
};
/* Raises badParameter unless `font` is a multiple-master font. */
DesignVector PDSysFontGetDesignVector(const PDSysFontRec& font);

/* ---- Descriptions ---- */

/* This function and the next two raise noFontAttrs for a font without `gvFont`. */
const PDSysFontMetrics& PDSysFontComputeMetrics(PDSysFontRec& font);
/* Returns the attributes that PDSysFontGetAttrs reports. */
const PDEFontAttrs& PDSysFontComputeSummary(PDSysFontRec& font);
/* Returns a new indirect font descriptor. Its FontName is `name`, or the font's own name if `name` is
 * BXAtomNull. */
KelObj PDSysFontMakeFontDescriptor(PDSysFontRec& font, KelDoc doc, BXAtom name = BXAtomNull);

/* Returns the collection that PDSysFontGetCIDSystemInfo reports; empty for a font without `gvFont`. */
CIDSystemInfo collectionOf(const PDSysFontRec& font);
inline bool PDSysFontHasStandardCJKCollection(const PDSysFontRec& font) {
  return collectionOf(font).isStandardCJK();
}
bool PDSysFontHasCodePage(const PDSysFontRec& font, int32_t codePage);
/* Whether the font has a 'cmap' subtable with these IDs and, if given, this format. Only TrueType fonts
 * can. */
bool PDSysFontHasCmap(const PDSysFontRec& font, uint16_t platform, uint16_t encoding,
                      std::optional<uint16_t> format = {});
/* Returns the font's full name, encoded in the font's own code page; empty if the name is plain ASCII or
 * cannot be encoded. */
String PDSysFontGetCodePageFullName(const gv::Font& font);

/* Returns `requested` plus the create flags that the font and encoding need; nullopt if they are
 * incompatible. */
std::optional<uint32_t> PDSysFontComputeCreateFlags(const PDSysFontRec& font,
                                                    const PDSysEncodingRec& encoding, uint32_t requested);

/* ---- Composite fonts ---- */

/* Returns the number of components; 0 if the font is not a composite. */
size_t PDSysFontGetNumKRTComponents(const PDSysFontRec& font);
/* The component fonts, in order. */
Vector<gv::FontRef> PDSysFontGetKRTComponentSlots(const PDSysFontRec& font);
/* Returns the matrix of the component at `index`. Raises badParameter if there is no such component. */
PDEDoubleMatrix PDSysFontGetKRTComponent(const PDSysFontRec& font, size_t index);

/* The component-font mapping table (CFMA) tells how the glyphs of each component are placed. */
enum CFMAFlags : uint16_t { cfmaSwapsOffsetsVertically = 0x1 };
struct CFMAEntry {
  uint16_t horizontalFlags;     /* bit 0: each character is a run of its own */
  uint16_t horizontalCentering; /* 1: the glyphs are centered */
  uint16_t verticalFlags;       /* like `horizontalFlags`, but for vertical writing */
  uint16_t verticalShift;       /* 1: the glyphs are shifted to stay centered vertically */
};
/* All three return zeros where there is no table, or no such entry. */
uint16_t PDSysFontGetCFMAFlags(const PDSysFontRec& font);
size_t PDSysFontGetCFMACount(const PDSysFontRec& font);
CFMAEntry PDSysFontGetCFMAEntry(const PDSysFontRec& font, size_t index);

}  // namespace tovk
