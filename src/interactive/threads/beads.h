/* Threads and their rings of beads, for the rest of the library. */
#pragma once

#include "support/memory.h"
#include "tovk/pd/threads.h"

namespace tovk {

/* The catalog's Threads array, or the null object. */
KelObj threadsOf(PDDoc doc);
/* The beads in reading order, up to one that is not valid or was met before. None for what is no thread. */
Vector<PDBead> beadsOf(PDThread thread);

/* ---- Repairs before a linearized save, whose readers find articles from the pages ---- */

/* Gives every bead its thread as T. */
void PDDocFixBeadThreadLinks(PDDoc doc);
/* Judges by the page of the first bead. A file that is linearized already has its arrays. */
bool PDDocBeadArraysMissing(PDDoc doc);
/* Lists every bead in the B array of its page. Beads on deleted pages are skipped. */
void PDDocBuildBeadArrays(PDDoc doc);

}  // namespace tovk
