/* A walk over everything that can be reached from an object. By default the walk writes the objects as
 * XML.
 *
 * The walker visits each object once. It has a list of callbacks for each event. It calls them from the
 * newest to the oldest, until one returns true. The callbacks that write the XML are the oldest, so a
 * client's callback can override them. */
#pragma once

#include "objects/value.h"

namespace tovk {

/* C linkage: plug-ins call these through an HFT. */
extern "C" {

struct KelObjWalkerRec;
typedef KelObjWalkerRec* KelObjWalker;

/* `repeated`: the object was met before, and its contents are not walked again. */
typedef BXBool (*KelObjWalkerProc)(KelObj obj, BXBool repeated, BXStm stream, void* clientData);

KelObjWalker KelObjWalkerNew();
void KelObjWalkerDestroy(KelObjWalker walker);
void KelObjWalkerSetStream(KelObjWalker walker, BXStm stream);
BXStm KelObjWalkerGetStream(KelObjWalker walker);
void KelObjWalkerWalk(KelObjWalker walker, KelObj obj);

/* Adds a callback for the start of each walk. */
void KelObjWalkerAddStartProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData);
/* Adds a callback for the beginning of each dictionary, array or stream. */
void KelObjWalkerAddBeginProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData);
void KelObjWalkerAddEndProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData);
void KelObjWalkerAddLeafProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData);
void KelObjWalkerAddStreamDataProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData);
/* Adds a callback for the destruction of the walker. */
void KelObjWalkerAddFinishProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData);

/* These describe the chain of containers from the object where the walk began down to the current object.
 * Depth 0 stands for the start and has no container. The key at a depth tells which item of that container
 * is being visited: an atom in a dictionary, an index in an array, or -1 for none. */
int32_t KelObjWalkerGetDepth(KelObjWalker walker);
int32_t KelObjWalkerGetPathKey(KelObjWalker walker, int32_t depth);
KelObj KelObjWalkerGetPathContainer(KelObjWalker walker, int32_t depth);

/* Writes the catalog and the information dictionary, with all that they refer to, as XML to the walker's
 * stream. */
void XMLDumpDocument(KelObjWalker walker, KelDoc doc);

}  // extern "C"

void XMLDumpAddProcs(KelObjWalker walker); /* adds the XML callbacks; every new walker gets them */

}  // namespace tovk
