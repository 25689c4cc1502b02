/* Inserting, replacing and moving pages.
 *
 *     PDDocInsertPages(book, kPDLastPage, chapter, 0, kPDAllPages, kPDInsertAll, NULL, NULL, NULL, NULL);
 *
 * The source may be the target itself, and may be closed afterwards. Monitors and cancel procedures may be
 * NULL. All three functions raise kBXErrBadParameter for pages that a document does not have, and
 * kBXErrNotPermitted when the security of either document forbids the change. Pages of an encrypted source
 * can only be copied with its owner's password, whatever else it permits. */
#ifndef TOVK_PD_MERGING_H
#define TOVK_PD_MERGING_H

#include "tovk/pd/types.h"

enum {
  /* Copy all bookmarks of the source, under a new top-level bookmark that has the source's file name as its
   * title (none if it has no file). A target without pages gets them without that bookmark. */
  kPDInsertBookmarks = 0x0001,
  /* Copy the article threads, with their beads on the inserted pages. */
  kPDInsertThreads = 0x0002,
  /* Insert all pages of the source, whatever `startPage` and `numPages` are, and copy its bookmarks and named
   * destinations too. A link to a named destination that only the other document has works from then on.
   * Attached files are not copied: enter a KelObjCopy of each file specification in the target's
   * EmbeddedFiles tree (PDDocCreateNameTree, PDNameTreePut). */
  kPDInsertAll = 0x1000
};

/* Copies `numPages` pages (kPDAllPages: up to the last) of the source, starting at `startPage`, and inserts
 * them after page `insertAfter` (or kPDBeforeFirstPage, kPDLastPage) of the target. Their annotations, layers
 * and tags come with them. Each call copies the layers anew; the pages of one call share them. Links and
 * bookmarks to pages that are not copied lead nowhere. A copied font that the target has already is merged
 * with the target's. Page labels are not copied. A target without pages takes the source's title, subject,
 * author, creator and producer in place of its own.
 *
 * Form fields join the target's form. A field of the same full name gains the widgets. It keeps its value, or
 * takes the new one if it is blank; a widget of another field type is left out, which is noted on the
 * document.
 *
 * A cancel raises nothing and keeps the pages copied so far, which are the last of the range. When copying
 * fails, the new pages are removed again; when only bookmarks, threads, tags or form fields fail, the pages
 * stay and the error is raised. Raises kBXErrSourceTooNew for a source of PDF 2.0 or later, and
 * kBXErrNoSpaceForPages when the target's volume is too full. */
TOVK_API void PDDocInsertPages(PDDoc target, int32_t insertAfter, PDDoc source, int32_t startPage,
                               int32_t numPages, uint16_t flags, const BXProgressMonitorProcs* monitor,
                               void* monitorData, BXCancelProc cancel, void* cancelData);

/* Gives `numPages` pages of the target (kPDAllPages: up to its last) the contents, resources, thumbnails and
 * boxes of source pages. Their annotations, and links to them, stay. `mergeTextAnnots` adds the source's
 * notes whose text the page does not have yet. Pages replaced before a failure or a cancel stay replaced. */
TOVK_API void PDDocReplacePages(PDDoc target, int32_t startPage, PDDoc source, int32_t sourceStartPage,
                                int32_t numPages, BXBool mergeTextAnnots,
                                const BXProgressMonitorProcs* monitor, void* monitorData, BXCancelProc cancel,
                                void* cancelData);

/* Moves a page to follow page `moveAfter` (or kPDBeforeFirstPage). Both indexes are those from before the
 * move. A label that is set for this page alone moves with it. Otherwise the page is numbered like the pages
 * before it, and those behind it count on. A page that comes to the front from another range of labels is
 * named "1", even if the next page is too. */
TOVK_API void PDDocMovePage(PDDoc doc, int32_t moveAfter, int32_t pageToMove);

#endif
