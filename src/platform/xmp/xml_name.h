/* Escapes any text as an XML name, and back. Each UTF-16 unit that a name cannot have becomes U+2182 followed
 * by the unit in four hexadecimal digits; so does U+2182 itself. Texts are UTF-8. */
#pragma once

#include <string_view>

#include "support/memory.h"

namespace tovk {

class XMLNameEscaper {
 public:
  explicit XMLNameEscaper(std::string_view text);

  String EscapeName() const;
  /* For values: escapes only U+2182 and what XML text cannot hold, which is control characters except tab, LF
   * and CR, lone surrogates, U+FFFE and U+FFFF. */
  String EscapeText() const;
  /* A text with a malformed escape is returned as it is. */
  String Unescape() const;

 private:
  String16 units_;
};

/* Whether `text` is a valid XML name without a prefix. */
bool isXMLName(std::string_view text);

}  // namespace tovk
