/* Pages: their boxes, resources, contents, labels, transitions and thumbnails. */
#ifndef TOVK_PD_PAGES_H
#define TOVK_PD_PAGES_H

#include "tovk/pd/types.h"

/* ---- Pages ---- */

enum { kPDBeforeFirstPage = -1, kPDLastPage = -2, kPDAllPages = -3 };

TOVK_API int32_t PDDocGetNumPages(PDDoc doc);
TOVK_API PDPage PDDocAcquirePage(PDDoc doc, int32_t index); /* from 0 */
TOVK_API PDPage PDPageAcquirePage(PDPage page);
TOVK_API void PDPageRelease(PDPage page);
TOVK_API PDPage PDDocCreatePage(PDDoc doc, int32_t after, BXFixedRect mediaBox);
TOVK_API void PDDocDeletePages(PDDoc doc, int32_t first, int32_t last, const BXProgressMonitorProcs* monitor,
                               void* clientData);

TOVK_API PDDoc PDPageGetDoc(PDPage page);
TOVK_API int32_t PDPageGetNumber(PDPage page);
TOVK_API KelObj PDPageGetKelObj(PDPage page);
TOVK_API KelObj PDPageGetKelResources(PDPage page);
TOVK_API KelObj PDDocGetPageObjByNum(PDDoc doc, int32_t index);
TOVK_API int32_t PDPageNumFromKelObj(KelObj page); /* -1: no page of its document */
TOVK_API void PDPageNotifyContentsDidChange(PDPage page);
TOVK_API void PDPageNotifyContentsDidChangeEx(PDPage page, BXBool invalidateViews);

/* Boxes are in units of the page, 1/72 inch unless it says otherwise. */
TOVK_API void PDPageGetMediaBox(PDPage page, BXFixedRect* box);
TOVK_API void PDPageSetMediaBox(PDPage page, BXFixedRect box);
TOVK_API void PDPageGetCropBox(PDPage page, BXFixedRect* box);
TOVK_API void PDPageSetCropBox(PDPage page, BXFixedRect box);
/* MediaBox, CropBox, BleedBox, TrimBox or ArtBox. Answers whether the page has that box; `box` is filled
 * anyway. */
TOVK_API BXBool PDPageGetBox(PDPage page, BXAtom name, BXFixedRect* box);
TOVK_API void PDPageSetBox(PDPage page, BXAtom name, BXFixedRect box);
TOVK_API void PDPageGetSize(PDPage page, BXFixed* width, BXFixed* height); /* as it is seen, turned */
TOVK_API int32_t PDPageGetRotate(PDPage page);
TOVK_API void PDPageSetRotate(PDPage page, int32_t degrees);
TOVK_API float PDPageGetUserUnitSize(PDPage page);
TOVK_API void PDPageSetUserUnitSize(PDPage page, float size);
TOVK_API void PDPageSetKelGroup(PDPage page, KelObj group);
/* From default user space to the rotated page, with the origin at the lower-left corner of its crop box. */
TOVK_API void PDPageGetDefaultMatrix(PDPage page, BXFixedMatrix* matrix);
/* The same with the origin at the upper-left corner and y growing downward, as in a bitmap. */
TOVK_API void PDPageGetFlippedMatrix(PDPage page, BXFixedMatrix* matrix);

/* ---- Page resources and contents ---- */

TOVK_API void PDPageAddKelResource(PDPage page, const char* category, const char* name, KelObj resource);
TOVK_API void PDPageRemoveKelResource(PDPage page, const char* category, const char* name);
TOVK_API void PDPageAddKelContents(PDPage page, KelObj contents);
TOVK_API void PDPageRemoveKelContents(PDPage page);

/* ---- Page labels ---- */

TOVK_API PDPageLabel PDPageLabelNew(PDDoc doc, BXAtom style, const char* prefix, int32_t prefixLength,
                                    int32_t start);
TOVK_API PDPageLabel PDPageLabelFromKelObj(KelObj obj);
TOVK_API KelObj PDPageLabelGetKelObj(PDPageLabel label);
TOVK_API BXBool PDPageLabelIsValid(PDPageLabel label);
TOVK_API BXBool PDPageLabelEqual(PDPageLabel a, PDPageLabel b);
TOVK_API BXAtom PDPageLabelGetStyle(PDPageLabel label);
TOVK_API const char* PDPageLabelGetPrefix(PDPageLabel label, int32_t* length);
TOVK_API int32_t PDPageLabelGetStart(PDPageLabel label);
/* The label in force on a page, and the page where it begins. */
TOVK_API PDPageLabel PDDocGetPageLabel(PDDoc doc, int32_t index, int32_t* first);
TOVK_API void PDDocSetPageLabel(PDDoc doc, int32_t index, PDPageLabel label);
TOVK_API void PDDocRemovePageLabel(PDDoc doc, int32_t index);
TOVK_API int32_t PDDocGetLabelForPageNum(PDDoc doc, int32_t index, char* buffer, int32_t size);
TOVK_API void PDDocGetLabelForPageNumEx(PDDoc doc, int32_t index, BXText label);
TOVK_API int32_t PDDocFindPageNumForLabel(PDDoc doc, const char* label); /* -1: none */
TOVK_API int32_t PDDocFindPageNumForLabelEx(PDDoc doc, BXText label);

/* ---- Page transitions ---- */

TOVK_API BXBool PDTransIsValid(PDTrans trans);
TOVK_API PDTrans PDTransNull(void);
TOVK_API PDTrans PDTransFromKelObj(KelObj obj);
TOVK_API KelObj PDTransGetKelObj(PDTrans trans);
TOVK_API BXBool PDTransEqual(PDTrans a, PDTrans b);
TOVK_API PDTrans PDTransNew(PDDoc doc, BXAtom style, BXFixed seconds);
TOVK_API PDTrans PDTransNewFromKelDoc(KelDoc doc, BXAtom style, BXFixed seconds);
TOVK_API BXAtom PDTransGetSubtype(PDTrans trans);
TOVK_API BXFixed PDTransGetDuration(PDTrans trans);
TOVK_API BXBool PDPageHasTransition(PDPage page);
TOVK_API PDTrans PDPageGetTransition(PDPage page);
TOVK_API void PDPageSetTransition(PDPage page, PDTrans trans);
TOVK_API BXFixed
PDPageGetDuration(PDPage page); /* how long it is shown, in seconds; -1: until somebody turns it */
TOVK_API void PDPageSetDuration(PDPage page, BXFixed seconds);

/* ---- Thumbnails ---- */

TOVK_API PDThumb PDPageAcquireThumb(PDPage page); /* NULL when the page has none */
TOVK_API void PDThumbRelease(PDThumb thumb);
/* Its pixels, to be closed with BXStmClose. Any pointer may be NULL. */
TOVK_API BXStm PDThumbGetImageData(PDThumb thumb, int32_t* height, int32_t* width, int32_t* bitsPerComponent,
                                   BXAtom* colorSpace);
/* The colors of an indexed thumbnail; NULL for any other. */
TOVK_API BXStm PDThumbGetIndexedColorSpace(PDThumb thumb, int32_t* highest, BXAtom* base);

/* ---- Tokens of page contents ---- */

enum { kPDTokenNone = 0, kPDTokenInteger = 1, kPDTokenReal = 2, kPDTokenText = 4, kPDTokenString = 5 };

typedef struct PDPageStmToken {
  uint32_t size;
  uint32_t type;
  uint32_t flags; /* 1: a string in hexadecimal form */
  int32_t value;  /* of a number; reals are BXFixed */
  char text[256]; /* a name with its slash, an operator, a delimiter, or the bytes of a string */
  uint32_t length;
} PDPageStmToken;

/* Given a string that does not fit the record. */
typedef void (*PDPageStmStringProc)(const char* bytes, int32_t length, void* clientData);

/* Reads the next token of page contents; flag 1 skips comments. Answers the bytes that it took. */
TOVK_API int32_t PDPageStmGetToken(BXStm stream, uint32_t flags, PDPageStmStringProc overflow,
                                   void* clientData, PDPageStmToken* token);

/* Given the decoded samples of an inline image. They are only valid during the call. */
typedef void (*PDPageStmImageDataProc)(const uint8_t* samples, size_t count, void* clientData);

/* Reads an inline image, from behind the token BI to behind EI, and returns the number of bytes taken.
 * `resources` is where the name of its color space is looked up; `flags` is not used. `dict` receives the
 * image's dictionary, a new direct object of `doc` that the caller destroys; `dataOffset` and `dataLength`
 * receive the place of the encoded data in the stream. The procedure and these three may be NULL.
 * Raises kBXErrBadImage, kBXErrBadColorSpace, kBXErrUnknownImageFilter, kBXErrImageDataShort (after the
 * procedure has had what there was) and kBXErrExpectedEI. */
TOVK_API int32_t PDPageStmGetInlineImage(BXStm stream, uint32_t flags, KelDoc doc, KelObj resources,
                                         PDPageStmImageDataProc procedure, void* clientData,
                                         uint32_t* dataOffset, uint32_t* dataLength, KelObj* dict);

/* ---- For old clients ---- */

/* Does nothing. A print job sets the orientation of its pages itself. */
TOVK_API void PDPageEmitPSOrient(PDPage page);

/* Does nothing. Separations are made by printing. */
TOVK_API void PDPageMakeSeparations(PDPage page);

#endif
