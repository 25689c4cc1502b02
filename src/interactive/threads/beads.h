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
/* Takes the bead off its page and destroys it. Its neighbors are not changed: for when all of them go. */
void destroyWithoutUnlinking(PDBead bead);

/* ---- Repairs before a linearized save, whose readers find articles from the pages ---- */

/* Gives every bead its thread as T. */
void PDDocFixBeadThreadLinks(PDDoc doc);
/* Looks only at the page of the first bead of the first thread. False for a linearized file. */
bool PDDocBeadArraysMissing(PDDoc doc);
/* Lists every bead in the B array of its page. Beads on deleted pages are skipped. */
void PDDocBuildBeadArrays(PDDoc doc);

}  // namespace tovk
