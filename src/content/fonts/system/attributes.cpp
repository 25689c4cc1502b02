/* What a system font says about itself: metrics, attributes, a font descriptor, widths. */
#include "content/fonts/system/font.h"
#include "content/kel_utilities.h"
#include "frame/bindings/gv.h"
#include "objects/accessors.h"
#include "platform/fonts/described.h"
#include "support/text/host_encodings.h"
#include "support/text/unicode.h"
#include "tovk/pd/fonts.h"

using namespace tovk;

namespace {

static_assert(sizeof(PDSysFontMetrics) == 44 && sizeof(PDSysFontInfo) == 20);

// PDF glyph space has 1000 units to the em. Both the bounding box and the widths are scaled by
// this.
constexpr double glyphUnitsPerEm = 1000;

/* The default character collection and CMaps for each CJK script. The CMap names omit "-H" or "-V". */
struct CJKDefaults {
  gv::WritingScript script;
  BXAtom ordering;
  int32_t supplement;
  std::string_view cmap, proportionalCMap;
};
// The order matters: the first row is also the fallback for composite fonts without a CJK script.
constexpr CJKDefaults cjkDefaults[] = {
    {gv::scriptJapanese, atoms::Japan1, 2, "90ms-RKSJ", "90msp-RKSJ"},
    {gv::scriptTraditionalChinese, atoms::CNS1, 0, "ETenms-B5", "ETenms-B5"},
    {gv::scriptKorean, atoms::Korea1, 1, "KSCms-UHC", "KSCms-UHC"},
    {gv::scriptSimplifiedChinese, atoms::GB1, 2, "GBK-EUC", "GBK-EUC"}};

// Returns null for a font whose writing script is not CJK, which callers use as the test for CJK.
const CJKDefaults* cjkDefaultsOf(const gv::Font& font) {
  const auto* found = std::ranges::find(cjkDefaults, font.GetWritingScript(), &CJKDefaults::script);
  return found == std::end(cjkDefaults) ? nullptr : found;
}

// Halves round upward, for negative values too: 212.5 becomes 213 and -212.5 becomes -212. Values
// beyond 16 bits are clamped.
int16_t roundedUnits(BXFixed value) { return saturate<int16_t>(std::floor(BXFixedToDouble(value) + 0.5)); }

// Decides between the Symbolic and Nonsymbolic flags, and whether WinAnsiEncoding is the default
// for fonts without a CMap. Kinds other than Type 1, multiple master and TrueType always count as
// Latin.
bool PDSysFontIsStandardLatin(const PDSysFontRec& font) {
  if (font.fontKind == PDSysFontKind::type1 || font.fontKind == PDSysFontKind::multipleMaster)
    return font.gvFont->UsesStandardEncoding();
  if (font.fontKind != PDSysFontKind::trueType) return true;
  if (PDSysFontHasCodePage(font, kPDCodePageSymbol)) return false;
  constexpr uint16_t windows = 3, symbols = 0;
  // A TrueType font without either Latin code page still passes if it has no Windows symbol cmap
  // (platform 3, encoding 0).
  return PDSysFontHasCodePage(font, 1252) || PDSysFontHasCodePage(font, kPDCodePageMacRoman) ||
         !PDSysFontHasCmap(font, windows, symbols);
}

struct TypeAtoms {
  BXAtom type, descendantType = BXAtomNull;
};

// TrueType and `ocf` fonts become Type 0 only if their script is CJK, whereas a `cid` font is Type
// 0 whatever its script. `descendantType` stays null for fonts that are not Type 0.
TypeAtoms PDSysFontGetTypeAtoms(const PDSysFontRec& font) {
  const bool isCJK = cjkDefaultsOf(*font.gvFont) != nullptr;
  switch (font.fontKind) {
    case PDSysFontKind::type1: return {atoms::Type1};
    case PDSysFontKind::trueType:
      return isCJK ? TypeAtoms{atoms::Type0, atoms::CIDFontType2} : TypeAtoms{atoms::TrueType};
    case PDSysFontKind::cid: return {atoms::Type0, atoms::CIDFontType0};
    case PDSysFontKind::ocf:
      return isCJK ? TypeAtoms{atoms::Type0, atoms::CIDFontType0} : TypeAtoms{atoms::Type1};
    case PDSysFontKind::composite: return {atoms::DUZFont};
    case PDSysFontKind::multipleMaster: return {atoms::MMType1};
  }
  return {BXAtomNull};
}

// Returns a CMap name for CID-keyed, CJK and composite fonts; a vertical Japanese font with
// proportional Roman glyphs gets "90msp-RKSJ-V". For other fonts it is WinAnsiEncoding, or null if
// the font is not standard Latin.
BXAtom PDSysFontGetDefaultEncoding(const PDSysFontRec& font) {
  const auto cmap = [&](std::string_view name) {
    return atomFromText(String(name) + (font.isVertical ? "-V" : "-H"));
  };
  /* Only the Identity CMap fits a CID-keyed font with a nonstandard character collection. */
  if (font.fontKind == PDSysFontKind::cid && !PDSysFontHasStandardCJKCollection(font))
    return cmap("Identity");
  const CJKDefaults* defaults = cjkDefaultsOf(*font.gvFont);
  if (!defaults && font.fontKind == PDSysFontKind::composite) defaults = &cjkDefaults[0];
  if (defaults) return cmap(font.gvFont->HasPropRoman() ? defaults->proportionalCMap : defaults->cmap);
  return PDSysFontIsStandardLatin(font) ? atoms::WinAnsiEncoding : BXAtomNull;
}

void PDSysFontCopyInfo(const PDSysFontMetrics& metrics, PDEFontAttrs& attrs) {
  attrs.flags = metrics.flags;
  attrs.fontBBox = metrics.fontBBox;
  attrs.stemV = metrics.stemV;
  attrs.capHeight = metrics.capHeight;
  attrs.xHeight = metrics.xHeight;
  attrs.ascent = metrics.ascent;
  attrs.descent = metrics.descent;
  attrs.italicAngle = metrics.italicAngle;
}

// The two permission bits are tested separately: a font that may be embedded but is not free gets
// only kPDEFontNoEditableEmbedding. Bits are added to `protection`, so the caller must have zeroed
// it.
void copyPermissions(uint32_t permissions, PDEFontAttrs& attrs) {
  attrs.cantEmbed = !(permissions & gv::mayBeEmbedded);
  if (attrs.cantEmbed) attrs.protection |= kPDEFontNoEmbedding;
  if (!(permissions & gv::isFree)) attrs.protection |= kPDEFontNoEditableEmbedding;
}

/* Converts the face name from UTF-8 to the host encoding (that of the client's C strings). */
LOGFONTA PDLogFontToHost(LOGFONTA description) {
  gv::setFaceName(description,
                  toHostEncoding(hostEncoding(), readUnicode(description.lfFaceName, kBXTextUTF8)));
  return description;
}

}  // namespace

namespace tovk {

// Measures the font once and keeps the result in the record; the returned reference points to that
// stored copy. If the font has no `gvFont` to measure, noFontAttrs is raised and nothing is
// stored.
const PDSysFontMetrics& PDSysFontComputeMetrics(PDSysFontRec& font) {
  if (font.metrics) return *font.metrics;
  require(static_cast<bool>(font.gvFont), err::noFontAttrs);
  const gv::FontDesc description = font.gvFont->GetFontDesc();
  /* The font layer's y grows downward and PDF's upward, so y is negated for `metrics.fontBBox`. */
  const gv::Rect box = font.gvFont->GetFontBBox();
  const auto fixed = [](double ems) { return saturate<BXFixed>(ems * glyphUnitsPerEm * fixedOne); };
  PDSysFontMetrics metrics = {};
  // Only these style bits are taken from the font layer. Symbolic or Nonsymbolic is decided below,
  // so that exactly one of the two is set.
  metrics.flags = description.flags & (kPDFontSerif | kPDFontItalic | kPDFontAllCap | kPDFontSmallCap);
  metrics.flags |= PDSysFontIsStandardLatin(font) ? kPDFontNonsymbolic : kPDFontSymbolic;
  metrics.fontBBox = {fixed(box.x0), fixed(-box.y0), fixed(box.x1), fixed(-box.y1)};
  metrics.stemV = saturate<int16_t>(description.stemWidth);
  metrics.capHeight = saturate<int16_t>(std::round(description.capHeight));
  metrics.xHeight = saturate<int16_t>(std::round(description.xHeight));
  // Ascent and descent come from the bounding box. A box from 0.9 em above the baseline to 0.2 em
  // below it gives 900 and -200.
  metrics.ascent = roundedUnits(metrics.fontBBox.top);
  metrics.descent = roundedUnits(metrics.fontBBox.bottom);
  metrics.italicAngle = saturate<int16_t>(description.italicAngle);
  return font.metrics.emplace(metrics);
}

const PDEFontAttrs& PDSysFontComputeSummary(PDSysFontRec& font) {
  if (font.attrs) return *font.attrs;
  PDEFontAttrs attrs = {};
  // The metrics come first because, for a font not yet measured, they raise noFontAttrs if
  // `gvFont` is missing, and the lines below dereference it without a test.
  PDSysFontCopyInfo(PDSysFontComputeMetrics(font), attrs);
  copyPermissions(font.gvFont->GetPermissions(), attrs);
  const TypeAtoms types = PDSysFontGetTypeAtoms(font);
  const CIDSystemInfo collection = collectionOf(font);
  const String hostFullName = PDSysFontGetCodePageFullName(*font.gvFont);
  const gv::FontType fontType = font.gvFont->GetFontType();
  attrs.name = font.name;
  attrs.type = types.type;
  attrs.cidFontType = types.descendantType;
  attrs.encoding = PDSysFontGetDefaultEncoding(font);
  attrs.wMode = font.isVertical;
  attrs.psName = font.registeredName;
  attrs.platformName = hostFullName.empty() ? BXAtomNull : atomFromText(hostFullName);
  attrs.lang = attrs.deltaEncoding = BXAtomNull;
  attrs.registry = collection.registry;
  attrs.ordering = collection.ordering;
  attrs.supplement = collection.supplement;
  // Font types are shifted up by one so that 0 is left for composite fonts.
  attrs.fontKind = fontType == gv::typeComposite ? 0 : fontType + 1;
  return font.attrs.emplace(attrs);
}

// The collection stored in the font takes precedence over the default for its script. A Korean
// TrueType font that stores none gets Adobe-Korea1-1. A font with neither has a null registry,
// which PDSysFontGetWidthsEx takes as the sign of one-byte codes.
CIDSystemInfo collectionOf(const PDSysFontRec& font) {
  if (!font.gvFont) return {};
  if (const auto own = font.gvFont->GetROS())
    return {atomFromText(own->registry), atomFromText(own->ordering), own->supplement};
  const CJKDefaults* defaults = cjkDefaultsOf(*font.gvFont);
  return defaults ? CIDSystemInfo{atoms::Adobe, defaults->ordering, defaults->supplement} : CIDSystemInfo();
}

// Describes the font only; no font program is attached to the dictionary.
KelObj PDSysFontMakeFontDescriptor(PDSysFontRec& font, KelDoc doc, BXAtom name) {
  const PDSysFontMetrics& metrics = PDSysFontComputeMetrics(font);
  const BXFixedRect& box = metrics.fontBBox;
  // A PDF rectangle is written as left, bottom, right, top.
  const int32_t corners[] = {roundedUnits(box.left), roundedUnits(box.bottom), roundedUnits(box.right),
                             roundedUnits(box.top)};
  // The caller's name wins, then the name in the record, then the one in the font program.
  if (name == BXAtomNull) name = font.name;
  if (name == BXAtomNull) name = atomFromText(font.gvFont->GetFontName());
  const KelObj dict = KelNewDict(doc, true, 10);
  putName(dict, atoms::Type, atoms::FontDescriptor);
  putInteger(dict, atoms::Ascent, metrics.ascent);
  putInteger(dict, atoms::CapHeight, metrics.capHeight);
  putInteger(dict, atoms::Descent, metrics.descent);
  putInteger(dict, atoms::Flags, static_cast<int32_t>(metrics.flags));
  KelDictPutIntArray(doc, dict, atoms::FontBBox, corners, std::size(corners));
  putName(dict, atoms::FontName, name);
  putInteger(dict, atoms::ItalicAngle, metrics.italicAngle);
  putInteger(dict, atoms::StemV, metrics.stemV);
  KelDictPutIntIfNonZero(dict, atoms::XHeight, metrics.xHeight);
  return dict;
}

}  // namespace tovk

void PDSysFontGetAttrs(PDSysFont font, PDEFontAttrs* attrs, uint32_t size) {
  edge([&] {
    PDSysFontRec& record = checked(font);
    // With a null `attrs` or a size of 0 the summary is not computed, so missing font data raises
    // no error here.
    if (attrs && size > 0) giveRecord(PDSysFontComputeSummary(record), attrs, size);
  });
}

void PDSysFontGetInfo(PDSysFont font, PDSysFontInfo* info, uint32_t size) {
  edge([&] {
    PDSysFontRec& record = checked(font);
    if (!info || size == 0) return;
    const PDEFontAttrs& attrs = PDSysFontComputeSummary(record);
    // Only WinAnsiEncoding gives a character set; fonts with a CMap or their built-in encoding get
    // null.
    const BXAtom charSet = attrs.encoding == atoms::WinAnsiEncoding ? atomFromText("Roman") : BXAtomNull;
    giveRecord(PDSysFontInfo{attrs.name, attrs.type, charSet, attrs.encoding, attrs.wMode}, info, size);
  });
}

int32_t PDSysFontGetEncoding(PDSysFont font, BXAtom* encodingName) {
  return edge([&] {
    // Testing `gvFont` first avoids the error that measuring would raise, so a font without it
    // simply reports null. The answer can differ from `attrs.encoding`: a Japanese TrueType font
    // with code page 1252 gives WinAnsiEncoding here but a CMap name there.
    const bool isLatin = checked(font).gvFont && PDSysFontComputeMetrics(*font).flags & kPDFontNonsymbolic;
    if (encodingName) *encodingName = isLatin ? atoms::WinAnsiEncoding : BXAtomNull;
    return 0;
  });
}

void PDSysFontGetCIDSystemInfo(PDSysFont font, BXAtom* registry, BXAtom* ordering, int32_t* supplement) {
  edge([&] {
    // All three outputs are required, unlike the optional one of PDSysFontGetEncoding.
    require(font && checked(font).gvFont && registry && ordering && supplement);
    const CIDSystemInfo collection = collectionOf(*font);
    *registry = collection.registry;
    *ordering = collection.ordering;
    *supplement = collection.supplement;
  });
}

// `widths` must have room for 256 entries. The last parameter is ignored.
void PDSysFontGetWidthsEx(PDSysFont font, int16_t widths[256], const BXFixed*) {
  edge([&] {
    // Fonts with a character collection are refused, since 256 one-byte codes cannot describe
    // them. This includes CJK TrueType fonts, which get their collection from the script defaults.
    require(checked(font).gvFont && collectionOf(*font).registry == BXAtomNull, err::noFontWidths);
    require(widths);
    const int encoding = PDSysFontIsStandardLatin(*font) ? gv::predefinedHost : gv::predefinedOwn;
    // An empty span stands for the default design, so the stored vector is passed only when it
    // differs.
    const std::span<const float> design = font->dvIsDefault ? std::span<const float>() : font->designVector;
    // The matrix scales the em to 1000, so GetWidth returns PDF width units directly.
    const CGVFontInstance instance =
        GVNewFontInstance(font->gvFont, {glyphUnitsPerEm, 0, 0, glyphUnitsPerEm, 0, 0}, false,
                          GVEncodingNewFromPreDefEncoding(encoding), design);
    require(static_cast<bool>(instance), err::noFontWidths);
    for (int code = 0; code < 256; ++code) {
      const char byte = static_cast<char>(code);
      size_t length;
      // Adding 0.5 rounds to the nearest unit: 499.6 becomes 500. `length` is required by
      // GetGlyphID but not used.
      widths[code] = saturate<int16_t>(instance->GetWidth(instance->GetGlyphID({&byte, 1}, length)) + 0.5);
    }
  });
}

void PDSysFontGetWidths(PDSysFont font, int16_t widths[256]) { PDSysFontGetWidthsEx(font, widths, nullptr); }

// The caller owns the result and frees it with PDSysFontReleasePlatformData. It is null if the
// font has no `gvFont` or memory runs out. If there is no LOGFONT for the font, the record is
// returned with all its bytes zero.
PDSysFontPlatformData* PDSysFontAcquirePlatformData(PDSysFont font) {
  return edge([&]() -> PDSysFontPlatformData* {
    if (!checked(font).gvFont) return nullptr;
    const std::optional<LOGFONTA> description = gv::GetWinLOGFONT(*font->gvFont);
    auto* data = static_cast<PDSysFontPlatformData*>(BXcalloc(1, sizeof(PDSysFontPlatformData)));
    // The record holds a pointer to its own `logFont` member, so one free releases both, and a
    // copy of the record would still point into the original.
    if (data && description) *data = {sizeof *data, &data->logFont, {}, PDLogFontToHost(*description)};
    return data;
  });
}

void PDSysFontReleasePlatformData(PDSysFontPlatformData* data) { BXfree(data); }
