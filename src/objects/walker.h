/* A walk over everything that can be reached from an object, and its XML form.
 *
 * The walker visits each object once. It has a list of callbacks for each event, and calls them, the one
 * added last first, until one returns true. The callbacks that write the XML are added first, so a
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

/* The path from the first object to the current one. Depth 0 is the start; the key is an atom, or the
 * index of an array element, or -1. */
int32_t KelObjWalkerGetDepth(KelObjWalker walker);
int32_t KelObjWalkerGetPathKey(KelObjWalker walker, int32_t depth);
KelObj KelObjWalkerGetPathContainer(KelObjWalker walker, int32_t depth);

/* Writes the catalog and the information dictionary, with all that they refer to, as XML to the walker's
 * stream. */
void XMLDumpDocument(KelObjWalker walker, KelDoc doc);

}  // extern "C"

void XMLDumpAddProcs(KelObjWalker walker); /* adds the XML callbacks; every new walker gets them */

}  // namespace tovk
