/* Host text, and the preferences of the calling thread. */
#ifndef TOVK_PD_PREFERENCES_H
#define TOVK_PD_PREFERENCES_H

#include "tovk/pd/types.h"

/* ---- Text of the host ----
 *
 * PDF files hold text in PDFDocEncoding or UTF-16; these turn it into the host's encoding and back. */

TOVK_API void PDSetHostEncoding(uint32_t charset, int32_t reserved);
TOVK_API uint32_t PDGetHostEncoding(void);
TOVK_API int32_t PDHostMBLen(const char* text); /* bytes that follow the first of the character */
TOVK_API void PDXlateToHost(const char* text, char* result, int32_t length);
TOVK_API void PDXlateToPDFDocEnc(const char* text, char* result, int32_t length);
/* Answer the length of the whole result; without a buffer nothing is written. */
TOVK_API int32_t PDXlateToExtHost(const char* text, int32_t length, char* result, int32_t size);
TOVK_API int32_t PDXlateToExtPDFDocEnc(const char* text, int32_t length, BXBool unicode, char* result,
                                       int32_t size);

/* ---- Preferences of the thread ---- */

TOVK_API BXBool PDPrefGet(BXAtom key, void** value);
TOVK_API BXBool PDPrefSet(BXAtom key, void* value);
TOVK_API uint16_t PDPrefGetGreekLevel(void);
TOVK_API void PDPrefSetGreekLevel(uint16_t level);
TOVK_API uint16_t PDPrefGetAntialiasLevel(void);
TOVK_API void PDPrefSetAntialiasLevel(uint16_t level);
TOVK_API float PDPrefGetAnnotZoomFactor(void);
TOVK_API void PDPrefSetAnnotZoomFactor(float factor);
TOVK_API BXBool PDPrefGetDontDrawAnnot(BXAtom subtype);
TOVK_API void PDPrefSetDontDrawAnnot(BXAtom subtype, BXBool on);
TOVK_API void PDPrefSetUseLocalFonts(BXBool on);
TOVK_API void PDFreeMemory(size_t bytes);
/* Whether ICCBased color spaces of a family are drawn and printed as its device space. The family is the
 * number of components: 1, 3 or 4. */
TOVK_API BXBool PDPrefGetSuppressICCSpaces(int32_t family);
TOVK_API void PDPrefSetSuppressICCSpaces(int32_t family, BXBool on);

#endif
