/* The whole interface, and the start and stop of the library.
 *
 * A client calls TOVKInit on each thread that uses the library, and TOVKTerm once for each TOVKInit. What was
 * made on one thread is not usable on another. */
#ifndef TOVK_TOVK_H
#define TOVK_TOVK_H

#include "tovk/bx.h"
#include "tovk/kel.h"
#include "tovk/notifications.h"
#include "tovk/pd.h"

/* Memory procedures of a client, called from any thread. `reallocate` and `available` may be NULL. */
typedef struct BXMemProcs {
  void* (*allocate)(void* clientData, size_t size);
  void* (*reallocate)(void* clientData, void* pointer, size_t size);
  void (*free)(void* clientData, void* pointer);
  size_t (*available)(void* clientData);
  void* clientData;
} BXMemProcs;

enum {
  kTOVKInitNoSystemFonts = 0x1, /* do not look for font and CMap folders */
  kTOVKInitNoPlugIns = 0x8,
  kTOVKInitTestMode = 0x10
};

typedef struct TOVKInitRec {
  size_t size; /* sizeof(TOVKInitRec) */
  uint32_t flags;
  void* resourceModule;
  const char16_t** folders; /* font and CMap folders */
  int32_t folderCount;
  const BXMemProcs* memory;
  void* reserved;
  const uintptr_t* plugInWords; /* three words that every plug-in is given */
  const char16_t** secondFolders;
  const char16_t* fontPath;
  const char16_t* secondFontPath;
} TOVKInitRec;

TOVK_API BXErrorCode TOVKInit(TOVKInitRec* record);
TOVK_API void TOVKTerm(void);
TOVK_API uint32_t TOVKGetVersion(void);
TOVK_API int32_t TOVKGetInitCount(void);
TOVK_API uint32_t TOVKGetFlags(void);

#endif
