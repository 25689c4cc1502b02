/* The encodings of Unicode, to and from UTF-16 in the machine's byte order.
 *
 * Readers stop at a character 0 and drop what is not valid: overlong or cut-off sequences, single surrogates
 * and values past U+10FFFF. */
#pragma once

#include <cstdint>
#include <string_view>

#include "support/memory.h"

namespace tovk {

inline constexpr char32_t invalidCodePoint = 0xFFFFFFFF;

/* Whether the character is in the first Private Use Area, where its meaning is up to the font. */
constexpr bool isPrivateUse(char32_t character) { return character >= 0xE000 && character <= 0xF8FF; }

/* Each takes one code point off the front of text that is not empty. */
char32_t BXUTF8Decode(std::string_view& text);
char32_t BXUTF16Decode(std::u16string_view& text);

void appendUTF8(String& text, char32_t codePoint);
void appendUTF16(String16& text, char32_t codePoint);

/* `format` is one of the kBXTextUTF... numbers; another one raises. */
String16 readUnicode(std::string_view bytes, int16_t format);
String writeUnicode(std::u16string_view text, int16_t format);
/* Returns the bytes of a Unicode string up to its terminating zero unit. */
std::string_view terminatedUnicode(const void* characters, int16_t format);
/* The size of a unit in bytes; 0 for an unknown format. */
size_t unicodeUnitSize(int16_t format);

}  // namespace tovk
