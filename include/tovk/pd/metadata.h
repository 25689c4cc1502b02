/* What a document says about itself: version, information, XMP metadata, catalog entries. */
#ifndef TOVK_PD_METADATA_H
#define TOVK_PD_METADATA_H

#include "tovk/pd/types.h"

/* ---- The catalog ---- */

/* What a viewer shows beside the pages. */
enum {
  kPDPageModeNone = 0, /* the document does not say; setting it removes the entry */
  kPDPageModeUseNone = 1,
  kPDPageModeUseThumbs = 2,
  kPDPageModeUseOutlines = 3,
  kPDPageModeFullScreen = 4,
  kPDPageModeUseOC = 6,
  kPDPageModeUseAttachments = 7
};

/* How a viewer arranges the pages. */
enum {
  kPDLayoutNone, /* the document does not say; setting it removes the entry */
  kPDLayoutSinglePage,
  kPDLayoutOneColumn,
  kPDLayoutTwoColumnLeft,
  kPDLayoutTwoColumnRight,
  kPDLayoutTwoPageLeft,
  kPDLayoutTwoPageRight
};

/* Stores the PDF version, such as 1 and 4. */
TOVK_API void PDDocGetVersion(PDDoc doc, uint16_t* major, uint16_t* minor);
/* Copies at most `size` bytes of a file identifier, and returns their number; 0 when there is none. `which`
 * is 0 for the permanent one and 1 for the one that each save changes. */
TOVK_API int32_t PDDocGetID(PDDoc doc, int32_t which, uint8_t* buffer, int32_t size);
/* Returns a kPDPageMode value. For a document that opens in full-screen mode, the mode after leaving it. */
TOVK_API int32_t PDDocGetPageMode(PDDoc doc);
/* Sets the mode that PDDocGetPageMode returns; kPDPageModeFullScreen acts like PDDocSetFullScreen. Raises
 * kBXErrBadParameter for an unknown mode, and kBXErrNotPermitted. */
TOVK_API void PDDocSetPageMode(PDDoc doc, int32_t mode);
/* Whether the document opens in full-screen mode. */
TOVK_API BXBool PDDocGetFullScreen(PDDoc doc);
/* Sets whether the document opens in full-screen mode. The page mode is remembered, and applies again when
 * full-screen mode is switched off. Raises kBXErrNotPermitted. */
TOVK_API void PDDocSetFullScreen(PDDoc doc, BXBool on);
/* Returns a kPDLayout value. */
TOVK_API int32_t PDDocGetPageLayout(PDDoc doc);
/* Sets a kPDLayout value. Raises kBXErrBadParameter for an unknown layout, and kBXErrNotPermitted. */
TOVK_API void PDDocSetPageLayout(PDDoc doc, int32_t layout);
/* What a viewer does on opening: an action, a destination, or the null object. */
TOVK_API KelObj PDDocGetOpenAction(PDDoc doc);
/* Sets the action or destination for opening; the null object removes it. Raises kBXErrNotPermitted. */
TOVK_API void PDDocSetOpenAction(PDDoc doc, KelObj action);
/* PDDocSetOpenAction with the null object. */
TOVK_API void PDDocRemoveOpenAction(PDDoc doc);

/* ---- Document information ----
 *
 * Keys are "Title", "Author", "Subject", "Keywords", "Creator", "Producer", "CreationDate", "ModDate", or the
 * client's own. Values are PDF text strings, not UTF-8: PDFDocEncoding, or UTF-16 after a byte order mark, so
 * they may contain zero bytes. BXTextFromSizedPDText and BXTextGetPDTextCopy convert them. */

/* Copies at most `size` - 1 bytes of a value and a zero, and returns the number of bytes copied, without the
 * zero. With a NULL buffer it returns the whole length. Returns 0 when there is no such entry. Where the XMP
 * metadata is newer, its value is returned: so change entries with PDDocSetInfo, not with KelDictPut. Several
 * authors in the XMP metadata are separated by a semicolon and a space. */
TOVK_API int32_t PDDocGetInfo(PDDoc doc, const char* key, char* buffer, int32_t size);
/* Stores `length` bytes, in the information dictionary and in the XMP metadata. Does nothing in a document
 * that was created with kPDDocCreateNoMetadata. */
TOVK_API void PDDocSetInfo(PDDoc doc, const char* key, const char* value, int32_t length);
/* Whether the document has been trapped for printing: the atom of "True", "False" or "Unknown"; BXAtomNull
 * when the document does not say. */
TOVK_API BXAtom PDDocGetTrapped(PDDoc doc);
/* Stores one of the names that PDDocGetTrapped returns, in the information dictionary and in the XMP
 * metadata; BXAtomNull removes it from both. */
TOVK_API void PDDocSetTrapped(PDDoc doc, BXAtom trapped);

/* ---- XMP metadata ----
 * The caller still owns the texts that it passes. Returned texts are new: free them with BXTextDestroy. */

/* Returns the whole packet, which is made from the information dictionary when the file has none. Empty when
 * the file's packet is damaged. */
TOVK_API BXText PDDocGetXAPMetadata(PDDoc doc);
/* Replaces the whole packet, and rebuilds the information dictionary from the new packet; only what the old
 * packet lacked stays there. Raises kBXErrNotXMP, which changes nothing, and kBXErrNotPermitted. */
TOVK_API void PDDocSetXAPMetadata(PDDoc doc, BXText metadata);
/* Returns the value of one property; empty when there is none. `nameSpace` is its URI. `path` names the
 * property, or a part of it: "creator[2]", "title[?xml:lang='de']", "DerivedFrom/documentID". */
TOVK_API BXText PDDocGetXAPMetadataProperty(PDDoc doc, BXText nameSpace, BXText path);
/* Sets one property; `prefix` is for a namespace that the packet does not have yet. The information
 * dictionary is updated to match. Raises kBXErrNotXMP when the file's packet is damaged, and
 * kBXErrNotPermitted. Of a title in several languages, only the default one is set. */
TOVK_API void PDDocSetXAPMetadataProperty(PDDoc doc, BXText nameSpace, BXText prefix, BXText path,
                                          BXText value);
/* Updates the XMP metadata from the information dictionary and sets its DocumentID and InstanceID, as a save
 * does. No object of the document changes. */
TOVK_API void PDDocCalculateImplicitMetadata(PDDoc doc);
/* Returns the keywords of the information dictionary, pdf:Keywords and dc:subject, each once, separated by a
 * semicolon and a space. One that has a comma, a semicolon or a quote itself is in quotes. If dc:subject has
 * only one item, that may be a list of keywords too. */
TOVK_API BXText PDDocGetMergedXAPKeywords(PDDoc doc);
/* Stores the result of PDDocGetMergedXAPKeywords in the information dictionary, pdf:Keywords and dc:subject.
 * Raises kBXErrNotPermitted. */
TOVK_API void PDDocMergeXAPKeywords(PDDoc doc);

#endif
