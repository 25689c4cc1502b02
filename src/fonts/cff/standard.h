/* What every CFF font can refer to without containing it: strings, charsets and encodings. */
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

namespace tovk {

inline constexpr uint16_t cffStandardStrings = 391;

std::string_view cffStandardString(uint16_t id); /* below cffStandardStrings */
std::optional<uint16_t> cffStandardStringId(std::string_view text);

/* The string that names a glyph in charset 0, 1 or 2; nothing behind its end. */
std::optional<uint16_t> cffCharsetString(int charset, size_t glyph);

/* The string for each code in the standard (0) or the expert encoding (1); 0 for none. */
const std::array<uint16_t, 256>& cffEncoding(int encoding);

}  // namespace tovk
