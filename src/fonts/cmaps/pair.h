/* Strings converted through one CMap, or through two in turn: from a font's codes to the host's, say. */
#pragma once

#include "fonts/codes/code_reader.h"
#include "tovk/pd/fonts.h"

namespace tovk {

/* The readers are borrowed. A client frees the record with BXfree. */
struct BXCMapPair {
  const PDCodeReader* first;
  const PDCodeReader* second; /* or null */
};

enum PairStatus : int32_t {
  kPairTranslated = 0,
  kPairNoMemory = 4,
  kPairBadCode = 5 /* a code was cut off */
};

/* Plug-ins reach these through a table, so they have C linkage. */
extern "C" {

BXCMapPair* BXCMapPairNew(); /* empty */
/* Makes the pair translate the codes of a font into CIDs or glyph names, until its document closes. Returns
 * 0. */
int32_t BXCMapPairFromFontEncoding(BXCMapPair* pair, PDFont font);

/* Returns the length of the whole result in bytes, negated when the buffer is too small for it. CIDs are
 * written as two bytes, and nothing for unmapped codes. */
int32_t BXCMapPairTranslate(const BXCMapPair* pair, const char* bytes, int32_t length, char* out,
                            int32_t outSize, int32_t* status);

}  // extern "C"

}  // namespace tovk
