/* Threads and their rings of beads, for the rest of the library. */
#pragma once

#include "support/memory.h"
#include "tovk/pd/threads.h"

namespace tovk {

/* The catalog's Threads array, or the null object. */
KelObj threadsOf(PDDoc doc);
/* The beads in reading order, up to one that is not valid or was met before. Empty when `thread` is not a
 * dictionary. */
Vector<PDBead> beadsOf(PDThread thread);
/* Stores the thread's first bead, which is the one that always refers to its thread. */
void startThreadAt(PDThread thread, PDBead bead);
/* Takes the bead off its page and destroys it. Its neighbors are not changed, so use this only to destroy
 * a whole thread. */
void destroyWithoutUnlinking(PDBead bead);

/* Takes the beads of deleted pages out of their threads, and removes threads that have no other beads. */
void removeBeadsOfDeletedPages(PDDoc doc);

/* ---- Repairs before a linearized save, whose readers find articles from the pages ---- */

/* Gives every bead its thread as T. */
void PDDocFixBeadThreadLinks(PDDoc doc);
/* Whether the pages lack their B arrays, judged by the page of the first thread's first bead. False for a
 * linearized file. */
bool PDDocBeadArraysMissing(PDDoc doc);
/* Lists every bead in the B array of its page. Beads on deleted pages are skipped. */
void PDDocBuildBeadArrays(PDDoc doc);

}  // namespace tovk
