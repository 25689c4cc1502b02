/* Memory.
 *
 * Blocks of the calling thread's heap, aligned to 16 bytes. They are freed on the thread that made them, and
 * none outlives its last TOVKTerm. */
#ifndef TOVK_BX_MEMORY_H
#define TOVK_BX_MEMORY_H

#include "tovk/bx/types.h"

/* Allocates a block. Returns NULL when there is no memory, or the library is not started on this thread. */
TOVK_API void* BXmalloc(size_t size);
/* Resizes a block, or allocates one for a NULL `pointer`. Returns NULL, and leaves the block as it was, when
 * there is no memory. */
TOVK_API void* BXrealloc(void* pointer, size_t size);
/* Frees a block of BXmalloc, or one that a function returned for the caller to free. NULL is ignored. */
TOVK_API void BXfree(void* pointer);

/* Empties the library's caches until `target` bytes are available or nothing is left. Returns the bytes
 * gained. */
TOVK_API size_t BXPurgeMemory(size_t target);

#endif
