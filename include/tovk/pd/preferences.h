/* Host text, and the preferences of the calling thread. */
#ifndef TOVK_PD_PREFERENCES_H
#define TOVK_PD_PREFERENCES_H

#include "tovk/pd/types.h"

/* ---- Text of the host ----
 *
 * PDF files hold text in PDFDocEncoding or UTF-16; these turn it into the host's encoding and back. */

/* Sets the thread's host encoding, a character-set number (tovk/bx.h). The default is 0, which is code page
 * 1252. `reserved` is ignored. */
TOVK_API void PDSetHostEncoding(uint32_t charset, int32_t reserved);
/* The thread's host encoding. */
TOVK_API uint32_t PDGetHostEncoding(void);
/* The length in bytes of the host character at `text`, less one: 0 for a single-byte character. */
TOVK_API int32_t PDHostMBLen(const char* text);
/* Converts `length` bytes from PDFDocEncoding to the host encoding, byte by byte; a code without a
 * counterpart becomes a space. Both buffers may be the same. */
TOVK_API void PDXlateToHost(const char* text, char* result, int32_t length);
/* Like PDXlateToHost, but from a single-byte host encoding to PDFDocEncoding. */
TOVK_API void PDXlateToPDFDocEnc(const char* text, char* result, int32_t length);
/* Converts a PDF text string (PDFDocEncoding or UTF-16) to the host encoding. Writes at most `size` bytes,
 * without a terminator, and returns the whole length. `result` may be NULL. */
TOVK_API int32_t PDXlateToExtHost(const char* text, int32_t length, char* result, int32_t size);
/* Like PDXlateToExtHost, but from host text to a PDF text string, which is UTF-16 when `unicode` is set or
 * PDFDocEncoding lacks a character. */
TOVK_API int32_t PDXlateToExtPDFDocEnc(const char* text, int32_t length, BXBool unicode, char* result,
                                       int32_t size);

/* ---- Preferences of the thread ---- */

/* Gets a preference whose value is a pointer; returns 0 for an unknown key. The keys are BlendingColorSpace
 * (the color space object of the graphics library in which all transparency is blended), ReadAheadLog
 * (tovk/pd/read_ahead.h) and those of tovk/pdoc/usage.h. */
TOVK_API BXBool PDPrefGet(BXAtom key, void** value);
/* Sets a preference of PDPrefGet. The caller still owns what `value` points to. Returns 0 for an unknown key.
 */
TOVK_API BXBool PDPrefSet(BXAtom key, void* value);
/* The size in pixels below which text is drawn as gray bars; 0 by default. */
TOVK_API uint16_t PDPrefGetGreekLevel(void);
/* Sets the size that PDPrefGetGreekLevel returns. */
TOVK_API void PDPrefSetGreekLevel(uint16_t level);
/* The kPDAntialias flags of tovk/pd/drawing.h; none by default. */
TOVK_API uint16_t PDPrefGetAntialiasLevel(void);
/* Sets the kPDAntialias flags. */
TOVK_API void PDPrefSetAntialiasLevel(uint16_t level);
/* The viewer's zoom factor; 1 by default. Annotations with the flag NoZoom are drawn smaller by this factor,
 * so that they keep their size on screen. */
TOVK_API float PDPrefGetAnnotZoomFactor(void);
/* Sets the factor that PDPrefGetAnnotZoomFactor returns. */
TOVK_API void PDPrefSetAnnotZoomFactor(float factor);
/* Whether annotations of this subtype are left out when pages are drawn. */
TOVK_API BXBool PDPrefGetDontDrawAnnot(BXAtom subtype);
/* Sets whether annotations of this subtype are left out. */
TOVK_API void PDPrefSetDontDrawAnnot(BXAtom subtype, BXBool on);
/* Sets whether installed fonts may stand in for fonts that are not embedded; on by default. Set it before a
 * document is drawn or read: a font keeps what stands in for it. */
TOVK_API void PDPrefSetUseLocalFonts(BXBool on);
/* Empties the library's caches until `bytes` bytes of memory are available or nothing is left, as
 * BXPurgeMemory does. */
TOVK_API void PDFreeMemory(size_t bytes);
/* Whether ICCBased color spaces with `family` components (1, 3 or 4) are drawn and printed as DeviceGray,
 * DeviceRGB or DeviceCMYK. */
TOVK_API BXBool PDPrefGetSuppressICCSpaces(int32_t family);
/* Sets what PDPrefGetSuppressICCSpaces returns. Any other `family` is ignored. */
TOVK_API void PDPrefSetSuppressICCSpaces(int32_t family, BXBool on);

#endif
