/* Font names: stripping decorations for look-up, and adding tags that make names unique. */
#pragma once

#include <optional>
#include <string_view>

#include "support/memory.h"

namespace tovk {

/* Returns `name` without spaces, and without the leading "@" of a vertical font. */
String PDFontNameStripSpaces(std::string_view name);

/* Whether two texts are equal but for the case of ASCII letters. */
bool equalsIgnoringCase(std::string_view a, std::string_view b);

struct StyledName {
  std::string_view name;
  uint8_t style = 0; /* FontStyle bits */
};
/* Cuts a name at ",Italic", ",BoldItalic" or ",Bold". */
StyledName PDFontNameStripStyleSuffix(std::string_view name);
/* Returns the suffix for FontStyle bits, such as ",Bold"; empty for 0. */
std::string_view styleSuffix(uint8_t style);

/* Returns `name` without the first of `suffixes` that it ends in; nullopt if it ends in none, or if nothing
 * would be left. */
std::optional<std::string_view> PDFontNameStripSuffixes(std::initializer_list<std::string_view> suffixes,
                                                        std::string_view name);

/* Escapes bytes that are invalid in a PostScript name as "#xx", and truncates to 63 bytes. */
String PDFontNameEscape(std::string_view name);

/* Returns the subset tag for a number: its digits in base 26, the lowest first. 1 gives "BAAAAA+". */
String PDFontNameMakeDocTag(uint32_t number);

/* Reserves a font name that is unique within the thread until this object is destroyed. */
class UniqueFontName : NotCopied {
 public:
  /* `name` with a new subset tag, which depends only on `name` and `salt` unless that tag is taken. */
  explicit UniqueFontName(std::string_view name, uint64_t salt = 0);
  ~UniqueFontName();

  const String& text() const { return text_; }

 private:
  String text_;
};

/* Hashes a name in any encoding to a valid PostScript name of 24 characters, to which UniqueFontName can add
 * a subset tag. */
String PDFontMakeHashedSubsetName(std::string_view name);

}  // namespace tovk
