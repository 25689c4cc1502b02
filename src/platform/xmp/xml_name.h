/* Any text as an XML name, and back. A character that names cannot have becomes U+2182 and its four
 * hexadecimal digits. Texts are UTF-8. */
#pragma once

#include <string_view>

#include "support/memory.h"

namespace tovk {

String escapeXMLName(std::string_view text);
/* For values: only the escape character itself, and what XML forbids: control characters, halves of
 * characters. */
String escapeXMLText(std::string_view text);
/* A text with a broken escape comes back as it is. */
String unescapeXML(std::string_view text);

/* Whether XML takes it as a name without a prefix. */
bool isXMLName(std::string_view text);

}  // namespace tovk
