/* Converts a rich text style to CSS. Each helper returns the value of one CSS property, or nothing when
 * `style` and `base` agree on that property. */
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>

#include "interactive/rich_text/css.h"
#include "interactive/rich_text/runs.h"
#include "support/atoms.h"

namespace tovk {
namespace {

using Value = std::optional<String>;

/* Returns the name that `style` has under `key`; nothing when `base` has the same name. `usual` is assumed
 * when `base` lacks the key. */
Value changedName(BXCab style, BXCab base, const char* key, std::string_view usual) {
  const BXAtom inherited = RichTextCabGetAtom(base, key, atomFromText(usual));
  // A key that `style` lacks falls back to the inherited name, so it compares equal and nothing is
  // written.
  const BXAtom own = RichTextCabGetAtom(style, key, inherited);
  if (own == inherited || own == BXAtomNull) return std::nullopt;
  return String(atomText(own));
}

bool flag(BXCab style, const char* key) { return BXCabGetBool(style, key, false); }

BXAtom underlineOf(BXCab style) {
  // Clients may store a boolean or an atom. True stands for a plain underline, which makes both
  // forms comparable.
  return flag(style, runKey::underline) ? atomFromText("underline")
                                        : BXCabGetAtom(style, runKey::underline, BXAtomNull);
}

/* Returns the text-decoration value. Decorations add to the inherited ones, so the value begins with
 * "none" when an inherited decoration must be switched off. */
Value decoration(BXCab style, BXCab base) {
  // A missing underline key means that the underline of `base` goes on, while a stored null atom
  // means that there is none. Strikethrough has no such distinction: a missing flag counts as
  // false.
  const bool statesUnderline = BXCabKnown(style, runKey::underline);
  const BXAtom underline = underlineOf(statesUnderline ? style : base);
  const bool struck = flag(style, runKey::strikethrough);
  const bool baseStruck = flag(base, runKey::strikethrough);
  const bool resets = (underline == BXAtomNull && underlineOf(base) != BXAtomNull) || (!struck && baseStruck);

  String words;
  auto add = [&](std::string_view word) { words.append(words.empty() ? "" : " ").append(word); };
  // "none" clears underline and strikethrough together, so after it every decoration that the
  // style keeps has to be stated again. With both in `base` and only the underline in `style`, the
  // result is "none underline".
  if (resets) add("none");
  if (underline != BXAtomNull && (resets || underline != underlineOf(base))) add(atomText(underline));
  if (struck && (resets || !baseStruck)) add("line-through");
  if (words.empty() && !(statesUnderline && underline == BXAtomNull)) return std::nullopt;
  return words;
}

/* Returns the style's font size; 0 when it is not set, or equals that of `base`. */
double changedSize(BXCab style, BXCab base) {
  const double size = BXCabGetDouble(style, runKey::textSize, 0);
  // Infinity and NaN count as not set, since CSS has no number for them.
  return !std::isfinite(size) || size == BXCabGetDouble(base, runKey::textSize, 0) ? 0 : size;
}

String points(double size) {
  char digits[320]; /* the largest double has 309 digits */
  // The output has one decimal and does not depend on the locale: 12 gives "12.0pt".
  return String(digits, std::to_chars(digits, std::end(digits), size, std::chars_format::fixed, 1).ptr) +
         "pt";
}

Value size(BXCab style, BXCab base) {
  const double changed = changedSize(style, base);
  return changed == 0 ? Value() : points(changed);
}

Value alignment(BXCab style, BXCab base) { return changedName(style, base, runKey::alignment, "left"); }

Value verticalAlignment(BXCab style, BXCab base) {
  auto signOf = [](BXCab cabinet) -> std::string_view {
    // Superscript wins when a cabinet has both flags.
    if (flag(cabinet, runKey::superscript)) return "+";
    return flag(cabinet, runKey::subscript) ? "-" : "";
  };
  if (signOf(style) == signOf(base)) return std::nullopt;
  // The reader clears both flags on this word, which ends a direction inherited from `base`.
  if (signOf(style).empty()) return "baseline";
  // The shift is half of the changed size: 12 points give "+6.0pt". A size that is unset or
  // inherited gives "+0.0pt", where the sign alone carries the direction. The absolute value keeps
  // a negative size from adding a second sign.
  return String(signOf(style)) + points(std::abs(changedSize(style, base)) / 2);
}

Value color(BXCab style, BXCab base) {
  constexpr uint32_t black = 0;
  auto colorOf = [](BXCab cabinet) {
    return PackedColorFromColorCab(BXCabGetCab(cabinet, runKey::textColor), kPDDeviceRGB);
  };
  const auto own = colorOf(style);
  // A base without a color counts as black, so black text on such a base is not written. A style
  // without a readable color writes nothing.
  if (!own || *own == colorOf(base).value_or(black)) return std::nullopt;
  // %06X sets a minimum width, not a maximum, so the buffer has room for all eight digits of a
  // 32-bit value.
  char text[sizeof "#FFFFFFFF"];
  snprintf(text, sizeof text, "#%06X", *own);
  return text;
}

Value weight(BXCab style, BXCab base) {
  const int32_t inherited = RichTextCabGetInt(base, runKey::fontWeight, normalWeight);
  const int32_t own =
      RichTextCabGetInt(style, runKey::fontWeight, flag(style, runKey::bold) ? boldWeight : inherited);
  if (own == inherited) return std::nullopt;
  if (own == boldWeight) return "bold";
  // indexKey serves here merely to print a number: 300 gives "300".
  return own == normalWeight ? String("normal") : indexKey(own);
}

Value slant(BXCab style, BXCab base) {
  // An explicit font style takes precedence over the italic flag.
  if (flag(style, runKey::italic) && !BXCabKnown(style, runKey::fontStyle)) return "italic";
  return changedName(style, base, runKey::fontStyle, "normal");
}

Value families(BXCab style, BXCab base) {
  const BXCab own = BXCabGetCab(style, runKey::fontFamily);
  const BXCab inherited = BXCabGetCab(base, runKey::fontFamily);
  if (!own || (inherited && BXCabEqual(own, inherited))) return std::nullopt;
  String list;
  for (const String& key : keysOf(own)) {
    const std::string_view name = atomText(RichTextCabGetAtom(own, key.c_str(), BXAtomNull));
    if (name.empty()) continue;
    // These characters would split the name when the CSS is read back, so such a name is quoted:
    // Courier New becomes 'Courier New'. A name with an apostrophe needs double quotes, since the
    // apostrophe would end a single-quoted one.
    std::string_view quote = name.find_first_of(" ,;:\"") == name.npos ? "" : "'";
    if (name.find('\'') != name.npos) quote = "\"";
    list.append(list.empty() ? "" : ",").append(quote).append(name).append(quote);
  }
  return list;
}

Value stretch(BXCab style, BXCab base) {
  const Value name = changedName(style, base, runKey::fontStretch, "normal");
  // Clients can put other names in a cabinet. Those are dropped here, as readStretch would ignore
  // them anyway.
  const bool known = name && std::count(std::begin(stretchNames), std::end(stretchNames), *name) > 0;
  return known ? name : std::nullopt;
}

// The order of this table is the order of the declarations in the output.
constexpr struct {
  const char* name;
  Value (*value)(BXCab style, BXCab base);
} writers[] = {
    {"text-decoration", decoration},
    {"font-size", size},
    {"text-align", alignment},
    {"vertical-align", verticalAlignment},
    {"color", color},
    {"font-weight", weight},
    {"font-style", slant},
    {"font-family", families},
    {"font-stretch", stretch},
};

}  // namespace

String writeCSS(BXCab style, BXCab base) {
  String css;
  for (const auto& property : writers) {
    // A property is left out only when its helper returns nothing; an empty string still counts as
    // a value. When all helpers return nothing, the result is empty.
    if (const Value value = property.value(style, base))
      css.append(css.empty() ? "" : ";").append(property.name).append(":").append(*value);
  }
  return css;
}

}  // namespace tovk
