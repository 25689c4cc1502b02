#include "fonts/matching/name_parser.h"

#include <algorithm>
#include <span>

#include "fonts/matching/font_names.h"
#include "fonts/records/font.h"
#include "support/strings.h"

namespace tovk {
namespace {

struct Abbreviation {
  std::string_view word, shortForm;
};

/* Order matters in all these tables: a word must precede any word that is a substring of it. */
constexpr Abbreviation styleAbbreviations[] = {
    {"Bold", "Bd"},       {"Book", "Bk"},      {"Demi", "Dm"},     {"Nord", "Nd"},     {"Semi", "Sm"},
    {"Thin", "Th"},       {"Black", "Blk"},    {"Extra", "X"},     {"Heavy", "Hv"},    {"Light", "Lt"},
    {"Roman", "Rm"},      {"Super", "Su"},     {"Swash", "Sw"},    {"Ultra", "Ult"},   {"Expert", "Exp"},
    {"Italic", "It"},     {"Kursiv", "Ks"},    {"Medium", "Md"},   {"Narrow", "Nr"},   {"Poster", "Po"},
    {"Script", "Scr"},    {"Shaded", "Sh"},    {"Shadow", "Sh"},   {"Compact", "Ct"},  {"Display", "DS"},
    {"Oblique", "Obl"},   {"Outline", "Ou"},   {"Regular", "Rg"},  {"Rounded", "Rd"},  {"Slanted", "Sl"},
    {"Sloped", "Sl"},     {"Titling", "Ti"},   {"Upright", "Up"},  {"Extended", "Ex"}, {"Inclined", "Ic"},
    {"Alternate", "Alt"}, {"Condensed", "Cn"}, {"Oldstyle", "OS"}, {"Oldstyle", "Os"}, {"Ornaments", "Or"},
    {"Compressed", "Cm"}, {"Smallcaps", "SC"}};

constexpr Abbreviation foundries[] = {
    {"Zemra", "Z"},         {"Agfa", "AT"},     {"Berthold", "BE"}, {"Bitstream", "BT"},
    {"Compugraphic", "CG"}, {"ClubType", "CT"}, {"FontFont", "FF"}, {"ITC", "ITC"},
    {"ITC", "Itc"},         {"Linotype", "L"},  {"Linotype", "LH"}, {"LetterPerfect", "LP"},
    {"Monotype", "MT"},     {"Stempel", "__"},  {"European", "E"},  {"CentralEuropean", "CE"}};

/* Trailing words that are not part of a family name. Trailing numbers are dropped too. */
constexpr Abbreviation trailingWords[] = {
    {"alternate", "Alt"}, {"expert", "Exp"},  {"multimaster", "MM"}, {"monospace", "Mono"},
    {"regular", "Reg"},   {"number", "No"},   {"number", "Nr"},      {"thousand", "000"},
    {"hundred", "00"},    {"ninety", "90"},   {"eighty", "80"},      {"seventy", "70"},
    {"sixty", "60"},      {"fifty", "50"},    {"forty", "40"},       {"thirty", "30"},
    {"twenty", "20"},     {"nineteen", "19"}, {"eighteen", "18"},    {"seventeen", "17"},
    {"sixteen", "16"},    {"fifteen", "15"},  {"fourteen", "14"},    {"thirteen", "13"},
    {"twelve", "12"},     {"eleven", "11"},   {"ten", "10"},         {"nine", "9"},
    {"eight", "8"},       {"seven", "7"},     {"six", "6"},          {"five", "5"},
    {"four", "4"},        {"three", "3"},     {"two", "2"},          {"one", "1"},
    {"zero", "0"}};

struct Word {
  std::string_view text;
  int value;
};

constexpr int normalWidth = 5, regularWeight = 400;

constexpr Word widthWords[] = {{"ultracompressed", 1}, {"extracompressed", 1}, {"semicompressed", 3},
                               {"compressed", 2},      {"ultracondensed", 1},  {"extracondensed", 2},
                               {"semicondensed", 4},   {"condensed", 3},       {"cond", 3},
                               {"compact", 4},         {"narrow", 4},          {"semiexpanded", 6},
                               {"extraexpanded", 8},   {"ultraexpanded", 9},   {"expanded", 7},
                               {"semiextended", 6},    {"extraextended", 8},   {"ultraextended", 9},
                               {"extended", 7}};

constexpr Word weightWords[] = {
    {"thin", 100},   {"extralight", 200}, {"ultralight", 200}, {"semilight", 200}, {"demilight", 200},
    {"medium", 500}, {"semibold", 600},   {"demibold", 600},   {"extrabold", 800}, {"ultrabold", 800},
    {"super", 800},  {"extrablack", 900}, {"ultrablack", 900}, {"poster", 900},    {"heavy", 900},
    {"nord", 900},   {"light", 300},      {"demi", 600},       {"bold", 700},      {"ultra", 800},
    {"black", 900}};

constexpr Word styleWords[] = {
    {"Inclined", nameSlanted},    {"Slanted", nameSlanted},     {"Sloped", nameSlanted},
    {"Oblique", nameOblique},     {"Italic", nameItalic},       {"Roman", nameRoman | nameSerif},
    {"Swash", nameSwash},         {"Expert", nameExpert},       {"Monospace", nameMonospace},
    {"Outlined", nameOutline},    {"Pi", nameSymbol},           {"Symbol", nameSymbol},
    {"Dingbats", nameSymbol},     {"Kursiv", nameScript},       {"Script", nameScript},
    {"Smallcaps", nameSmallCaps}, {"Oldstyle", nameOldStyle},   {"OldStyle", nameOldStyle},
    {"Oldestyle", nameOldStyle},  {"OldeStyle", nameOldStyle},  {"Shaded", nameShadow},
    {"Shadow", nameShadow},       {"Sansserif", nameSansSerif}, {"Sanserif", nameSansSerif},
    {"Sans", nameSansSerif},      {"Serif", nameSerif},         {"Mono", nameMonospace},
    {"Outline", nameOutline}};

/* Returns `name` without punctuation, and with style abbreviations written out. */
String normalized(std::string_view name) {
  String text(name);
  std::erase_if(text, [](char c) { return std::string_view(".,_- ").find(c) != std::string_view::npos; });
  for (const auto& [word, shortForm] : styleAbbreviations) {
    const size_t at = text.find(shortForm);
    if (at != text.npos && !isLower(text[at + shortForm.size()])) text.replace(at, shortForm.size(), word);
  }
  return text;
}

/* Removes the first of `words` that occurs in `name`, ignoring case, and returns its value; else returns
 * `otherwise`. */
int takeFirstWord(String& name, std::span<const Word> words, int otherwise) {
  String lowerCase = name;
  for (char& c : lowerCase) c = static_cast<char>(BXtolower(c));
  for (const Word& word : words) {
    if (const size_t at = lowerCase.find(word.text); at != lowerCase.npos) {
      name.erase(at, word.text.size());
      return word.value;
    }
  }
  return otherwise;
}

uint32_t takeStyles(String& name) {
  uint32_t styles = 0;
  for (const Word& word : styleWords) {
    if (const size_t at = name.find(word.text); at != name.npos) {
      name.erase(at, word.text.size());
      styles |= static_cast<uint32_t>(word.value);
    }
  }
  return styles;
}

/* Splits `name` into words: puts a space before the first and the last character of each run of characters
 * that `inClass` accepts. With isUpper, "PSMono" gives "PS Mono". */
String splitWords(std::string_view name, bool (*inClass)(int)) {
  String split(name.substr(0, 1));
  for (size_t i = 1; i < name.size(); ++i) {
    const bool endsRun = i + 1 < name.size() && !inClass(name[i + 1]);
    const bool startsWord = inClass(name[i]) && (!inClass(name[i - 1]) || endsRun);
    if (startsWord) split += ' ';
    split += name[i];
    /* Copy the next character too, so that no word is a single character. */
    if (startsWord && i + 1 < name.size()) split += name[++i];
  }
  return split;
}

bool isListed(std::string_view word, std::span<const Abbreviation> table) {
  return std::ranges::any_of(table, [&](const Abbreviation& row) {
    return word == row.shortForm || equalsIgnoringCase(word, row.word);
  });
}

String familyOf(std::string_view name) {
  String family =
      splitWords(splitWords(normalized(name.substr(0, name.find_first_of(",_-"))), isUpper), BXisdigit);
  const std::string_view first = std::string_view(family).substr(0, family.find(' '));
  const auto* foundry = std::ranges::find(foundries, first, &Abbreviation::shortForm);
  if (foundry != std::end(foundries)) family.replace(0, first.size(), foundry->word);
  return family;
}

String shortFamilyOf(std::string_view family) {
  if (const size_t space = family.find(' ');
      space != family.npos && isListed(family.substr(0, space), foundries))
    family.remove_prefix(space + 1);
  const auto cutLastWordIf = [&](auto&& test) {
    const size_t space = family.rfind(' ');
    if (space == family.npos || !test(family.substr(space + 1))) return false;
    family = family.substr(0, space);
    return true;
  };
  cutLastWordIf([](std::string_view word) { return isListed(word, foundries); });
  const auto isTrailing = [](std::string_view word) {
    return isListed(word, trailingWords) || std::ranges::all_of(word, BXisdigit);
  };
  while (cutLastWordIf(isTrailing)) continue;
  return String(family);
}

}  // namespace

ParsedFontName FontNameParse(std::string_view name) {
  name = withoutSubsetTag(name);
  String rest = normalized(name);
  ParsedFontName parsed;
  parsed.width = takeFirstWord(rest, widthWords, normalWidth);
  parsed.weight = takeFirstWord(rest, weightWords, regularWeight);
  parsed.styles = takeStyles(rest);
  parsed.family = familyOf(name);
  parsed.shortFamily = shortFamilyOf(parsed.family);
  return parsed;
}

std::optional<std::string_view> FontNameHasSubsetTag(std::string_view name) {
  constexpr size_t letters = 6;
  const bool isTagged = name.size() > letters && (name[letters] == '+' || name[letters] == '-') &&
                        std::ranges::all_of(name.substr(0, letters), isUpper);
  return isTagged ? std::optional(name.substr(letters + 1)) : std::nullopt;
}

}  // namespace tovk
