/* The content of a page, parsed once and shared by all clients that edit it. `self` tells the clients apart;
 * an application that is the only one passes NULL. */
#ifndef TOVK_PDE_PAGE_CONTENT_H
#define TOVK_PDE_PAGE_CONTENT_H

#include "tovk/pde/content.h"

/* Returns the page's content, or NULL when it cannot be parsed, damage hides a part of it, memory is short,
 * or some of its bytes have not arrived yet. PDEContentCreateFromKelObj, given the page's dictionary, raises
 * the reason. If the damaged part may be lost, set the preference RepairContent (PDEPrefGet) and try again.
 *
 * Give the content back with PDPageReleasePDEContent, not PDERelease. A client can keep it over saves, and go
 * on editing. When other functions have changed the page, by a watermark for example, acquire it again: that
 * parses it anew. A content that was acquired before stays usable, but is no longer tied to the page. */
TOVK_API PDEContent PDPageAcquirePDEContent(PDPage page, BXExtension self);
/* Undoes one PDPageAcquirePDEContent, and returns how many acquisitions of the page's content remain. Changes
 * that were not written are not undone: they may be there at the next acquisition. To drop them, call
 * PDPageNotifyContentsDidChange first. */
TOVK_API int32_t PDPageReleasePDEContent(PDPage page, BXExtension self);
/* Writes the acquired content into the page's Contents and Resources, and tells the other holders. Raises
 * kBXErrBadParameter when the content that `self` acquired last is no longer tied to the page. Does nothing
 * for a page whose content is not cached, and not held by `self`. */
TOVK_API void PDPageSetPDEContentCanRaise(PDPage page, BXExtension self);
/* Like PDPageSetPDEContentCanRaise, but returns false instead of raising. */
TOVK_API BXBool PDPageSetPDEContent(PDPage page, BXExtension self);

/* Stores the PDEContentToKelObj flags with which the page's content will be written. Returns false, and
 * stores 0, when the content is not cached. */
TOVK_API BXBool PDPageGetPDEContentFlags(PDPage page, uint32_t* flags);
/* Sets the PDEContentToKelObj flags with which the page's content will be written; kPDEContentToForm is
 * ignored. Returns false when the content is not cached. */
TOVK_API BXBool PDPageSetPDEContentFlags(PDPage page, uint32_t flags);

enum { kPDEMaxPageFilters = 4 };

/* Stores the number and the names of the filters with which the page's content will be written. At first they
 * are the first two filters of its first content stream. Unless `filters` is NULL, `*filters` must point to
 * an array of kPDEMaxPageFilters names, which the function fills. Returns false when the content is not
 * cached. */
TOVK_API BXBool PDPageGetPDEContentFilters(PDPage page, int32_t* count, BXAtom** filters);
/* Sets the filters with which the page's content will be written, at most kPDEMaxPageFilters. Returns false
 * when the content is not cached. */
TOVK_API BXBool PDPageSetPDEContentFilters(PDPage page, int32_t count, const BXAtom* filters);

/* Receives a content and its page. `page` is NULL when the page no longer exists. */
typedef void (*PDPagePDEContentProc)(PDPage page, PDEContent content);

/* Registers `procedure` to be called when another client changes a content that `self` holds. */
TOVK_API void PDPageRegisterForPDEContentChanged(PDPagePDEContentProc procedure, BXExtension self);
/* Undoes PDPageRegisterForPDEContentChanged with the same arguments. */
TOVK_API void PDPageUnRegisterForPDEContentChanged(PDPagePDEContentProc procedure, BXExtension self);
/* Registers `procedure` to be called when any page's content leaves the cache. It is never called if `self`
 * is NULL. */
TOVK_API void PDPageRegisterForPDEContentNotCached(PDPagePDEContentProc procedure, BXExtension self);
/* Undoes PDPageRegisterForPDEContentNotCached with the same arguments. */
TOVK_API void PDPageUnRegisterForPDEContentNotCached(PDPagePDEContentProc procedure, BXExtension self);
/* Tells the other holders that `self` has changed the content. */
TOVK_API void PDPagePDEContentWasChanged(PDPage page, BXExtension self);
/* From now on, the page's cached content is kept even when other functions change the page. */
TOVK_API void PDPageSuspendPDEContentChanged(PDPage page);
/* Ends what PDPageSuspendPDEContentChanged began. Changes in between stay unnoticed. */
TOVK_API void PDPageResumePDEContentChanged(PDPage page);

#endif
