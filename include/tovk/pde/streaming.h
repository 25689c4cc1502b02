/* Reading and writing content one element at a time, without holding all of it. */
#ifndef TOVK_PDE_STREAMING_H
#define TOVK_PDE_STREAMING_H

#include "tovk/pde/content.h"

/* Returns a reader of `contents`, which is as for PDEContentCreateFromKelObj; `resources` may be the null
 * object. Marked content comes as PDEBeginContainer and PDEEndContainer. Raises kBXErrNotPermitted unless the
 * document allows exporting. */
TOVK_API PDEReader PDEReaderCreateFromKelObj(KelObj contents, KelObj resources);
/* Like PDEReaderCreateFromKelObj for the contents of a page. */
TOVK_API PDEReader PDEReaderCreateFromPDPage(PDPage page);
/* Parses as far as the next element, and returns whether there is one. A syntax error is raised once; after
 * it there are no more elements. */
TOVK_API BXBool PDEReaderHasMoreElements(PDEReader reader);
/* Returns the next element, which the caller releases, or NULL at the end. */
TOVK_API PDEElement PDEReaderGetNextElem(PDEReader reader);
/* Ends the reading and releases the reader. */
TOVK_API void PDEReaderClose(PDEReader reader);

/* Returns a writer of new contents for a page. The page gets them when the writer is closed. */
TOVK_API PDEWriter PDEWriterCreateFromPDPage(PDPage page);
/* Returns a writer of a new stream of `doc`. PDEWriterToKelObj hands out the stream. */
TOVK_API PDEWriter PDEWriterCreateFromKelDoc(KelDoc doc);
/* Like PDEWriterCreateFromKelDoc. `attrs` has the BBox and the Matrix for a stream that PDEWriterToKelObj
 * makes a form; NULL stands for a record of zeros. */
TOVK_API PDEWriter PDEWriterCreateFromKelDocEx(KelDoc doc, const PDEContentAttrs* attrs, uint32_t size);
/* Writes an element at once. After an error, or after PDEWriterToKelObj, raises kBXErrBadParameter. */
TOVK_API void PDEWriterPut(PDEWriter writer, PDEElement element);
/* Ends the writing, and stores the stream and its resources as PDEContentToKelObj does. If the writer was
 * made for a page, that page is not changed. Of the `flags` of PDEContentToKelObj, only kPDEContentToForm has
 * an effect. `reserved` is not read. */
TOVK_API void PDEWriterToKelObj(PDEWriter writer, uint32_t flags, uintptr_t reserved,
                                const PDEFilterArray* filters, KelObj* stream, KelObj* resources);
/* Releases the writer. A writer that was made for a page first replaces the page's contents, unless it has
 * failed or PDEWriterToKelObj was called. The page keeps its default color spaces. */
TOVK_API void PDEWriterClose(PDEWriter writer);

#endif
