/* Escapes any text as an XML name, and back. A character that names cannot have becomes U+2182 followed by
 * the character's code in four hexadecimal digits. Texts are UTF-8. */
#pragma once

#include <string_view>

#include "support/memory.h"

namespace tovk {

class XMLNameEscaper {
 public:
  explicit XMLNameEscaper(std::string_view text);

  String EscapeName() const;
  /* For values: escapes only U+2182 itself and what XML forbids: control characters and lone surrogates. */
  String EscapeText() const;
  /* A text with a malformed escape is returned as it is. */
  String Unescape() const;

 private:
  String16 units_;
};

/* Whether `text` is a valid XML name without a prefix. */
bool isXMLName(std::string_view text);

}  // namespace tovk
