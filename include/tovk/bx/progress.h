/* Progress of long operations. */
#ifndef TOVK_BX_PROGRESS_H
#define TOVK_BX_PROGRESS_H

#include "tovk/bx/types.h"

/* Any procedure may be NULL, but values and texts are only reported when the last five are all there. The
 * values count up from 0 to the duration, in steps of any size. The text stays the library's. */
typedef struct BXProgressMonitorProcs {
  size_t size; /* sizeof(BXProgressMonitorProcs) */
  void (*beginOperation)(void* clientData);
  void (*endOperation)(void* clientData);
  void (*setDuration)(int32_t duration, void* clientData);
  void (*setCurrValue)(int32_t value, void* clientData);
  int32_t (*getDuration)(void* clientData);
  int32_t (*getCurrValue)(void* clientData);
  void (*setText)(BXText text, void* clientData);
} BXProgressMonitorProcs;

/* Asked between the steps of an operation, such as the operators of a page; a true result ends it. One step,
 * such as a large image or a path of very many segments, can take a second. Opening a document cannot be
 * cancelled. */
typedef BXBool (*BXCancelProc)(void* clientData);

#endif
