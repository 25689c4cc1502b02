/* The platform, encoding and language IDs of the cmap and name tables. */
#pragma once

#include <cstdint>

namespace tovk::sfnt {

inline constexpr uint16_t unicodePlatform = 0, unicodeBMP = 3;
inline constexpr uint16_t macintosh = 1, macRoman = 0, macEnglish = 0;
inline constexpr uint16_t windows = 3, windowsSymbol = 0, windowsUnicode = 1, windowsEnglish = 0x409;
inline constexpr uint16_t windowsFullUnicode = 10;

/* Whether a cmap subtable with these IDs maps Unicode characters. */
constexpr bool isUnicode(uint16_t platform, uint16_t encoding) {
  return platform == unicodePlatform ||
         (platform == windows && (encoding == windowsUnicode || encoding == windowsFullUnicode));
}

}  // namespace tovk::sfnt
