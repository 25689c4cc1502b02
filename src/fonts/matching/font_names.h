/* Font names: what is taken off them to find a font, and what is put on them to tell fonts apart. */
#pragma once

#include <string_view>

#include "support/memory.h"

namespace tovk {

/* Without spaces, and without the leading "@" of a vertical font. */
String PDFontNameStripSpaces(std::string_view name);

/* Only the letters of ASCII have a case. */
bool equalsIgnoringCase(std::string_view a, std::string_view b);

struct StyledName {
  std::string_view name;
  uint8_t style = 0; /* FontStyle bits */
};
/* Cuts a name at ",Italic", ",BoldItalic" or ",Bold". */
StyledName PDFontNameStripStyleSuffix(std::string_view name);
std::string_view styleSuffix(uint8_t style);

/* With "#xx" for the bytes that a PostScript name cannot have; at most 63 bytes. */
String PDFontNameEscape(std::string_view name);

/* A subset tag, "BAAAAA+" for 1: the number's digits in base 26, the lowest first. */
String PDFontNameMakeDocTag(uint32_t number);

/* A font name that nothing else on the thread carries for as long as this lives. */
class UniqueFontName {
 public:
  /* `name` with a new subset tag, which depends only on `name` and `salt` unless that tag is taken. */
  explicit UniqueFontName(std::string_view name, uint64_t salt = 0);
  ~UniqueFontName();
  UniqueFontName(const UniqueFontName&) = delete;
  UniqueFontName& operator=(const UniqueFontName&) = delete;

  const String& text() const { return text_; }

 private:
  String text_;
};

/* A name of 24 characters that PostScript can take, made from a name in any encoding. */
String PDFontMakeHashedName(std::string_view name);

}  // namespace tovk
