/* What a document says about itself: version, information, XMP metadata, catalog entries. */
#ifndef TOVK_PD_METADATA_H
#define TOVK_PD_METADATA_H

#include "tovk/pd/types.h"

enum { /* page modes */
       kPDPageModeNone = 0,
       kPDPageModeUseNone = 1,
       kPDPageModeUseThumbs = 2,
       kPDPageModeUseOutlines = 3,
       kPDPageModeFullScreen = 4,
       kPDPageModeUseOC = 6,
       kPDPageModeUseAttachments = 7
};

enum { /* page layouts */
       kPDLayoutNone,
       kPDLayoutSinglePage,
       kPDLayoutOneColumn,
       kPDLayoutTwoColumnLeft,
       kPDLayoutTwoColumnRight,
       kPDLayoutTwoPageLeft,
       kPDLayoutTwoPageRight
};

TOVK_API void PDDocGetVersion(PDDoc doc, uint16_t* major, uint16_t* minor);
/* The identifiers of the file: 0 the permanent one, 1 the one that each save changes. Answers the bytes
 * copied. */
TOVK_API int32_t PDDocGetID(PDDoc doc, int32_t which, uint8_t* buffer, int32_t size);
TOVK_API int32_t PDDocGetPageMode(PDDoc doc);
TOVK_API void PDDocSetPageMode(PDDoc doc, int32_t mode);
TOVK_API BXBool PDDocGetFullScreen(PDDoc doc);
TOVK_API void PDDocSetFullScreen(PDDoc doc, BXBool on);
TOVK_API int32_t PDDocGetPageLayout(PDDoc doc);
TOVK_API void PDDocSetPageLayout(PDDoc doc, int32_t layout);
TOVK_API KelObj
PDDocGetOpenAction(PDDoc doc); /* an action or a destination; the null object when there is none */
TOVK_API void PDDocSetOpenAction(PDDoc doc, KelObj action);
TOVK_API void PDDocRemoveOpenAction(PDDoc doc);

/* Keys are "Title", "Author", "Subject", "Keywords", "Creator", "Producer", "CreationDate", "ModDate" and
 * others. Values are PDF text strings. Without a buffer PDDocGetInfo answers the length; with one, the bytes
 * copied. */
TOVK_API int32_t PDDocGetInfo(PDDoc doc, const char* key, char* buffer, int32_t size);
TOVK_API void PDDocSetInfo(PDDoc doc, const char* key, const char* value, int32_t length);
TOVK_API BXAtom PDDocGetTrapped(PDDoc doc); /* BXAtomNull when nothing is said */
TOVK_API void PDDocSetTrapped(PDDoc doc, BXAtom trapped);

/* XMP metadata. Destroy the texts with BXTextDestroy. */
TOVK_API BXText PDDocGetXAPMetadata(PDDoc doc);
TOVK_API void PDDocSetXAPMetadata(PDDoc doc, BXText metadata);
TOVK_API BXText PDDocGetXAPMetadataProperty(PDDoc doc, BXText nameSpace, BXText path);
TOVK_API void PDDocSetXAPMetadataProperty(PDDoc doc, BXText nameSpace, BXText prefix, BXText path,
                                          BXText value);
TOVK_API void PDDocCalculateImplicitMetadata(PDDoc doc);
TOVK_API BXText PDDocGetMergedXAPKeywords(PDDoc doc);
TOVK_API void PDDocMergeXAPKeywords(PDDoc doc);

#endif
