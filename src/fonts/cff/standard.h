/* The standard strings, and the predefined charsets and encodings of CFF. */
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

namespace tovk {

inline constexpr uint16_t cffStandardStrings = 391;
/* The bit of an encoding's format byte that announces supplementary codes. */
inline constexpr uint8_t cffHasSupplements = 0x80;

enum CffPredefinedCharset { cffISOLatinCharset = 0, cffExpertCharset = 1, cffExpertSubsetCharset = 2 };
enum CffPredefinedEncoding { cffStandardEncoding = 0, cffExpertEncoding = 1 };

std::string_view cffStandardString(uint16_t id); /* `id` must be below cffStandardStrings */
std::optional<uint16_t> cffStandardStringId(std::string_view text);

/* Returns the string ID of glyph ID `glyph` in a CffPredefinedCharset; nullopt if the charset has no
 * such glyph. */
std::optional<uint16_t> cffCharsetString(int charset, size_t glyph);

/* The string ID for each code of a CffPredefinedEncoding; 0 for none. */
const std::array<uint16_t, 256>& cffEncoding(int encoding);

}  // namespace tovk
