/* Host text, and the preferences of the calling thread. */
#ifndef TOVK_PD_PREFERENCES_H
#define TOVK_PD_PREFERENCES_H

#include "tovk/pd/types.h"

/* ---- Text of the host ----
 *
 * PDF files hold text in PDFDocEncoding or UTF-16; these turn it into the host's encoding and back. */

/* Sets the thread's host encoding, a character-set number (tovk/bx.h). It is 0, code page 1252, at the start.
 * `reserved` is ignored. */
TOVK_API void PDSetHostEncoding(uint32_t charset, int32_t reserved);
/* The thread's host encoding. */
TOVK_API uint32_t PDGetHostEncoding(void);
/* The number of bytes that follow the first of the character at `text`. */
TOVK_API int32_t PDHostMBLen(const char* text);
/* Converts `length` bytes of PDFDocEncoding one by one; a code without a counterpart becomes a space. Both
 * buffers may be the same. */
TOVK_API void PDXlateToHost(const char* text, char* result, int32_t length);
/* The same from a single-byte host encoding to PDFDocEncoding. */
TOVK_API void PDXlateToPDFDocEnc(const char* text, char* result, int32_t length);
/* Converts a PDF text string of either form. Writes at most `size` bytes, without a terminator, and returns
 * the whole length. `result` may be NULL. */
TOVK_API int32_t PDXlateToExtHost(const char* text, int32_t length, char* result, int32_t size);
/* The same from host text to a PDF text string, which is UTF-16 when `unicode` is set or PDFDocEncoding lacks
 * a character. */
TOVK_API int32_t PDXlateToExtPDFDocEnc(const char* text, int32_t length, BXBool unicode, char* result,
                                       int32_t size);

/* ---- Preferences of the thread ---- */

/* Stores a preference that is a pointer, and returns 0 for an unknown key. The keys are BlendingColorSpace (a
 * color space of the graphics manager, for all transparency) and those of tovk/pdoc/usage.h. */
TOVK_API BXBool PDPrefGet(BXAtom key, void** value);
/* Sets such a preference; what `value` points to stays the caller's. Returns 0 for an unknown key. */
TOVK_API BXBool PDPrefSet(BXAtom key, void* value);
/* The size in pixels below which text is drawn as gray bars; 0 at the start. */
TOVK_API uint16_t PDPrefGetGreekLevel(void);
/* Sets that size. */
TOVK_API void PDPrefSetGreekLevel(uint16_t level);
/* The kPDAntialias flags of tovk/pd/drawing.h; none at the start. */
TOVK_API uint16_t PDPrefGetAntialiasLevel(void);
/* Sets those flags. */
TOVK_API void PDPrefSetAntialiasLevel(uint16_t level);
/* The zoom that annotations with the flag NoZoom make up for; 1 at the start. */
TOVK_API float PDPrefGetAnnotZoomFactor(void);
/* Sets that zoom. */
TOVK_API void PDPrefSetAnnotZoomFactor(float factor);
/* Whether annotations of this subtype are left out when pages are drawn. */
TOVK_API BXBool PDPrefGetDontDrawAnnot(BXAtom subtype);
/* Leaves them out, or draws them again. */
TOVK_API void PDPrefSetDontDrawAnnot(BXAtom subtype, BXBool on);
/* Whether installed fonts may stand in for fonts that are not embedded; on at the start. */
TOVK_API void PDPrefSetUseLocalFonts(BXBool on);
/* The same as BXPurgeMemory. */
TOVK_API void PDFreeMemory(size_t bytes);
/* Whether ICCBased color spaces of a family are drawn and printed as its device space. The family is the
 * number of components: 1, 3 or 4. */
TOVK_API BXBool PDPrefGetSuppressICCSpaces(int32_t family);
/* Switches that on or off. Other families are ignored. */
TOVK_API void PDPrefSetSuppressICCSpaces(int32_t family, BXBool on);

#endif
