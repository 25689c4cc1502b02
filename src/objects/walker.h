/* A walk over everything that can be reached from an object, and its XML form.
 *
 * The walker visits each object once. It calls the callbacks of its lists, the one added last first, until
 * one returns 1. Those that write the XML are installed first, so a client's callback can override them. */
#pragma once

#include "objects/value.h"

namespace tovk {

/* Plug-ins reach all this through a table, so it has C linkage. */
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

void KelObjWalkerAddStartProc(KelObjWalker walker, KelObjWalkerProc procedure,
                              void* clientData); /* of a walk */
void KelObjWalkerAddBeginProc(KelObjWalker walker, KelObjWalkerProc procedure,
                              void* clientData); /* of a container */
void KelObjWalkerAddEndProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData);
void KelObjWalkerAddLeafProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData);
void KelObjWalkerAddStreamDataProc(KelObjWalker walker, KelObjWalkerProc procedure, void* clientData);
void KelObjWalkerAddFinishProc(KelObjWalker walker, KelObjWalkerProc procedure,
                               void* clientData); /* of the walker */

/* The path from the first object to the current one. Depth 0 is the start; the key is an atom, or the
 * index of an array element, or -1. */
int32_t KelObjWalkerGetDepth(KelObjWalker walker);
int32_t KelObjWalkerGetPathKey(KelObjWalker walker, int32_t depth);
KelObj KelObjWalkerGetPathContainer(KelObjWalker walker, int32_t depth);

/* The catalog and the information dictionary, with all that they refer to. */
void XMLDumpDocument(KelObjWalker walker, KelDoc doc);

}  // extern "C"

void XMLDumpAddProcs(KelObjWalker walker); /* of every new walker */

}  // namespace tovk
