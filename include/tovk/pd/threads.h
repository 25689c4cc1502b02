/* Article threads. A thread leads the reader through a ring of beads, each a rectangle on a page.
 *
 * Threads and beads are dictionaries: they belong to their document and are never released. The null object
 * stands for none. Functions that need a thread raise kBXErrBadThread for an object that is not a
 * dictionary, except PDThreadGetInfo, which returns 0, and PDThreadDestroy, which does not check. In a
 * damaged file a ring may never come back to its first bead, so a walk of your own must remember the beads
 * that it has seen.
 *
 * PDDocDeletePages also destroys the beads on the deleted pages, and removes a thread that had no others.
 */
#ifndef TOVK_PD_THREADS_H
#define TOVK_PD_THREADS_H

#include "tovk/pd/types.h"

typedef KelObj PDBead;

/* ---- The threads of a document ----
 * Adding and removing raise kBXErrNotPermitted when the document may not be modified. */

/* The number of threads that the catalog lists. */
TOVK_API int32_t PDDocGetNumThreads(PDDoc doc);
/* The thread at `index`, from 0. Raises kBXErrBadThread when there is none. */
TOVK_API PDThread PDDocGetThread(PDDoc doc, int32_t index);
/* The thread's index; -1 when the document does not list it. */
TOVK_API int32_t PDDocGetThreadIndex(PDDoc doc, PDThread thread);
/* Lists the thread after the index `addAfter`; -1 puts it first, -2 last. */
TOVK_API void PDDocAddThread(PDDoc doc, int32_t addAfter, PDThread thread);
/* Removes the thread at `index`, and destroys it with its beads unless it is listed a second time. Raises
 * kBXErrBadThread for an index out of range. */
TOVK_API void PDDocRemoveThread(PDDoc doc, int32_t index);

/* ---- Threads ---- */

/* Returns a new, empty thread that the document does not list yet. Raises kBXErrNotPermitted when the
 * document may not be modified. */
TOVK_API PDThread PDThreadNew(PDDoc doc);
/* Destroys only the thread's dictionary; for a listed thread use PDDocRemoveThread. */
TOVK_API void PDThreadDestroy(PDThread thread);
/* Whether the object is a dictionary. */
TOVK_API BXBool PDThreadIsValid(PDThread thread);
/* The thread's dictionary; the null object when the thread is not valid. */
TOVK_API KelObj PDThreadGetKelObj(PDThread thread);
/* The object as a thread. Raises kBXErrBadThread when it is not a dictionary. */
TOVK_API PDThread PDThreadFromKelObj(KelObj obj);
/* The bead at which the article starts; the null object for an empty thread. */
TOVK_API PDBead PDThreadGetFirstBead(PDThread thread);
/* Makes the article start at `bead`, whose whole ring then belongs to the thread, and to no other. The null
 * object empties the thread. Raises kBXErrBadBead for any other object that is no dictionary. */
TOVK_API void PDThreadSetFirstBead(PDThread thread, PDBead bead);
/* Copies at most `size` - 1 bytes of an entry such as "Title" and a zero, and returns the number of bytes
 * copied. With a NULL buffer, returns the whole length. 0 when there is no such entry. */
TOVK_API int32_t PDThreadGetInfo(PDThread thread, const char* key, char* buffer, int32_t size);
/* Sets an entry such as "Title" or "Author" to `length` bytes of PDF text. */
TOVK_API void PDThreadSetInfo(PDThread thread, const char* key, const char* value, int32_t length);

/* ---- Beads ---- */

/* Returns a new bead on the page, which is alone in its ring. Raises kBXErrNotPermitted when the document may
 * not be modified. */
TOVK_API PDBead PDBeadNew(PDPage page, const BXFixedRect* rect);
/* Takes the bead out of its ring and off its page, and destroys it. */
TOVK_API void PDBeadDestroy(PDBead bead);
/* Puts `newBead` into the ring after `bead`. If `newBead` is in another thread, or in a ring with other
 * beads, it is taken out first. Raises kBXErrBadBead unless they are two beads of one document. */
TOVK_API void PDBeadInsert(PDBead bead, PDBead newBead);
/* Whether the object is a dictionary with a rectangle. */
TOVK_API BXBool PDBeadIsValid(PDBead bead);
/* Whether both are the same object. */
TOVK_API BXBool PDBeadEqual(PDBead bead, PDBead other);
/* The bead's dictionary; the null object when the bead is not valid. */
TOVK_API KelObj PDBeadGetKelObj(PDBead bead);
/* The object as a bead. Raises kBXErrBadBead when it is not a valid one. */
TOVK_API PDBead PDBeadFromKelObj(KelObj obj);
/* The next bead of the ring: the first follows the last. Returns the null object for the null object. */
TOVK_API PDBead PDBeadGetNext(PDBead bead);
/* The previous bead of the ring: the last precedes the first. Returns the null object for the null
 * object. */
TOVK_API PDBead PDBeadGetPrev(PDBead bead);
/* The thread that the bead's ring belongs to, or the null object. */
TOVK_API PDThread PDBeadGetThread(PDBead bead);
/* The bead's place in its thread, from 0; -1 when it belongs to no thread. */
TOVK_API int32_t PDBeadGetIndex(PDBead bead);
/* The page that the bead lies on; release it with PDPageRelease. `doc` is the bead's document. NULL when that
 * page has been deleted. */
TOVK_API PDPage PDBeadAcquirePage(PDBead bead, PDDoc doc);
/* Moves the bead to another page of its document. Its place in the ring stays. */
TOVK_API void PDBeadSetPage(PDBead bead, PDPage page);
/* The rectangle in default user space; all zeros when the bead has none. */
TOVK_API void PDBeadGetRect(PDBead bead, BXFixedRect* rect);
/* Sets the rectangle, in default user space. */
TOVK_API void PDBeadSetRect(PDBead bead, const BXFixedRect* rect);

#endif
