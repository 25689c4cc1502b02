/*
 * Builds one record of metrics per font, from its descriptor or from a standard font's row, and
 * caches it in the font. PDFontAcquireDescInfo reads the descriptor and its FD dictionaries on
 * first use and repairs the numbers before storing them. PDFontFillMetrics then picks the whole
 * font's metrics or those of one glyph class, and the flag, style and client queries go through
 * it. PDFontSetMetrics writes flags and numbers to the descriptor and to any cached record, so
 * that they need no reread.
 */
#include "fonts/records/metrics.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "document/preferences.h"
#include "fonts/matching/cjk_styles.h"
#include "fonts/records/problems.h"
#include "fonts/records/standard_fonts.h"
#include "objects/accessors.h"
#include "objects/entries.h"
#include "objects/type_tests.h"
#include "support/geometry/fixed.h"
#include "support/limits.h"

namespace tovk {
namespace {

// PDFontGetMetrics and PDFontSetMetrics work with a byte count from the caller, so the layout must
// not change unnoticed.
static_assert(sizeof(PDFontMetrics) == 52);

constexpr uint16_t preferSansSerif = 1, preferSerif = 2;
constexpr double usualBaseline = 0.88; /* distance from the top of a CJK em square to the baseline, in ems */

struct NumberEntry {
  BXAtom key;
  int16_t PDFontMetrics::* field;
  bool required = false;
};
// Used in both directions: PDFontReadDescriptor reads these keys and PDFontSetMetrics writes them,
// so a new row affects both.
constexpr NumberEntry numberEntries[] = {{atoms::Ascent, &PDFontMetrics::ascent, true},
                                         {atoms::CapHeight, &PDFontMetrics::capHeight, true},
                                         {atoms::Descent, &PDFontMetrics::descent, true},
                                         {atoms::ItalicAngle, &PDFontMetrics::italicAngle, true},
                                         {atoms::StemV, &PDFontMetrics::stemV, true},
                                         {atoms::AvgWidth, &PDFontMetrics::avgWidth},
                                         {atoms::Leading, &PDFontMetrics::leading},
                                         {atoms::MaxWidth, &PDFontMetrics::maxWidth},
                                         {atoms::MissingWidth, &PDFontMetrics::missingWidth},
                                         {atoms::StemH, &PDFontMetrics::stemH},
                                         {atoms::XHeight, &PDFontMetrics::xHeight}};

/* If `complete` is true, raises badFont when an entry that the PDF standard requires is missing. */
PDFontMetrics PDFontReadDescriptor(KelObj descriptor, bool complete) {
  PDFontMetrics metrics = {};
  const auto wanted = [&](BXAtom key, bool required) {
    const bool known = KelDictKnown(descriptor, key);
    require(known || !(complete && required), err::badFont);
    return known;
  };
  if (wanted(atoms::Flags, true))
    metrics.flags = static_cast<uint32_t>(KelInteger64Value(KelDictGet(descriptor, atoms::Flags)));
  if (wanted(atoms::FontBBox, true)) {
    const KelObj box = KelDictGet(descriptor, atoms::FontBBox);
    const auto edgeAt = [&](int32_t index) { return KelNumberToFixedClamped(KelArrayGet(box, index)); };
    // The array runs left, bottom, right, top, but the struct left, top, right, bottom: [-10 -200
    // 1000 900] gives top 900 and bottom -200.
    metrics.fontBBox = {edgeAt(0), edgeAt(3), edgeAt(2), edgeAt(1)};
  }
  // Halves round away from zero and large numbers are pinned to 16 bits: -12.5 becomes -13, and
  // 70000 becomes 32767.
  for (const NumberEntry& entry : numberEntries)
    if (wanted(entry.key, entry.required))
      metrics.*entry.field = saturate<int16_t>(std::round(KelFloatValue(KelDictGet(descriptor, entry.key))));
  // A missing or short string leaves zeros, which make completePanose derive the values.
  const std::string_view panose = stringBytes(entryOf(entryOf(descriptor, atoms::Style), atoms::Panose));
  if (panose.size() >= sizeof metrics.panose)
    std::memcpy(&metrics.panose, panose.data(), sizeof metrics.panose);
  return metrics;
}

void applySerifPreference(PDFontMetrics& metrics) {
  if (preferences().serifPreference == preferSansSerif) metrics.flags &= ~uint32_t{kPDFontSerif};
  if (preferences().serifPreference == preferSerif) metrics.flags |= kPDFontSerif;
}

// An all-zero box is replaced silently, any other box without positive width and height is also
// reported. The new box is in thousandths of an em, and a zero descent is set to its bottom edge.
void repairBox(PDFont font, PDFontMetrics& metrics) {
  BXFixedRect& box = metrics.fontBBox;
  if (box.left < box.right && box.top > box.bottom) return;
  if (box.left || box.top || box.right || box.bottom) PDFontReportError(font, err::badFontBBox);
  box = {-500 * fixedOne, 1500 * fixedOne, 1500 * fixedOne, -800 * fixedOne};
  if (metrics.descent == 0) metrics.descent = -800;
}

/* If the descriptor has no usable PANOSE values, derives them from the name of the font or from its flags. */
void completePanose(PDFont font, PDFontMetrics& metrics) {
  PDFontPanose& panose = metrics.panose;
  if (panose.familyKind != 0 && (panose.familyClass != 0 || panose.familySubclass != 0)) return;
  if (const auto known = PDFontGetCJKStyle(font->name(), font->cidSystemInfo)) {
    panose = *known;
    return;
  }
  // Must be read before the assignment below overwrites it. A rounded style survives unless the
  // serif flag is set.
  const bool rounded = panose.serifStyle == roundedPanose.serifStyle;
  panose = metrics.flags & kPDFontSerif ? serifPanose : rounded ? roundedPanose : sansSerifPanose;
  panose.proportion = metrics.flags & kPDFontFixedPitch ? panoseMonospaced : panoseProportional;
}

// The order matters: the flag word is settled before bits are added to it, the serif bit before
// completePanose reads it, and ascent and descent before cidShift is computed from them.
void PDFontSanitizeMetrics(PDFont font, PDFontMetrics& metrics) {
  const auto within = [](int16_t& value, int16_t low, int16_t high, int16_t otherwise) {
    if (value < low || value > high) value = otherwise;
  };
  within(metrics.stemV, 1, 4000, 100);
  within(metrics.stemH, 0, 4000, 0);
  within(metrics.capHeight, 1, 4000, 900);
  within(metrics.xHeight, 0, 4000, 0);
  within(metrics.ascent, 1, 4000, 1000);
  within(metrics.descent, -4000, 1000, -4000);
  within(metrics.leading, 0, 2000, 0);
  // The default keeps the direction of the slant: -120 becomes -13, and 200 becomes 13.
  within(metrics.italicAngle, -90, 90, metrics.italicAngle < 0 ? -13 : 13);
  if (!(metrics.flags & (kPDFontSymbolic | kPDFontNonsymbolic))) {
    metrics.flags = kPDFontSerif | kPDFontNonsymbolic;
    PDFontReportError(font, err::badFontFlags);
  }
  repairBox(font, metrics);
  if (metrics.italicAngle != 0) metrics.flags |= kPDFontItalic;
  applySerifPreference(metrics);
  // The shift is zero when the baseline lies at 0.88 of the height, as with ascent 880 and descent
  // -120. Ascent 1000 and descent -200 give 1000 - 0.88 * 1200 = -56.
  if (font->subtype == atoms::CIDFontType2 && !PDFontCheckEmbedded(font))
    metrics.cidShift = saturate<int16_t>(
        std::floor(metrics.ascent - usualBaseline * (metrics.ascent - metrics.descent) + 0.5));
  if (font->isCIDFont()) completePanose(font, metrics);
}

// These numbers do not pass through PDFontSanitizeMetrics, so the zero ascent of Symbol stays
// zero.
std::unique_ptr<PDFontDescInfo> PDBase14DescInfoNew(std::string_view name) {
  const StandardFont* font = PDBase14ResourceRow(name);
  require(font != nullptr, err::badFont);
  auto info = std::make_unique<PDFontDescInfo>();
  info->metrics = metricsOf(*font);
  applySerifPreference(info->metrics);
  return info;
}

std::unique_ptr<PDFontDescInfo> readDescInfo(PDFont font, KelObj descriptor) {
  auto info = std::make_unique<PDFontDescInfo>();
  info->metrics = PDFontReadDescriptor(descriptor, true);
  // The lambda captures nothing, so that it converts to a plain callback, and the record arrives
  // through `target`. A class may lack required entries, hence false. The result turns false once
  // the map is full, which bounds its size.
  const KelObjEnumProc readClass = [](KelObj key, KelObj value, void* target) -> BXBool {
    auto& classes = static_cast<PDFontDescInfo*>(target)->fdMetrics;
    if (!isNull(value)) classes[KelNameValue(key)] = PDFontReadDescriptor(value, false);
    return classes.size() < limits::glyphClasses;
  };
  if (const KelObj classes = dictOf(descriptor, atoms::FD); isDict(classes))
    KelObjEnum(classes, readClass, info.get());
  PDFontSanitizeMetrics(font, info->metrics);
  for (auto& [key, metrics] : info->fdMetrics) PDFontSanitizeMetrics(font, metrics);
  return info;
}

}  // namespace

// Without a descriptor the font's own name must be a standard one, while a damaged descriptor
// gives Helvetica whatever the name. The Helvetica record is cached too, so the damaged descriptor
// is not read again.
const PDFontDescInfo& PDFontAcquireDescInfo(PDFont font) {
  if (font->descInfo) return *font->descInfo;
  const KelObj descriptor = entryOf(font->fontDict, atoms::FontDescriptor);
  if (isNull(descriptor))
    font->descInfo = PDBase14DescInfoNew(font->name());
  else if (unlessDamaged([&] { font->descInfo = readDescInfo(font, descriptor); }))
    font->descInfo = PDBase14DescInfoNew("Helvetica");
  return *font->descInfo;
}

// Returns a copy. A key that FD lacks gives the metrics of the whole font.
PDFontMetrics PDFontFillMetrics(PDFont font, BXAtom key) {
  const PDFontDescInfo& info = PDFontAcquireDescInfo(&font->glyphFont());
  const auto found = info.fdMetrics.find(key);
  const bool ofClass =
      font->glyphFont().isCIDFont() && key != atoms::Default && found != info.fdMetrics.end();
  return ofClass ? found->second : info.metrics;
}

uint32_t PDFontGetDescFlags(PDFont font) { return font->isType0() ? 0 : PDFontFillMetrics(font).flags; }

// One equal value, subclass or serif style, is enough to resemble a model. Rounded is tested first
// and so wins over sans serif; a font that matches neither counts as serif.
CJKStyleClass PDFontGetCJKStyleClass(PDFont type0Font) {
  const PDFontPanose panose = PDFontFillMetrics(PDFontGetDescendant(type0Font, 0)).panose;
  const auto resembles = [&](const PDFontPanose& style) {
    return panose.familySubclass == style.familySubclass || panose.serifStyle == style.serifStyle;
  };
  if (resembles(roundedPanose)) return CJKStyleClass::rounded;
  const bool sans = resembles(sansSerifPanose) || panose.familyClass == sansSerifPanose.familyClass;
  return sans ? CJKStyleClass::sansSerif : CJKStyleClass::serif;
}

// A new dictionary holds only Type, so reading it as a complete descriptor raises badFont until
// the required entries are added.
KelObj PDFontDescriptorEnsure(PDFont font) {
  KelObj descriptor = KelDictGet(font->fontDict, atoms::FontDescriptor);
  if (!isNull(descriptor)) return descriptor;
  const KelDoc doc = KelObjGetDoc(font->fontDict);
  descriptor = KelNewDict(doc, true, 0);
  putName(descriptor, atoms::Type, atoms::FontDescriptor);
  KelDictPut(font->fontDict, atoms::FontDescriptor, descriptor);
  return descriptor;
}

}  // namespace tovk

using namespace tovk;

// `size` is the caller's size of the struct: a smaller one gets the leading bytes, and with 60 the
// last 8 bytes stay zero. Clearing comes before the lookup, so the buffer holds zeros if that
// raises.
void PDFontGetMetrics(PDFont font, PDFontMetrics* metrics, size_t size) {
  edge([&] {
    require(metrics != nullptr);
    std::memset(metrics, 0, size);
    const PDFontMetrics found = PDFontFillMetrics(&checked(font));
    std::memcpy(metrics, &found, std::min(size, sizeof found));
  });
}

void PDFontSetMetrics(PDFont font, const PDFontMetrics* metrics, size_t size) {
  edge([&] {
    require(metrics && size >= sizeof *metrics && !checked(font).isType3());
    PDFontRec& target = font->glyphFont();
    const KelObj descriptor = PDFontDescriptorEnsure(&target);
    const KelDoc doc = KelObjGetDoc(descriptor);
    /* A descriptor without these two is invalid, and PDFontAcquireDescInfo would ignore the numbers in it. */
    if (!KelDictKnown(descriptor, atoms::FontName))
      putName(descriptor, atoms::FontName, atomFromText(target.name()));
    // A box that is already there is kept; the caller's box counts only when the descriptor has
    // none.
    if (!KelDictKnown(descriptor, atoms::FontBBox))
      KelDictPutRect(doc, descriptor, atoms::FontBBox, &metrics->fontBBox);
    putInteger(descriptor, atoms::Flags, static_cast<int32_t>(metrics->flags));
    // Without this, PDFontAcquireDescInfo would go on returning the old flags from the cache.
    if (target.descInfo) target.descInfo->metrics.flags = metrics->flags;
    for (const NumberEntry& entry : numberEntries) {
      putInteger(descriptor, entry.key, metrics->*entry.field);
      if (target.descInfo) target.descInfo->metrics.*entry.field = metrics->*entry.field;
    }
  });
}
