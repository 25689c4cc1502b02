/* Article threads. A thread leads the reader through a ring of beads, each a rectangle on a page.
 *
 * Threads and beads are dictionaries: they belong to their document and are never released. The null object
 * stands for none. Functions that need a thread raise kBXErrBadThread for anything else. In a damaged file a
 * ring may never come back to its first bead, so a walk of your own must remember the beads that it has seen.
 */
#ifndef TOVK_PD_THREADS_H
#define TOVK_PD_THREADS_H

#include "tovk/pd/types.h"

typedef KelObj PDBead;

/* ---- The threads of a document ----
 * Adding and removing raise kBXErrNotPermitted when the document may not be modified. */

TOVK_API int32_t PDDocGetNumThreads(PDDoc doc);
/* `index` counts from 0. */
TOVK_API PDThread PDDocGetThread(PDDoc doc, int32_t index);
/* -1 when the document does not list the thread. */
TOVK_API int32_t PDDocGetThreadIndex(PDDoc doc, PDThread thread);
/* Lists the thread after the index `addAfter`; -1 puts it first, -2 last. */
TOVK_API void PDDocAddThread(PDDoc doc, int32_t addAfter, PDThread thread);
/* Removes the thread, and destroys it with its beads. */
TOVK_API void PDDocRemoveThread(PDDoc doc, int32_t index);

/* ---- Threads ---- */

/* An empty thread that is not listed yet. Raises kBXErrNotPermitted when the document may not be modified. */
TOVK_API PDThread PDThreadNew(PDDoc doc);
/* Destroys only the thread's dictionary; for a listed thread use PDDocRemoveThread. */
TOVK_API void PDThreadDestroy(PDThread thread);
/* Whether the object is a dictionary. */
TOVK_API BXBool PDThreadIsValid(PDThread thread);
/* The null object when the thread is not valid. */
TOVK_API KelObj PDThreadGetKelObj(PDThread thread);
/* Raises when the object is not a valid thread. */
TOVK_API PDThread PDThreadFromKelObj(KelObj obj);
/* The null object for an empty thread, both ways. */
TOVK_API PDBead PDThreadGetFirstBead(PDThread thread);
TOVK_API void PDThreadSetFirstBead(PDThread thread, PDBead bead);
/* Copies at most `size` - 1 bytes of an entry such as "Title" and a zero, and returns the number of bytes
 * copied. With a NULL buffer, returns the whole length. 0 when there is no such entry. */
TOVK_API int32_t PDThreadGetInfo(PDThread thread, const char* key, char* buffer, int32_t size);
TOVK_API void PDThreadSetInfo(PDThread thread, const char* key, const char* value, int32_t length);

/* ---- Beads ---- */

/* A ring of one bead on the page. Raises kBXErrNotPermitted when the document may not be modified. */
TOVK_API PDBead PDBeadNew(PDPage page, const BXFixedRect* rect);
/* Takes the bead out of its ring and off its page, and destroys it. */
TOVK_API void PDBeadDestroy(PDBead bead);
/* Puts `newBead` into the ring after `bead`. */
TOVK_API void PDBeadInsert(PDBead bead, PDBead newBead);
/* Whether the object is a dictionary with a rectangle. */
TOVK_API BXBool PDBeadIsValid(PDBead bead);
/* Whether both are the same object. */
TOVK_API BXBool PDBeadEqual(PDBead bead, PDBead other);
/* The null object when the bead is not valid. */
TOVK_API KelObj PDBeadGetKelObj(PDBead bead);
/* Raises kBXErrBadBead when the object is not a valid bead. */
TOVK_API PDBead PDBeadFromKelObj(KelObj obj);
/* The neighbors in the ring: the first bead follows the last. */
TOVK_API PDBead PDBeadGetNext(PDBead bead);
TOVK_API PDBead PDBeadGetPrev(PDBead bead);
/* The null object when the ring belongs to no thread. */
TOVK_API PDThread PDBeadGetThread(PDBead bead);
/* Its place in its thread, from 0; -1 when it has none. */
TOVK_API int32_t PDBeadGetIndex(PDBead bead);
/* Release the page with PDPageRelease. NULL when the bead's page is not in the document. */
TOVK_API PDPage PDBeadAcquirePage(PDBead bead, PDDoc doc);
/* Moves the bead to the page. */
TOVK_API void PDBeadSetPage(PDBead bead, PDPage page);
/* The rectangle in default user space. */
TOVK_API void PDBeadGetRect(PDBead bead, BXFixedRect* rect);
TOVK_API void PDBeadSetRect(PDBead bead, const BXFixedRect* rect);

#endif
