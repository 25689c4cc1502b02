/* Font attributes, read from the font dictionary and descriptor. */
#include "content/fonts/font_source.h"
#include "fonts/records/standard_fonts.h"

using namespace tovk;

namespace {

// PDEFontGetAttrs fills a record whose size the caller states, so a change of layout must not go
// unnoticed.
static_assert(sizeof(PDEFontAttrs) == 108);

constexpr uint32_t nonsymbolic = 0x20;

/* The glyph box, in thousandths of the font size, of a font without a usable FontBBox. */
constexpr PDEDoubleRect defaultBox = {0, -500, 1000, 1000};

/* The attributes of the standard 14 fonts, in the order of standardFonts(). They differ a little from the
 * published metrics, which standardFonts() has and PDFontGetMetrics returns. */
struct StandardAttributes {
  // Left, bottom, right and top, in thousandths of the font size.
  PDEDoubleRect box;
  // The rows below are filled by position, so the order of these fields must match their columns.
  // The angle is in degrees, the rest in thousandths of the font size.
  int16_t italicAngle, ascent, capHeight, descent, stemV, stemH, xHeight;
};
// clang-format off
constexpr StandardAttributes standardAttributes[] = {
  {{-168, -218, 1000,  898},   0, 683, 662, -217,  84,  84, 450},  /* Times-Roman */
  {{-168, -218, 1000,  935},   0, 683, 676, -217, 139, 139, 461},  /* Times-Bold */
  {{-169, -217, 1010,  883}, -15, 683, 653, -217,  76,  76, 441},  /* Times-Italic */
  {{-200, -218,  996,  921}, -15, 683, 669, -217, 121, 121, 462},  /* Times-BoldItalic */
  {{-166, -225, 1000,  931},   0, 718, 718, -207,  88,  88, 523},  /* Helvetica */
  {{-170, -228, 1003,  962},   0, 718, 718, -207, 140, 140, 532},  /* Helvetica-Bold */
  {{-171, -225, 1116,  931}, -12, 718, 718, -207,  88,  88, 523},  /* Helvetica-Oblique */
  {{-175, -228, 1114,  962}, -12, 718, 718, -207, 140, 140, 532},  /* Helvetica-BoldOblique */
  {{  -6, -249,  639,  803},   0, 627, 572, -194,  51,  51, 434},  /* Courier */
  {{ -88, -249,  697,  811},   0, 627, 572, -194, 106,  84, 434},  /* Courier-Bold */
  {{ -49, -249,  749,  803}, -11, 627, 572, -194,  51,  51, 434},  /* Courier-Oblique */
  {{ -49, -249,  758,  811}, -11, 627, 572, -194, 106,  84, 434},  /* Courier-BoldOblique */
  {{-180, -293, 1090, 1010},   0,   0,   0,    0,  95,  92,   0},  /* Symbol */
  {{  -1, -143,  981,  820},   0,   0,   0,    0, 100, 100,   0}}; /* ZapfDingbats */
// clang-format on

const StandardAttributes& standardAttributesOf(const StandardFont& font) {
  // The index is the distance from the start of the table, so `font` must be an element of
  // standardFonts() itself, not a copy. The third font has distance 2 and gets the row of
  // Times-Italic.
  return standardAttributes[&font - standardFonts().data()];
}

/* Returns the font descriptor. A font assembled from component fonts uses that of its first component. */
KelObj describingDict(const PDEFontRec& font) {
  const bool hasComponents = font.source && !font.source->components.empty();
  return hasComponents ? PDEFontGetFontDescriptor(*font.source->components[0])
                       : PDEFontGetFontDescriptor(font);
}

// A standard font takes its box from the table only while it has no descriptor; once it has one,
// the descriptor's FontBBox counts.
PDEDoubleRect fontBox(const PDEFontRec& font) {
  if (font.standardFont && isNull(PDEFontGetFontDescriptor(font)))
    return standardAttributesOf(*font.standardFont).box;
  const bool isType3 = font.subtype == atoms::Type3;
  // A Type 3 font keeps FontBBox in the font dictionary itself, other fonts in the descriptor.
  auto box = PDEKelArrayToRect(entryOf(isType3 ? font.kelObj() : describingDict(font), atoms::FontBBox));
  if (!box || box->empty()) return defaultBox;
  // The box of a Type 3 font is in its own glyph space, so the font matrix and a factor of 1000
  // bring it to thousandths. With a matrix that scales by 0.01, a width of 75 becomes 75 * 0.01 *
  // 1000 = 750.
  return isType3 ? (PDEFontGetType3Matrix(font) * PDEDoubleMatrix{1000, 0, 0, 1000, 0, 0}).map(*box) : *box;
}

/* Returns the font box relative to the glyph origin, which in vertical writing is at the top center of the
 * glyph. */
PDEDoubleRect boxAtOrigin(const PDEFontRec& font, bool vertical) {
  const PDEDoubleRect box = fontBox(font);
  if (!vertical) return box;
  constexpr double halfWidth = 500; /* of a full-width glyph */
  // Moves the box left by half a glyph and down by the origin's height. With an origin at 0.88,
  // defaultBox becomes -500 to 500 across and -1380 to 120 upward.
  return PDEDoubleMatrix{1, 0, 0, 1, -halfWidth, -1000 * PDEFontGetVerticalOriginY(font)}.map(box);
}

// Leaves missingWidth, leading, maxWidth and avgWidth at the zero that attributesOf gave them, as
// the table has no such values.
void takeMetrics(const StandardFont& font, PDEFontAttrs& attrs) {
  const StandardAttributes& own = standardAttributesOf(font);
  attrs.flags = font.flags;
  attrs.stemV = own.stemV;
  attrs.stemH = own.stemH;
  attrs.capHeight = own.capHeight;
  attrs.xHeight = own.xHeight;
  attrs.ascent = own.ascent;
  attrs.descent = own.descent;
  attrs.italicAngle = own.italicAngle;
}

// An entry that is missing or not a number gives 0. Others are rounded and then limited to 16
// bits, so 716.6 becomes 717 and 40000 becomes 32767 instead of wrapping to a negative number.
void takeMetrics(KelObj descriptor, PDEFontAttrs& attrs) {
  constexpr std::pair<BXAtom, int16_t PDEFontAttrs::*> fields[] = {
      {atoms::MissingWidth, &PDEFontAttrs::missingWidth},
      {atoms::StemV, &PDEFontAttrs::stemV},
      {atoms::StemH, &PDEFontAttrs::stemH},
      {atoms::CapHeight, &PDEFontAttrs::capHeight},
      {atoms::XHeight, &PDEFontAttrs::xHeight},
      {atoms::Ascent, &PDEFontAttrs::ascent},
      {atoms::Descent, &PDEFontAttrs::descent},
      {atoms::Leading, &PDEFontAttrs::leading},
      {atoms::MaxWidth, &PDEFontAttrs::maxWidth},
      {atoms::AvgWidth, &PDEFontAttrs::avgWidth},
      {atoms::ItalicAngle, &PDEFontAttrs::italicAngle}};
  for (const auto& [key, field] : fields)
    attrs.*field = saturate<int16_t>(std::round(asNumber(entryOf(descriptor, key)).value_or(0)));
  attrs.flags = static_cast<uint32_t>(asInteger(entryOf(descriptor, atoms::Flags)).value_or(0));
}

void takeCollection(const PDEFontRec& font, PDEFontAttrs& attrs) {
  const KelObj info = entryOf(PDEFontGetDescendantKelObj(font), atoms::CIDSystemInfo);
  const auto text = [&](BXAtom key) {
    constexpr size_t longest = 63;
    const KelObj value = entryOf(info, key);
    // Only the first 63 bytes of the string are kept; a value that is not a string gives the null
    // atom.
    return isString(value) ? atomFromText(stringBytes(value).substr(0, longest)) : BXAtomNull;
  };
  attrs.cidFontType = PDEFontGetDescendantSubtype(font);
  // One-byte fonts report horizontal writing and no language, whatever their other fields hold.
  attrs.wMode = font.isMultiByte() ? font.wMode : 0;
  attrs.lang = font.isMultiByte() ? nameOf(PDEFontGetFontDescriptor(font), atoms::Lang) : BXAtomNull;
  attrs.registry = text(atoms::Registry);
  attrs.ordering = text(atoms::Ordering);
  attrs.supplement = asInteger(entryOf(info, atoms::Supplement)).value_or(0);
}

int32_t kindOf(const PDEFontRec& font) {
  switch (font.subtype) {
    case atoms::Type1:
    case atoms::MMType1: return kPDEFontKindType1;
    case atoms::TrueType: return kPDEFontKindTrueType;
    case atoms::Type0:
      // A Type 0 font says nothing of its format itself, so its descendant decides; each
      // descendant subtype other than CIDFontType2 counts as CIDFontType0.
      return PDEFontGetDescendantSubtype(font) == atoms::CIDFontType2 ? kPDEFontKindTrueType
                                                                      : kPDEFontKindCIDType0;
    case atoms::DUZFont: return kPDEFontKindComposite;
    default: return 0;
  }
}

// Encoding may be a name, an embedded CMap stream or a dictionary of differences. Each keeps its
// name in a different place.
BXAtom encodingNameOf(KelObj encoding) {
  if (isName(encoding)) return KelNameValue(encoding);
  return nameOf(encoding, isStream(encoding) ? atoms::CMapName : atoms::BaseEncoding);
}

PDEFontAttrs attributesOf(const PDEFontRec& font) {
  PDEFontAttrs attrs = {};
  attrs.name = font.name();
  attrs.type = font.subtype;
  attrs.fontKind = kindOf(font);
  attrs.encoding = font.sysEncoding ? PDSysEncodingGetNameAndDifferences(*font.sysEncoding).name
                                    : encodingNameOf(entryOf(font.kelObj(), atoms::Encoding));
  attrs.psName = attrs.platformName = attrs.deltaEncoding = BXAtomNull;
  // Follows the same condition as fontBox, so metrics and box come from the same source. A Type 3
  // font without a standard record gets neither set of metrics, and its flags stay 0.
  if (font.standardFont && isNull(PDEFontGetFontDescriptor(font)))
    takeMetrics(*font.standardFont, attrs);
  else if (font.subtype != atoms::Type3)
    takeMetrics(describingDict(font), attrs);
  // Needs the flags, so it must follow takeMetrics.
  attrs.charSet = attrs.flags & nonsymbolic ? atomFromText("Roman") : BXAtomNull;
  takeCollection(font, attrs);
  // Reads wMode, which takeCollection has just set. PDEFontRec::glyphBox goes by isVertical
  // instead.
  const PDEDoubleRect box = boxAtOrigin(font, attrs.wMode == 1);
  const auto whole = [](double value) { return saturate<int32_t>(std::round(value)); };
  // The record wants left, top, right, bottom, so y1 comes before y0: Times-Roman without a
  // descriptor gives -168, 898, 1000, -218.
  attrs.fontBBox = {whole(box.x0), whole(box.y1), whole(box.x1), whole(box.y0)};
  return attrs;
}

}  // namespace

// Computes the box on first use and keeps it until forgetMetrics. If reading fails on damaged
// data, the default box is stored, so the failing read is not repeated at each call. The reference
// points into the cache and must not be held across forgetMetrics.
const PDEDoubleRect& PDEFontRec::glyphBox() const {
  if (!glyphBox_ && unlessDamaged([&] { glyphBox_ = boxAtOrigin(*this, isVertical); }))
    glyphBox_ = defaultBox;
  return *glyphBox_;
}

void PDEFontGetAttrs(PDEFont font, PDEFontAttrs* attrs, uint32_t size) {
  edge([&] { giveRecord(attributesOf(checked(font)), attrs, size); });
}
