#include "fonts/matching/cjk_styles.h"

#include <algorithm>
#include <array>

#include "fonts/codes/collections.h"
#include "support/text/host_encodings.h"

namespace tovk {
namespace {

/* The words with which a CMap name begins when it is appended to a font name. */
constexpr std::string_view cmapWords[] = {"83pv", "90pv", "90ms", "RKSJ", "Ext",  "Add",  "KT7",
                                          "SJIS", "EUC",  "ETen", "B5PC", "GBPC", "Hojo", "KSC"};

/* Strips a trailing CMap name: "Ryumin-Light-83pv-RKSJ-H" gives "Ryumin-Light". */
std::string_view withoutCMapName(std::string_view name) {
  for (size_t dash = name.find('-'); dash != name.npos; dash = name.find('-', dash + 1)) {
    const std::string_view rest = name.substr(dash + 1);
    if (std::ranges::count(cmapWords, rest.substr(0, rest.find('-')))) return name.substr(0, dash);
  }
  return name;
}

String16 localNameOf(std::string_view name, const CJKCollection& collection) {
  if (name.starts_with('@')) name.remove_prefix(1);
  name = name.substr(0, std::min(name.find(','), name.find(" (")));
  String16 local = fromHostEncoding(FontScriptToHostEncoding(collection.script), name);
  std::erase(local, u' ');
  return local;
}

/* Returns the style of the record of `table` that matches `name`. If an unknown name ends in a weight
 * digit from 2 to 9, the name is tried again ending in 1, and the weight found is raised by the digit
 * minus 1. */
template <class Text, class Matches>
std::optional<PDFontPanose> PDFontNameTableLookup(std::span<const PDFontStyleRecord> table, Text name,
                                                  Matches matches) {
  const auto find = [&]() -> std::optional<PDFontPanose> {
    for (const PDFontStyleRecord& record : table)
      if (matches(record, name)) return record.style;
    return std::nullopt;
  };
  if (name.empty()) return std::nullopt;
  std::optional<PDFontPanose> style = find();
  if (style || name.back() < '2' || name.back() > '9') return style;
  const int heavier = name.back() - '1';
  name.back() = '1';
  if ((style = find())) style->weight = static_cast<uint8_t>(style->weight + heavier);
  return style;
}

/* The PANOSE values that fonts are ranked by, the most important first. */
std::array<uint8_t, 5> criteriaOf(const PDFontPanose& style) {
  return {style.familyClass, style.familySubclass, style.familyKind, style.serifStyle, style.weight};
}

bool PDFontStyleCompare(const PDFontStyleRecord& a, const PDFontStyleRecord& b) {
  const auto key = [](const PDFontStyleRecord& record) {
    return std::tuple(criteriaOf(record.style), record.style.proportion != panoseMonospaced,
                      !record.isCIDKeyed, record.name);
  };
  return key(a) < key(b);
}

/* Returns the best match by filtering the sorted records with one criterion after another; null if none
 * meets the first criterion. */
const PDFontStyleRecord* PDFontStyleRank(std::span<const PDFontStyleRecord> range,
                                         const PDFontPanose& wanted) {
  const auto pitchFits = [&](const PDFontStyleRecord& record) {
    const bool monospaced = record.style.proportion == panoseMonospaced;
    return wanted.proportion != (monospaced ? panoseProportional : panoseMonospaced);
  };
  const auto criteria = criteriaOf(wanted);
  for (size_t k = 0; k < criteria.size(); ++k) {
    const auto equal = [&](const PDFontStyleRecord& record) {
      return criteriaOf(record.style)[k] == criteria[k];
    };
    const auto first = std::find_if(range.begin(), range.end(),
                                    [&](const auto& record) { return equal(record) && pitchFits(record); });
    if (first == range.end()) return k == 0 ? nullptr : range.data();
    range = {first, std::find_if_not(first, range.end(), equal)};
  }
  return range.data();
}

/* Returns the ordinary text style (not decorative or brush) that is nearest to `wanted`. Used when no font
 * matches `wanted` itself. */
PDFontPanose relaxed(const PDFontPanose& wanted) {
  constexpr uint8_t decorativeKind = 4, scriptSerifSubclass = 8;
  const bool rounded = wanted.serifStyle == roundedPanose.serifStyle;
  PDFontPanose style = serifPanose;
  if (wanted.familyKind == decorativeKind) {
    style = rounded                                           ? roundedPanose
            : wanted.serifStyle == sansSerifPanose.serifStyle ? sansSerifPanose
                                                              : style;
  } else if (wanted.familyClass == brushPanose.familyClass) {
    style.familySubclass = scriptSerifSubclass;
    if (rounded) style = roundedPanose;
  } else if (wanted.familyClass == sansSerifPanose.familyClass) {
    style = {.familyClass = wanted.familyClass, .familyKind = wanted.familyKind};
  }
  style.weight = wanted.weight;
  style.proportion = wanted.proportion;
  return style;
}

}  // namespace

std::optional<PDFontPanose> PDFontGetCJKStyle(std::string_view name, BXAtom collection) {
  const CJKCollection* known = findCJKCollection(collection);
  if (!known) return std::nullopt;
  const auto table = CJKCollectionFontList(collection);
  const auto byName = [](const PDFontStyleRecord& record, std::string_view text) {
    return record.name == text;
  };
  const auto byLocalName = [](const PDFontStyleRecord& record, std::u16string_view text) {
    return record.localName == text || std::ranges::equal(record.name, text);
  };
  const auto style = PDFontNameTableLookup(table, String(withoutCMapName(name)), byName);
  return style ? style : PDFontNameTableLookup(table, localNameOf(name, *known), byLocalName);
}

const PDFontStyleRecord* closestCJKStyle(std::span<PDFontStyleRecord> installed, PDFontPanose wanted) {
  if (installed.empty()) return nullptr;
  std::sort(installed.begin(), installed.end(), PDFontStyleCompare);
  if (wanted.weight == 0) wanted.weight = serifPanose.weight;
  if (const PDFontStyleRecord* found = PDFontStyleRank(installed, wanted)) return found;
  wanted = relaxed(wanted);
  if (const PDFontStyleRecord* found = PDFontStyleRank(installed, wanted)) return found;
  wanted.familyKind = serifPanose.familyKind;
  if (wanted.serifStyle != serifPanose.serifStyle) wanted.serifStyle = sansSerifPanose.serifStyle;
  wanted.proportion = 0;
  const PDFontStyleRecord* found = PDFontStyleRank(installed, wanted);
  return found ? found : installed.data();
}

}  // namespace tovk
