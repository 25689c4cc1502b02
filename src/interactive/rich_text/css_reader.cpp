/* Reads the CSS declarations of rich text into a style cabinet. Properties and values that are not known are
 * skipped, as CSS asks. */
#include <algorithm>
#include <charconv>
#include <span>

#include "interactive/rich_text/css.h"
#include "interactive/rich_text/runs.h"
#include "support/atoms.h"
#include "support/limits.h"
#include "support/numbers.h"
#include "support/strings.h"

namespace tovk {
namespace {

using Text = std::string_view;

bool isQuote(char c) { return c == '"' || c == '\''; }
bool isOneOf(Text word, std::span<const Text> words) {
  return std::find(words.begin(), words.end(), word) != words.end();
}

Text trimmed(Text text) {
  while (text.starts_with(' ')) text.remove_prefix(1);
  while (text.ends_with(' ')) text.remove_suffix(1);
  return text;
}

/* The trimmed pieces between separators that stand outside quotes. */
Vector<Text> split(Text text, char separator) {
  // The pieces are views into `text`, which must outlive them.
  Vector<Text> pieces;
  size_t start = 0;
  char openQuote = 0;
  // The loop goes one step past the end to store the last piece, and the end test comes first so
  // that text[i] is not read there. Adjacent separators give no piece: "a,,b" has two. A stretch
  // of spaces between commas does give an empty one.
  for (size_t i = 0; i <= text.size(); ++i) {
    if (i == text.size() || (!openQuote && text[i] == separator)) {
      if (i > start) pieces.push_back(trimmed(text.substr(start, i - start)));
      start = i + 1;
    } else if (text[i] == openQuote) {
      // Only the character that opened a quotation closes it, so an apostrophe inside double
      // quotes is plain text.
      openQuote = 0;
    } else if (!openQuote && isQuote(text[i])) {
      openQuote = text[i];
    }
  }
  return pieces;
}

void putWord(BXCab style, const char* key, Text word) { BXCabPutAtom(style, key, atomFromText(word)); }

void readAlignment(BXCab style, Text value) {
  constexpr Text alignments[] = {"left", "right", "center", "justify"};
  if (isOneOf(value, alignments)) putWord(style, runKey::alignment, value);
}

void readDecoration(BXCab style, Text value) {
  // "double word" arrives as two words. The first stores "double"; the second sees it in
  // `previous` and overwrites the entry with "double word".
  Text previous;
  for (Text word : split(value, ' ')) {
    if (word == "word" && previous == "double") {
      putWord(style, runKey::underline, "double word");
    } else if (word == "underline" || word == "double" || word == "word") {
      putWord(style, runKey::underline, word);
    } else if (word == "line-through") {
      BXCabPutBool(style, runKey::strikethrough, true);
    } else if (word == "none") {
      // The null atom is stored instead of removing the key, because the writer tells a style that
      // states no underline from one that says nothing about it. Words apply from left to right,
      // so "none underline" first clears what was inherited and then sets the underline.
      BXCabPutAtom(style, runKey::underline, BXAtomNull);
      BXCabPutBool(style, runKey::strikethrough, false);
    }
    previous = word;
  }
}

/* "#RRGGBB", or "#RGB" with each digit doubled. */
std::optional<uint32_t> hexColor(Text value) {
  uint32_t packed = 0;
  uint32_t doubled = 0;
  size_t digits = 0;
  // Characters that are not hexadecimal digits, such as the leading "#", are skipped. Both
  // readings are built side by side and the digit count picks one: "#1AF" gives 0x1AF in `packed`
  // and 0x11AAFF in `doubled`, and its three digits select the latter.
  for (const char& c : value) {
    uint32_t digit;
    if (std::from_chars(&c, &c + 1, digit, 16).ec != std::errc()) continue;
    packed = packed << 4 | digit;
    doubled = doubled << 8 | digit << 4 | digit;
    ++digits;
  }
  if (digits == 0) return std::nullopt;
  return digits == 3 ? doubled : packed;
}

/* "rgb(255, 0, 50%)" */
std::optional<uint32_t> rgbColor(Text value) {
  const size_t open = value.find('(');
  // The closing parenthesis stays in the last piece. The percent sign is searched for anywhere in
  // a piece, so "50%)" still counts as a percentage.
  const Vector<Text> numbers = open == Text::npos ? Vector<Text>() : split(value.substr(open + 1), ',');
  if (numbers.size() < 3) return std::nullopt;
  uint32_t packed = 0;
  for (Text number : std::span(numbers).first(3)) {
    const double scale = number.find('%') == Text::npos ? 1 : 255.0 / 100;
    // Clamping before the cast keeps each component within its eight bits, so 300 becomes 255 and
    // cannot spill into its neighbor. Adding 0.5 rounds to the nearest integer: 20% becomes 51.
    packed = packed << 8 | static_cast<uint32_t>(std::clamp(BXatofChecked(number) * scale, 0.0, 255.0) + 0.5);
  }
  return packed;
}

void readColor(BXCab style, Text value) {
  std::optional<uint32_t> packed;
  if (value.starts_with('#')) packed = hexColor(value);
  if (value.starts_with("rgb")) packed = rgbColor(value);
  // A value that cannot be read, such as a color name, leaves the inherited color in place.
  if (packed) BXCabPutCab(style, runKey::textColor, ColorCabFromPackedColor(*packed, kPDDeviceRGB).release());
}

/* Keeps only the direction (superscript or subscript), not the amount. The sign of a zero counts too,
 * since css_writer.cpp emits "+0.0pt" when it has no font size. */
void readVerticalAlignment(BXCab style, Text value) {
  const bool isUnsigned = !value.empty() && (BXisdigit(value[0]) || value[0] == '.');
  const bool raised = value == "super" || value.starts_with('+') || (isUnsigned && BXatofChecked(value) > 0);
  const bool lowered = value == "sub" || value.starts_with('-');
  // An unknown word must return before the removals below, or it would wipe out the inherited
  // direction. "0pt" and "baseline" do pass, and clear both flags.
  if (!raised && !lowered && !isUnsigned && value != "baseline") return;
  // The style began as a copy of its parent's, so both flags go first. Otherwise a subscript
  // inside a superscript would carry both.
  BXCabRemove(style, runKey::superscript);
  BXCabRemove(style, runKey::subscript);
  if (raised || lowered) BXCabPutBool(style, raised ? runKey::superscript : runKey::subscript, true);
}

/* Appends comma-separated font families. The list's length is limited, because every run of text copies
 * it. */
void appendFamilies(BXCab families, Text names) {
  for (Text name : split(names, ',')) {
    // The length test keeps a lone quote character from serving as both the opening and the
    // closing one.
    if (name.size() >= 2 && isQuote(name.front()) && name.back() == name.front())
      name = name.substr(1, name.size() - 2);
    if (BXCabNumEntries(families) < limits::nesting) putWord(families, nextKey(families).c_str(), name);
  }
}

void putFamilies(BXCab style, CabHolder families) {
  // An empty list is not stored. The key is removed instead, which also drops the families copied
  // from the parent.
  if (BXCabNumEntries(families.get()) == 0)
    BXCabRemove(style, runKey::fontFamily);
  else
    BXCabPutCab(style, runKey::fontFamily, families.release());
}

void readFamilies(BXCab style, Text value) {
  CabHolder families(BXCabNew());
  appendFamilies(families.get(), value);
  putFamilies(style, std::move(families));
}

void readSize(BXCab style, Text value) { BXCabPutDouble(style, runKey::textSize, BXatofChecked(value)); }

void readWeight(BXCab style, Text value) {
  // Only the first digit counts: "650" gives 600. Words other than "bold" and "normal", such as
  // "bolder", give 0.
  int32_t weight = !value.empty() && BXisdigit(value[0]) ? (value[0] - '0') * 100 : 0;
  if (value == "bold") weight = boldWeight;
  if (value == "normal") weight = normalWeight;
  BXCabPutInt(style, runKey::fontWeight, weight);
}

void readSlant(BXCab style, Text value) {
  putWord(style, runKey::fontStyle, value == "italic" ? value : "normal");
}

void readStretch(BXCab style, Text value) {
  if (isOneOf(value, stretchNames)) putWord(style, runKey::fontStretch, value);
}

void readFontShorthand(BXCab style, Text value) {
  constexpr Text weights[] = {"bold", "100", "200", "300", "400", "500", "600", "700", "800", "900"};
  // Splitting at spaces yields no empty words, so word[0] exists.
  auto isSize = [](Text word) {
    return BXisdigit(word[0]) && !(word.size() > 3 && word.substr(word.size() - 3, 2) == "pt");
  };
  // The shorthand also resets what it does not mention. After "bold 12pt Arial" the slant and
  // stretch are normal, even if the parent was italic.
  readSlant(style, "normal");
  readWeight(style, "normal");
  readStretch(style, "normal");
  readSize(style, "0");
  CabHolder families(BXCabNew());
  for (Text word : split(value, ' ')) {
    if (word == "normal") continue;
    if (word == "italic")
      readSlant(style, word);
    else if (isOneOf(word, weights))
      readWeight(style, word);
    else if (isSize(word))
      readSize(style, word);
    else
      appendFamilies(families.get(), word);
  }
  putFamilies(style, std::move(families));
}

constexpr struct {
  Text name;
  void (*read)(BXCab style, Text value);
} readers[] = {
    {"text-align", readAlignment}, {"text-decoration", readDecoration},
    {"color", readColor},          {"vertical-align", readVerticalAlignment},
    {"font-family", readFamilies}, {"font-size", readSize},
    {"font-weight", readWeight},   {"font-style", readSlant},
    {"font-stretch", readStretch}, {"font", readFontShorthand},
};

}  // namespace

void applyCSS(BXCab style, std::string_view declarations) {
  for (Text declaration : split(declarations, ';')) {
    const Vector<Text> pair = split(declaration, ':');
    // A declaration without a value, such as "color:", splits into one piece and is skipped.
    // Pieces after a second colon are ignored.
    if (pair.size() < 2) continue;
    for (const auto& property : readers) {
      // Names must match exactly, including case. Declarations apply in their order, so a later
      // one overrides an earlier one for the same property.
      if (property.name == pair[0]) property.read(style, pair[1]);
    }
  }
}

}  // namespace tovk
