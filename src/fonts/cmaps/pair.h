/* Converts strings through one CMap, or through two in turn: for example from a font's codes to CIDs, and
 * from CIDs to Unicode. */
#pragma once

#include "fonts/codes/code_reader.h"
#include "tovk/pd/fonts.h"

namespace tovk {

/* The record does not own the readers. A client frees the record with BXfree. */
struct BXCMapPair {
  const PDCodeReader* first;
  const PDCodeReader* second; /* null if only `first` is used */
};

enum PairStatus : int32_t {
  kPairTranslated = 0,
  kPairNoMemory = 4,
  kPairBadCode = 5 /* the string ends in the middle of a code */
};

/* C linkage: plug-ins call these through a function table. */
extern "C" {

BXCMapPair* BXCMapPairNew(); /* both readers of the new pair are null */
/* Makes the pair translate the codes of `font` into CIDs or glyph names. The pair can be used until the
 * font's document closes. Returns 0. */
int32_t BXCMapPairFromFontEncoding(BXCMapPair* pair, PDFont font);

/* Returns the length of the whole result in bytes, negated when the buffer is too small for it. CIDs are
 * written as two bytes, and nothing for unmapped codes. */
int32_t BXCMapPairTranslate(const BXCMapPair* pair, const char* bytes, int32_t length, char* out,
                            int32_t outSize, int32_t* status);

}  // extern "C"

}  // namespace tovk
