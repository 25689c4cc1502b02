/* Finds system fonts by the names that documents give them. */
#include <algorithm>

#include "content/fonts/font_source.h"
#include "content/fonts/system/list.h"
#include "fonts/matching/font_names.h"
#include "frame/bindings/gv.h"
#include "support/strings.h"

using namespace tovk;

namespace {

// Any other subtype, Type0 included, gives nullopt, which makes PDSysFontListFind try the kinds in
// its fixed order.
std::optional<PDSysFontKind> kindOfSubtype(BXAtom subtype) {
  switch (subtype) {
    case atoms::Type1: return PDSysFontKind::type1;
    case atoms::MMType1: return PDSysFontKind::multipleMaster;
    case atoms::TrueType: return PDSysFontKind::trueType;
    case atoms::DUZFont: return PDSysFontKind::composite;
    default: return std::nullopt;
  }
}

/* Removes the characters at the front of `text` that pass the test, and returns them. */
std::string_view takeWhile(std::string_view& text, bool (*test)(int)) {
  const std::string_view taken(text.begin(), std::ranges::find_if_not(text, test));
  text.remove_prefix(taken.size());
  return taken;
}

bool takeCharacter(std::string_view& text, char wanted) {
  const bool found = text.starts_with(wanted);
  // `found` counts as 1 or 0 here, so nothing is removed when the character is absent or the text
  // is empty.
  text.remove_prefix(found);
  return found;
}

/* Returns the base name of a multiple-master instance, such as "FontMM" for "FontMM_367_RG_585_NO_";
 * nullopt for any other name. */
std::optional<std::string_view> PDSysFontParseMMInstanceName(std::string_view name) {
  const size_t end = name.find('_');
  if (end == name.npos) return std::nullopt;
  std::string_view rest = name.substr(end + 1);
  // The first number must exist and have a digit other than 0, which rules out "Font_Bold" and
  // "Font_000_1".
  if (takeWhile(rest, BXisdigit).find_first_not_of('0') == rest.npos) return std::nullopt;
  if (takeCharacter(rest, '_')) {
    takeWhile(rest, BXisalpha);
    takeCharacter(rest, '_');
  }
  // A second number is required. "FontMM_367_RG_585_NO_" yields 367, RG and 585 and leaves "_NO_",
  // which passes the last test; "Font_367" fails here.
  if (takeWhile(rest, BXisdigit).empty()) return std::nullopt;
  if (!std::ranges::all_of(rest, [](char c) { return c == '_' || BXisalnum(c); })) return std::nullopt;
  return name.substr(0, end);
}

/* Removes a CMap name from the end of a font name: "Ryumin-Light-83pv-RKSJ-H" becomes "Ryumin-Light". */
std::string_view withoutCMapName(std::string_view name) {
  constexpr std::string_view words[] = {"Identity",  "90ms-RKSJ", "90pv-RKSJ", "83pv-RKSJ", "KSCms-UHC",
                                        "KSCpc-EUC", "GBK-EUC",   "GBpc-EUC",  "ETen-B5",   "B5pc"};
  constexpr size_t earliestStart = 3;
  for (std::string_view word : words) {
    const size_t start = name.find(word);
    // The minimum start also keeps `start - 1` within the name. The hyphen before the word ensures
    // that it is a separate part and not the tail of a longer word.
    if (start == name.npos || start < earliestStart || name[start - 1] != '-') continue;
    // A hyphen must follow as well, as in "-H" or "-V". In "Ryumin-Light-83pv-RKSJ-H" the word
    // starts at 13, and the last character before it that is no hyphen is at 11, so 12 characters
    // remain. Repeated hyphens before the word go too.
    if (name.substr(start + word.size()).starts_with('-'))
      return name.substr(0, name.find_last_not_of('-', start - 1) + 1);
  }
  return name;
}

// Reduces the document's name to the form used in the list, then looks it up. An "@" in front
// marks vertical writing and may stand before or after the subset tag: "ABCDEF+@Font" becomes
// "Font", vertical.
PDSysFontRec* findByAttributes(const PDEFontAttrs& attrs, uint32_t flags) {
  constexpr size_t tagLength = 7;
  std::string_view text = atomText(attrs.name);
  bool isVertical = takeCharacter(text, '@');
  if (text.size() > tagLength && text[tagLength - 1] == '+') text.remove_prefix(tagLength);
  isVertical |= takeCharacter(text, '@');
  // With this flag the writing mode of the attributes replaces what the "@" said; the character
  // has been removed from the name either way.
  if (flags & kPDSysFontMatchWritingMode) isVertical = attrs.wMode != 0;
  const auto kind = flags & kPDSysFontMatchFontType ? kindOfSubtype(attrs.type) : std::nullopt;

  const String name = PDFontNameStripSpaces(text);
  // The whole name goes first, so a font whose real name ends like a CMap name is still found.
  // `name` must outlive the loop, since both candidates are views of it.
  for (std::string_view candidate : {std::string_view(name), withoutCMapName(name)}) {
    const auto find = [&](std::string_view key) { return PDSysFontListFind(key, isVertical, kind); };
    // An instance is looked up by its base name first, because the coordinates in its name are not
    // part of the listed font's name.
    if (const auto base = PDSysFontParseMMInstanceName(candidate))
      if (PDSysFontRec* font = find(*base)) return font;
    if (PDSysFontRec* font = find(candidate)) return font;
  }
  return nullptr;
}

/* Returns the design coordinates of the multiple-master instance `name`; nullopt if the font layer does
 * not know it. */
std::optional<std::vector<float>> designOf(const PDSysFontRec& font, std::string_view name) {
  const CGVFontSet installed = sysFontContext();
  MMInstance instance = GVFindFontWithMMInstance(installed, name);
  if (!instance.font) instance.font = installed->FindFontSimple(name);
  if (!instance.font) return std::nullopt;
  // The name led to the listed font itself without coordinates, so the font's own design vector
  // applies.
  if (instance.font == font.gvFont && instance.designVector.empty())
    return std::vector<float>(font.designVector.begin(), font.designVector.end());
  return instance.designVector;
}

}  // namespace

PDSysFont PDFindSysFontEx(const PDEFontAttrs* attrs, uint32_t, uint32_t flags, BXFixed* designVector,
                          int32_t* designVectorLength) {
  return edge([&]() -> PDSysFont {
    const PDSysFont font = findByAttributes(required(attrs), flags);
    // Fonts of other kinds are returned with both outputs untouched.
    if (!font || font->fontKind != PDSysFontKind::multipleMaster) return font;
    // Without the coordinates a caller could not tell which instance is meant, so a
    // multiple-master font counts as not found.
    if (!designVector || !designVectorLength) return nullptr;
    const auto design = designOf(*font, atomText(attrs->name));
    if (!design) return nullptr;
    // The array must have room for all coordinates of the design: the length is only written, not
    // read.
    std::ranges::transform(*design, designVector, [](float value) { return BXFloatToFixed(value); });
    *designVectorLength = static_cast<int32_t>(design->size());
    return font;
  });
}

// Passes no room for coordinates, so it returns null when the name leads to a multiple-master
// font.
PDSysFont PDFindSysFont(const PDEFontAttrs* attrs, uint32_t attrsSize, uint32_t flags) {
  return PDFindSysFontEx(attrs, attrsSize, flags, nullptr, nullptr);
}

PDSysFont PDFindSysFontForPDEFont(PDEFont font, uint32_t flags) {
  return edge([&] {
    // A system font already tied to the PDEFont wins, whatever the flags ask for. The search by
    // name needs only the three attributes set below.
    if (const PDSysFont own = PDEFontFindSysFont(checked(font))) return own;
    const PDEFontAttrs attrs = {.name = font->name(), .type = font->subtype, .wMode = font->isVertical};
    return PDFindSysFont(&attrs, sizeof attrs, flags);
  });
}
