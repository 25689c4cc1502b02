/* Memory.
 *
 * Blocks of the calling thread's heap, aligned to 16 bytes. They are freed on the thread that made them, and
 * none outlives its last TOVKTerm. */
#ifndef TOVK_BX_MEMORY_H
#define TOVK_BX_MEMORY_H

#include "tovk/bx/types.h"

/* Returns NULL when there is no memory, or the thread is not started. */
TOVK_API void* BXmalloc(size_t size);
/* As realloc: NULL leaves the old block as it was, and a NULL `pointer` allocates. */
TOVK_API void* BXrealloc(void* pointer, size_t size);
/* Frees a block of BXmalloc, or one that a function returned for the caller to free. NULL is ignored. */
TOVK_API void BXfree(void* pointer);

/* Empties the library's caches until `target` bytes are available or nothing is left. Returns the bytes
 * gained. */
TOVK_API size_t BXPurgeMemory(size_t target);

#endif
