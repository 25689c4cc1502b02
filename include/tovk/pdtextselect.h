/* Selections of text: ranges of the words of a page, to highlight and to copy.
 *
 * A selection holds numbers of words, and no words. Each call takes the visible words of its page from one of
 * the document's own finders (PDDocGetWordFinder), and raises kBXErrBadParameter when a finder of
 * another version still has a word list acquired. After an edit of the page, and after a layer was shown or
 * hidden, the numbers may mean other words: make the selection anew. Once its page or its document is gone, a
 * selection is empty; it must still be destroyed.
 *
 * The calls with "Host" or "Ex" in their names count the bytes of host text, the others those of UTF-16.
 * Every creator returns a selection that the caller destroys, or NULL when an argument is NULL or nothing is
 * selected. */
#ifndef TOVK_PDTEXTSELECT_H
#define TOVK_PDTEXTSELECT_H

#include "tovk/pdword.h"

typedef struct PDTextSelectRec* PDTextSelect;

enum { kPDTextSelectPageEnd = 0x7FFFFFFF };

/* The words from `first` to just before `end`, and the first `endBytes` bytes of word `end`. Numbers are
 * those of PDWordFinderGetNthWord; what lies outside the page or the word is cut off. */
typedef struct PDTextSelectRange {
  int32_t first;
  int32_t end;       /* may be kPDTextSelectPageEnd */
  int32_t startByte; /* the first selected byte of word `first` */
  int32_t endBytes;
} PDTextSelectRange;

/* A run of character offsets, or of word numbers. A count of 0 is taken as 1. */
typedef struct PDHiliteEntry {
  uint16_t first, count;
} PDHiliteEntry;

/* ---- Making and destroying ---- */

/* Selects the words that meet a rectangle in default user space. */
TOVK_API PDTextSelect PDDocCreateTextSelect(PDDoc doc, int32_t page, const BXFixedRect* rect);
/* Like PDDocCreateTextSelect, for text in the host encoding. */
TOVK_API PDTextSelect PDDocCreateTextSelectHost(PDDoc doc, int32_t page, const BXFixedRect* rect);
/* Selects the `count` ranges, which are copied. */
TOVK_API PDTextSelect PDTextSelectCreateRanges(PDPage page, const PDTextSelectRange* ranges, int32_t count);
/* Like PDTextSelectCreateRanges, for text in the host encoding. */
TOVK_API PDTextSelect PDTextSelectCreateRangesHost(PDPage page, const PDTextSelectRange* ranges,
                                                   int32_t count);
/* Another name for PDTextSelectCreateRangesHost. */
TOVK_API PDTextSelect PDTextSelectCreateRangesEx(PDPage page, const PDTextSelectRange* ranges, int32_t count);
/* Selects the whole words that contain any of these character offsets (see tovk/pdword.h). */
TOVK_API PDTextSelect PDTextSelectCreatePageHilite(PDPage page, const PDHiliteEntry* offsets, int32_t count);
/* Like PDTextSelectCreatePageHilite, for text in the host encoding. */
TOVK_API PDTextSelect PDTextSelectCreatePageHiliteHost(PDPage page, const PDHiliteEntry* offsets,
                                                       int32_t count);
/* Like PDTextSelectCreatePageHiliteHost, with the words that a finder of `version` finds. */
TOVK_API PDTextSelect PDTextSelectCreatePageHiliteEx(PDPage page, const PDHiliteEntry* offsets, int32_t count,
                                                     int16_t version);
/* Selects the words with these numbers. */
TOVK_API PDTextSelect PDTextSelectCreateWordHilite(PDPage page, const PDHiliteEntry* words, int32_t count);
/* Like PDTextSelectCreateWordHilite, for text in the host encoding. */
TOVK_API PDTextSelect PDTextSelectCreateWordHiliteHost(PDPage page, const PDHiliteEntry* words,
                                                       int32_t count);
/* Like PDTextSelectCreateWordHiliteHost, with the words that a finder of `version` finds. */
TOVK_API PDTextSelect PDTextSelectCreateWordHiliteEx(PDPage page, const PDHiliteEntry* words, int32_t count,
                                                     int16_t version);
/* Selects the text of `words`, which any finder may have found on the page. A NULL argument raises
 * kBXErrBadParameter. */
TOVK_API PDTextSelect PDWordCreateTextSelect(PDPage page, const PDWord* words, uint32_t count);
/* Frees the selection. Ignores NULL. */
TOVK_API void PDTextSelectDestroy(PDTextSelect selection);

/* ---- Reading ---- */

/* Returns the number of the selection's page; -1 for NULL, and when the page is gone. */
TOVK_API int32_t PDTextSelectGetPage(PDTextSelect selection);
/* Returns the number of ranges in the selection; 0 for NULL. */
TOVK_API int32_t PDTextSelectGetRangeCount(PDTextSelect selection);
/* Returns a range, which belongs to the selection, and copies it unless `copy` is NULL. Returns NULL when
 * `index` is the count; any other index out of range raises kBXErrBadParameter. */
TOVK_API const PDTextSelectRange* PDTextSelectGetRange(PDTextSelect selection, int32_t index,
                                                       PDTextSelectRange* copy);
/* Stores the rectangle around the selected text. Its left edge is beyond its right when there is none, or
 * only text without a place (see tovk/pdword.h). */
TOVK_API void PDTextSelectGetBoundingRect(PDTextSelect selection, BXFixedRect* rect);
/* Like PDTextSelectGetBoundingRect, with the words of the document's finder for the host encoding. */
TOVK_API void PDTextSelectGetBoundingRectHost(PDTextSelect selection, BXFixedRect* rect);

/* Both procedures return false to stop. What they are given is valid during the call. */
typedef BXBool (*PDTextSelectQuadProc)(void* clientData, int32_t page, const BXFixedQuad* quad);
typedef BXBool (*PDTextSelectTextProc)(void* clientData, PDFont font, BXFixed size, PDColorValue color,
                                       const char* text, int32_t length);

/* Calls `procedure` for the quads to highlight: those of words, of characters where a word is cut, and of a
 * space in which a range begins or ends. A NULL procedure raises kBXErrBadParameter. */
TOVK_API void PDTextSelectEnumQuads(PDTextSelect selection, PDTextSelectQuadProc procedure, void* clientData);
/* Calls `procedure` for each stretch of a word in one style, with the space or the CR LF that follows it. The
 * text is UTF-16 with the high byte first. */
TOVK_API void PDTextSelectEnumText(PDTextSelect selection, PDTextSelectTextProc procedure, void* clientData);
/* Like PDTextSelectEnumText, but first switches the selection for good to the words of the Unicode finder,
 * even if it was made for the host encoding. */
TOVK_API void PDTextSelectEnumTextUCS(PDTextSelect selection, PDTextSelectTextProc procedure,
                                      void* clientData);
/* As PDTextSelectEnumText, but delivers host text. */
TOVK_API void PDTextSelectEnumTextHost(PDTextSelect selection, PDTextSelectTextProc procedure,
                                       void* clientData);

#endif
