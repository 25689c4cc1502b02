/* Reading and writing content one element at a time, without holding all of it. */
#ifndef TOVK_PDE_STREAMING_H
#define TOVK_PDE_STREAMING_H

#include "tovk/pde/content.h"

/* Reads what PDEContentCreateFromKelObj would parse; `resources` may be the null object. Marked content comes
 * as PDEBeginContainer and PDEEndContainer. Raises kBXErrNotPermitted unless the document allows exporting.
 */
TOVK_API PDEReader PDEReaderCreateFromKelObj(KelObj contents, KelObj resources);
/* The same for the contents of a page. */
TOVK_API PDEReader PDEReaderCreateFromPDPage(PDPage page);
/* Parses as far as the next element. A syntax error is raised once; after it there are no more elements. */
TOVK_API BXBool PDEReaderHasMoreElements(PDEReader reader);
/* Returns the next element, which the caller releases, or NULL at the end. */
TOVK_API PDEElement PDEReaderGetNextElem(PDEReader reader);
/* Ends the reading and releases the reader. */
TOVK_API void PDEReaderClose(PDEReader reader);

/* Writes new contents for a page, which gets them when the writer is closed. */
TOVK_API PDEWriter PDEWriterCreateFromPDPage(PDPage page);
/* Writes a stream of `doc`, which PDEWriterToKelObj returns. */
TOVK_API PDEWriter PDEWriterCreateFromKelDoc(KelDoc doc);
/* The same with the attributes of a form; NULL stands for zeros. */
TOVK_API PDEWriter PDEWriterCreateFromKelDocEx(KelDoc doc, const PDEContentAttrs* attrs, uint32_t size);
/* Writes an element at once. After an error, or after PDEWriterToKelObj, raises kBXErrBadParameter. */
TOVK_API void PDEWriterPut(PDEWriter writer, PDEElement element);
/* Finishes as PDEContentToKelObj does; the page of the writer stays as it is. `reserved` is not read. */
TOVK_API void PDEWriterToKelObj(PDEWriter writer, uint32_t flags, uintptr_t reserved,
                                const PDEFilterArray* filters, KelObj* stream, KelObj* resources);
/* Gives a page what was written, unless the writer has finished or failed, and releases the writer. */
TOVK_API void PDEWriterClose(PDEWriter writer);

#endif
