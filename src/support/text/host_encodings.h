/* Host text: bytes in one of the encodings that files, fonts and clients speak.
 *
 * A host encoding is a character-set number; behind it stands a code page. 255, with code page 0, means
 * PDFDocEncoding. The UTF-16 of these functions is big-endian; lengths and sizes are in bytes. */
#pragma once

#include <cstdint>

#include "tovk/bx.h"

namespace tovk {

inline constexpr uint32_t kPDFDocEncoding = 255;

/* The encoding of C strings from and for the host; 0 (Western) until a client sets another. */
uint32_t hostEncoding();
void setHostEncoding(uint32_t charset);
int32_t hostCodePage();

int32_t BXCharsetToCodePage(uint32_t charset);
uint32_t BXCodePageToCharset(int32_t codePage);
inline bool BXHostEncodingIsUsable(uint32_t) { return true; } /* all code pages are built in */

enum ConversionStatus : int32_t {
  kConverted = 0,
  kConvertedInPart = 2, /* only measured, or the buffer was too small */
  kConvertedLossy = 3   /* some characters do not exist in the other encoding and were replaced */
};

/* Both answer the count of bytes written, or needed when the buffer is missing or too small. What cannot be
 * converted becomes "." (in PDFDocEncoding a bullet), or U+FFFD. `status` may be null. */
int32_t BXUCS2ToHostEncoding(uint32_t charset, const char16_t* units, int32_t length, char* out,
                             int32_t outSize, int32_t* status);
int32_t BXHostEncodingToUCS2(uint32_t charset, const char* bytes, int32_t length, char16_t* out,
                             int32_t outSize, int32_t* status);

/* PDFDocEncoding. The result is negated when it does not fit. */
int32_t BXPDFDocToUCS2BE(const char* bytes, int32_t length, char16_t* out, int32_t outSize);
int32_t BXUCS2BEToPDFDoc(const char16_t* units, int32_t length, char* out, int32_t outSize, bool* lossy);

/* The host encoding that holds a text best. */
uint32_t BXUCS2BestCharset(const char16_t* units, int32_t length,
                           uint32_t preferred); /* the machine's byte order */
uint32_t BXUCS2BEBestCharset(const char16_t* units, int32_t length, uint32_t preferred);
uint32_t BXUCS2GuessCharset(const char16_t* units, int32_t length);

/* The host's side of a standard character collection, by its ordering ("Japan1", ...). */
const char* BXOrderingToHostCMapName(const char* ordering); /* null when there is none */
int32_t BXOrderingToCodePage(const char* ordering);

/* Zero-terminated UTF-16 of either byte order. */
int32_t BXUCS2Length(const char16_t* string);
int32_t BXUCS2Compare(const char16_t* a, const char16_t* b); /* by the value of big-endian units */
const char16_t* BXUCS2Find(const char16_t* text, const char16_t* target);

}  // namespace tovk
