/* Host text: bytes in one of the legacy encodings of files, fonts and clients.
 *
 * A host encoding is a character-set number, which stands for a code page. 255, with code page 0, means
 * PDFDocEncoding. */
#pragma once

#include <cstdint>
#include <string_view>

#include "support/memory.h"
#include "tovk/bx.h"

namespace tovk {

inline constexpr uint32_t pdfDocEncoding = 255;

/* The encoding of C strings from and for the host; 0 (Western) until a client sets another. */
uint32_t hostEncoding();
void setHostEncoding(uint32_t charset);
int32_t hostCodePage();

uint32_t BXCodePageToCharset(int32_t codePage);

/* Characters that the encoding lacks become "." (in PDFDocEncoding their Unicode decomposition, or the
 * byte 0x95) and set `lossy`; codes that the encoding leaves undefined become U+FFFD. */
String toHostEncoding(uint32_t charset, std::u16string_view text, bool* lossy = nullptr);
String16 fromHostEncoding(uint32_t charset, std::string_view bytes);

/* ---- Conversions into the caller's buffer ----
 * UTF-16 is big-endian; lengths and sizes are in bytes. Output that does not fit is cut off. The functions
 * return the length of the uncut result; those for PDFDocEncoding negate that length if the output was
 * cut. (BXUCS2BEToPDFDoc does not negate it when `out` is null.) */

enum ConversionStatus : int32_t {
  kConverted = 0,
  kConvertedInPart = 2, /* only measured, or the buffer was too small */
  kConvertedLossy = 3   /* characters were replaced */
};

int32_t BXPDFDocToUCS2BE(const char* bytes, int32_t length, char16_t* out, int32_t outSize);
int32_t BXUCS2BEToPDFDoc(const char16_t* units, int32_t length, char* out, int32_t outSize, bool* lossy);

/* Chooses a host encoding for the text: `preferred`, if that encoding can represent the text. */
uint32_t BXUCS2BestCharset(std::u16string_view text, uint32_t preferred);
uint32_t BXUCS2BEBestCharset(const char16_t* units, int32_t length, uint32_t preferred);

/* The CMap name and the code page of the host encoding for a standard character collection, by its
 * Ordering ("Japan1", ...). */
const char* BXOrderingToHostCMapName(const char* ordering); /* null when there is none */
int32_t BXOrderingToCodePage(const char* ordering);

/* The length, in 16-bit units, of zero-terminated UTF-16 of either byte order. */
int32_t BXUCS2Length(const char16_t* string); /* 0 for null */

/* ---- Plug-ins reach these through an HFT, so they have C linkage. ---- */

extern "C" {

int32_t BXCharsetToCodePage(uint32_t charset);
BXBool BXHostEncodingIsUsable(uint32_t charset); /* always true: the code pages are built in */

int32_t BXUCS2ToHostEncoding(uint32_t charset, const char16_t* units, int32_t length, char* out,
                             int32_t outSize, int32_t* status);
int32_t BXHostEncodingToUCS2(uint32_t charset, const char* bytes, int32_t length, char16_t* out,
                             int32_t outSize, int32_t* status);
uint32_t BXUCS2GuessCharset(const char16_t* units, int32_t length);

const char16_t* BXUCS2Find(const char16_t* text, const char16_t* target); /* null when it does not occur */

}  // extern "C"

void textStart();
void textStop();

}  // namespace tovk
