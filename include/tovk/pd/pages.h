/* Pages: their boxes, resources, contents, labels, transitions and thumbnails.
 *
 * Pages count from 0. A handle that is not a page of an open document raises kBXErrBadParameter. */
#ifndef TOVK_PD_PAGES_H
#define TOVK_PD_PAGES_H

#include "tovk/pd/types.h"

/* ---- Pages ---- */

/* Special values for pages and ranges. In a document without pages every range raises kBXErrBadParameter,
 * that of kPDAllPages too. */
enum { kPDBeforeFirstPage = -1, kPDLastPage = -2, kPDAllPages = -3 };

/* The number of pages, which may be 0. */
TOVK_API int32_t PDDocGetNumPages(PDDoc doc);
/* Returns the page at `index`, from 0. Release it with PDPageRelease. Raises kBXErrBadParameter for an
 * index out of range, kBXErrNoPage or kBXErrBadPageTree for a damaged page tree, and kBXErrBytesNotReady
 * if the file is still being downloaded (tovk/pd/read_ahead.h) and the page has not arrived. */
TOVK_API PDPage PDDocAcquirePage(PDDoc doc, int32_t index);
/* Adds a reference to the page and returns it. */
TOVK_API PDPage PDPageAcquirePage(PDPage page);
/* Releases a reference, even if the page was deleted meanwhile. NULL is ignored. Raises kBXErrNotLocked if
 * the page is released more often than it was acquired. */
TOVK_API void PDPageRelease(PDPage page);
/* Inserts an empty page after the page of index `after`; kPDBeforeFirstPage puts it first and kPDLastPage
 * last. The page is returned acquired: release it. Raises kBXErrBadParameter for an index out of range. */
TOVK_API PDPage PDDocCreatePage(PDDoc doc, int32_t after, BXFixedRect mediaBox);
/* Deletes the pages `first` to `last`, both included. `last` may be kPDLastPage. When `first` is kPDAllPages,
 * all pages are deleted. `monitor` may be NULL. Page labels and logical structure are updated, and form
 * fields whose widgets were all on these pages go with them; links to the pages lead nowhere. Raises
 * kBXErrBadParameter for a bad range, and kBXErrNotPermitted when pages may not be deleted. After any other
 * error, such as a failed read, some of the pages or all may be gone, the last ones first: PDDocGetNumPages
 * tells how many. */
TOVK_API void PDDocDeletePages(PDDoc doc, int32_t first, int32_t last, const BXProgressMonitorProcs* monitor,
                               void* clientData);

/* The page's document, without a new reference. */
TOVK_API PDDoc PDPageGetDoc(PDPage page);
/* The page's index, from 0. The index is updated when pages are inserted, moved or deleted. */
TOVK_API int32_t PDPageGetNumber(PDPage page);
/* The page dictionary. */
TOVK_API KelObj PDPageGetKelObj(PDPage page);
/* The page's own or inherited Resources; the null object when there are none. */
TOVK_API KelObj PDPageGetKelResources(PDPage page);
/* The dictionary of the page at `index`, without acquiring the page. Raises as PDDocAcquirePage. */
TOVK_API KelObj PDDocGetPageObjByNum(PDDoc doc, int32_t index);
/* The index of a page dictionary; -1 when the object is not a page of its document. */
TOVK_API int32_t PDPageNumFromKelObj(KelObj page);
/* Call it after changing a page's contents or boxes as objects: it drops what is cached of the page and tells
 * listeners. */
TOVK_API void PDPageNotifyContentsDidChange(PDPage page);
/* Like PDPageNotifyContentsDidChange, but passes `invalidateViews` to the listeners in place of true. */
TOVK_API void PDPageNotifyContentsDidChangeEx(PDPage page, BXBool invalidateViews);

/* ---- Boxes and rotation ----
 *
 * A box is four BXFixed (16.16) numbers in the order left, top, right, bottom, in units of the page: 1/72
 * inch by default. A Letter page is {0, 792 << 16, 612 << 16, 0}. When you change these entries as objects,
 * acquire the page again or call PDPageNotifyContentsDidChange. */

/* The own or inherited MediaBox; 612 by 792 when that is missing, malformed or empty. */
TOVK_API void PDPageGetMediaBox(PDPage page, BXFixedRect* box);
/* PDPageSetBox for the MediaBox. */
TOVK_API void PDPageSetMediaBox(PDPage page, BXFixedRect box);
/* The own or inherited CropBox, intersected with the media box. Without a CropBox it is the media box. */
TOVK_API void PDPageGetCropBox(PDPage page, BXFixedRect* box);
/* PDPageSetBox for the CropBox. */
TOVK_API void PDPageSetCropBox(PDPage page, BXFixedRect box);
/* Gets the MediaBox, CropBox, BleedBox, TrimBox or ArtBox. Returns whether the page has that box; if not,
 * `box` receives the box's default. Raises kBXErrBadParameter for another name. */
TOVK_API BXBool PDPageGetBox(PDPage page, BXAtom name, BXFixedRect* box);
/* Sets the MediaBox, CropBox, BleedBox, TrimBox or ArtBox, and removes the page's thumbnail. Raises
 * kBXErrBadParameter for another name or an empty rectangle. */
TOVK_API void PDPageSetBox(PDPage page, BXAtom name, BXFixedRect box);
/* The size of the crop box as the page is shown: width and height are swapped when the page is rotated by 90
 * or 270 degrees. */
TOVK_API void PDPageGetSize(PDPage page, BXFixed* width, BXFixed* height);
/* The own or inherited rotation, in degrees clockwise, from 0 to 359. */
TOVK_API int32_t PDPageGetRotate(PDPage page);
/* Sets the rotation to 0, 90, 180 or 270 degrees, and raises kBXErrBadParameter for anything else. */
TOVK_API void PDPageSetRotate(PDPage page, int32_t degrees);
/* The size of a unit of the page, in 1/72 inch; 1 by default. */
TOVK_API float PDPageGetUserUnitSize(PDPage page);
/* Sets the size of a unit, in 1/72 inch. Any size but 1 makes the document at least PDF 1.6. Raises
 * kBXErrBadParameter unless `size` is above 0. */
TOVK_API void PDPageSetUserUnitSize(PDPage page, float size);
/* Sets the page's transparency group dictionary; the null object removes it. */
TOVK_API void PDPageSetKelGroup(PDPage page, KelObj group);
/* Gets the matrix from default user space to the rotated page, with the origin at the lower-left corner of
 * its crop box. */
TOVK_API void PDPageGetDefaultMatrix(PDPage page, BXFixedMatrix* matrix);
/* Like PDPageGetDefaultMatrix, but with the origin at the upper-left corner and y growing downward, as in a
 * bitmap. */
TOVK_API void PDPageGetFlippedMatrix(PDPage page, BXFixedMatrix* matrix);

/* ---- Page resources and contents, as objects ----
 * These raise kBXErrNotPermitted unless the document allows some change of its pages: one of kPDPermEdit,
 * kPDPermEditNotes, kPDPermFillForms and kPDPermAssemble. */

/* Stores `resource` under `name` in a category such as "Font", replacing any resource of that name. Inherited
 * resources are copied to the page first. If the page's own Resources is an object that other pages use too,
 * it changes for all of them. */
TOVK_API void PDPageAddKelResource(PDPage page, const char* category, const char* name, KelObj resource);
/* Removes a resource from the page's own Resources; inherited resources stay. A missing resource is not an
 * error. */
TOVK_API void PDPageRemoveKelResource(PDPage page, const char* category, const char* name);
/* REPLACES the page's contents by `contents`, a stream or an array of streams. To add to them, give an array
 * that has the old streams too. */
TOVK_API void PDPageAddKelContents(PDPage page, KelObj contents);
/* Leaves the page without contents. The streams stay until a full save finds them unused. */
TOVK_API void PDPageRemoveKelContents(PDPage page);

/* ---- Page labels ----
 * A label applies to a range of pages: from the page on which it is set to the next page that has a label
 * set. An index out of range raises kBXErrBadParameter. */

/* Returns a new label for PDDocSetPageLabel. `style` is the atom of "D" (decimal), "R" or "r" (Roman), "A" or
 * "a" (letters), or BXAtomNull for no number; other names are stored, and give no number either. `prefix` is
 * a PDF text string, or NULL. `start` is the number in the label of the range's first page. Raises
 * kBXErrBadParameter for a `start` below 1. */
TOVK_API PDPageLabel PDPageLabelNew(PDDoc doc, BXAtom style, const char* prefix, int32_t prefixLength,
                                    int32_t start);
/* Returns the object as a label. Raises kBXErrBadParameter unless it is a dictionary. */
TOVK_API PDPageLabel PDPageLabelFromKelObj(KelObj obj);
/* The label's dictionary. */
TOVK_API KelObj PDPageLabelGetKelObj(PDPageLabel label);
/* Whether the label is a dictionary. PDDocGetPageLabel returns the null object for a page without a label. */
TOVK_API BXBool PDPageLabelIsValid(PDPageLabel label);
/* Whether both are valid, with the same style, prefix and start. */
TOVK_API BXBool PDPageLabelEqual(PDPageLabel a, PDPageLabel b);
/* The numbering style, as in PDPageLabelNew; BXAtomNull for a label without numbers. */
TOVK_API BXAtom PDPageLabelGetStyle(PDPageLabel label);
/* Returns the prefix, a PDF text string, and stores its length in bytes. The document owns the bytes, as with
 * KelStringValue. Returns NULL when there is no prefix. */
TOVK_API const char* PDPageLabelGetPrefix(PDPageLabel label, int32_t* length);
/* The number in the label of the range's first page; 1 by default. */
TOVK_API int32_t PDPageLabelGetStart(PDPageLabel label);
/* Returns the label in force on a page, and stores the index where its range begins unless `first` is NULL.
 * For a page without a label it returns the null object and stores -1. */
TOVK_API PDPageLabel PDDocGetPageLabel(PDDoc doc, int32_t index, int32_t* first);
/* Begins a range at the page, or replaces the one that begins there. Raises kBXErrNotPermitted when the
 * document may not be modified. */
TOVK_API void PDDocSetPageLabel(PDDoc doc, int32_t index, PDPageLabel label);
/* Removes the label set on a page, so that the range before it continues there. On page 0 the label becomes
 * plain decimal numbering. Raises kBXErrNotPermitted when the document may not be modified. */
TOVK_API void PDDocRemovePageLabel(PDDoc doc, int32_t index);
/* Writes the page's label, such as "iv", in the host encoding, cut to `size` bytes with the terminator, and
 * returns its length. With a NULL buffer it returns the whole length. A page without a label gets its page
 * number, counted from 1. */
TOVK_API int32_t PDDocGetLabelForPageNum(PDDoc doc, int32_t index, char* buffer, int32_t size);
/* Like PDDocGetLabelForPageNum, but stores the label in the caller's text object. */
TOVK_API void PDDocGetLabelForPageNumEx(PDDoc doc, int32_t index, BXText label);
/* The index of the first page with exactly this label, which is in the host encoding; -1 when there is
 * none. */
TOVK_API int32_t PDDocFindPageNumForLabel(PDDoc doc, const char* label);
/* Like PDDocFindPageNumForLabel, for a label in a text object. */
TOVK_API int32_t PDDocFindPageNumForLabelEx(PDDoc doc, BXText label);

/* ---- Page transitions ---- */

/* Whether the transition is a dictionary with a style. */
TOVK_API BXBool PDTransIsValid(PDTrans trans);
/* The value that stands for no transition. */
TOVK_API PDTrans PDTransNull(void);
/* Returns the object as a transition. Raises kBXErrNoPages unless it is a valid one. */
TOVK_API PDTrans PDTransFromKelObj(KelObj obj);
/* The transition's dictionary; the null object when it is not valid. */
TOVK_API KelObj PDTransGetKelObj(PDTrans trans);
/* Whether both are the same dictionary, or both the null transition. */
TOVK_API BXBool PDTransEqual(PDTrans a, PDTrans b);
/* Returns a new transition, which the document owns. `style` is a name such as Dissolve or Wipe. */
TOVK_API PDTrans PDTransNew(PDDoc doc, BXAtom style, BXFixed seconds);
/* Like PDTransNew, for a KelDoc. */
TOVK_API PDTrans PDTransNewFromKelDoc(KelDoc doc, BXAtom style, BXFixed seconds);
/* The style; the atom of "Unknown" when it cannot be read. */
TOVK_API BXAtom PDTransGetSubtype(PDTrans trans);
/* How long the effect takes, in seconds; 1 by default. Raises for PDTransNull(). */
TOVK_API BXFixed PDTransGetDuration(PDTrans trans);
/* Whether the page has a Trans entry, valid or not. */
TOVK_API BXBool PDPageHasTransition(PDPage page);
/* The transition with which the page appears; PDTransNull() when the page has no valid one. */
TOVK_API PDTrans PDPageGetTransition(PDPage page);
/* Sets the page's transition. PDTransNull() removes it. */
TOVK_API void PDPageSetTransition(PDPage page, PDTrans trans);
/* How long a presentation shows the page, in seconds; -1.0 if the page stays until the user turns it. */
TOVK_API BXFixed PDPageGetDuration(PDPage page);
/* Sets the time that PDPageGetDuration returns; -1.0 removes it. */
TOVK_API void PDPageSetDuration(PDPage page, BXFixed seconds);

/* ---- Thumbnails ---- */

/* Returns the page's thumbnail, to be released with PDThumbRelease; NULL when it has none. Raises
 * kBXErrBadThumb for a damaged one, and from then on returns NULL for all pages of the document. */
TOVK_API PDThumb PDPageAcquireThumb(PDPage page);
/* Releases a thumbnail. NULL is ignored. Raises kBXErrNotLocked if the thumbnail is released more often than
 * it was acquired. */
TOVK_API void PDThumbRelease(PDThumb thumb);
/* Returns a stream of the pixels, to be closed with BXStmClose. `colorSpace` receives DeviceGray, DeviceRGB
 * or Indexed. Any pointer may be NULL. */
TOVK_API BXStm PDThumbGetImageData(PDThumb thumb, int32_t* height, int32_t* width, int32_t* bitsPerComponent,
                                   BXAtom* colorSpace);
/* Returns a stream of the color table, to be closed with BXStmClose, and stores the highest index and the
 * base space. NULL for a thumbnail that is not indexed. */
TOVK_API BXStm PDThumbGetIndexedColorSpace(PDThumb thumb, int32_t* highest, BXAtom* base);

/* ---- Tokens of page contents ---- */

/* Values of PDPageStmToken.type. A name, an operator or a delimiter is a kPDTokenText. */
enum { kPDTokenNone = 0, kPDTokenInteger = 1, kPDTokenReal = 2, kPDTokenText = 4, kPDTokenString = 5 };

enum { kPDTokenHexadecimal = 0x1 }; /* a token's flag: the string was written in hexadecimal */
/* A flag of PDPageStmGetToken. Without it, the first word of a comment comes as a text token that begins with
 * "%", and the rest of the line as ordinary tokens. */
enum { kPDTokenSkipComments = 0x1 };

typedef struct PDPageStmToken {
  uint32_t size; /* ignored */
  uint32_t type; /* kPDTokenNone at the end of the data */
  uint32_t flags;
  int32_t value; /* the value of an integer; the value of a real, as a BXFixed */
  /* The bytes of a string, without a terminator. A kPDTokenText is terminated, and cut to 255 bytes; a name
   * begins with its slash. */
  char text[256];
  uint32_t length; /* the number of bytes in `text`, without the terminator */
} PDPageStmToken;

/* Receives a string of 256 bytes or more. `bytes` are only valid during the call. */
typedef void (*PDPageStmStringProc)(const char* bytes, int32_t length, void* clientData);

/* Reads the next token of decoded page contents, and returns the number of bytes taken. A string of 256 bytes
 * or more goes to `overflow` instead of the token; when `overflow` is NULL, the token gets its first 256
 * bytes. Raises an error for a malformed token, such as 0.0.5, and kBXErrOutOfRange for a real that no
 * BXFixed holds, which sound files have too; the next call then goes on behind it. */
TOVK_API int32_t PDPageStmGetToken(BXStm stream, uint32_t flags, PDPageStmStringProc overflow,
                                   void* clientData, PDPageStmToken* token);

/* Receives the decoded samples of an inline image. They are only valid during the call. */
typedef void (*PDPageStmImageDataProc)(const uint8_t* samples, size_t count, void* clientData);

/* Reads an inline image, from just after the token BI up to and including EI, and returns the number of bytes
 * taken. `resources` is where the name of its color space is looked up; `flags` is not used. `dict` receives
 * the image's dictionary, a new direct object of `doc` that the caller destroys; `dataOffset` and
 * `dataLength` receive the place of the encoded data in the stream. `procedure`, `dataOffset`, `dataLength`
 * and `dict` may be NULL. Raises kBXErrBadImage, kBXErrBadColorSpace, kBXErrUnknownImageFilter,
 * kBXErrImageDataShort (after the procedure has received the samples that were there) and kBXErrExpectedEI.
 */
TOVK_API int32_t PDPageStmGetInlineImage(BXStm stream, uint32_t flags, KelDoc doc, KelObj resources,
                                         PDPageStmImageDataProc procedure, void* clientData,
                                         uint32_t* dataOffset, uint32_t* dataLength, KelObj* dict);

/* ---- For old clients ---- */

/* Does nothing. A print job sets the orientation of its pages itself. */
TOVK_API void PDPageEmitPSOrient(PDPage page);

/* Does nothing. Separations are made by printing. */
TOVK_API void PDPageMakeSeparations(PDPage page);

#endif
