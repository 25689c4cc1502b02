/* The start and stop of the library.
 *
 * A client calls TOVKInit on each thread that uses the library, and TOVKTerm once for each TOVKInit. What was
 * made on one thread is not usable on another. */
#ifndef TOVK_LIBRARY_H
#define TOVK_LIBRARY_H

#include <pthread.h>

#include "tovk/bx.h"

/* Memory procedures of a client, called from any thread. Blocks must be aligned to 16 bytes. `reallocate` and
 * `available`, which returns how many bytes are left, may be NULL. The process takes the first procedures
 * that a TOVKInit brings while no thread is started, and keeps them; all others are ignored. */
typedef struct BXMemProcs {
  void* (*allocate)(void* clientData, size_t size);
  void* (*reallocate)(void* clientData, void* pointer, size_t size);
  void (*free)(void* clientData, void* pointer);
  size_t (*available)(void* clientData);
  void* clientData;
} BXMemProcs;

/* `before` is called before each step of each plug-in, and `failed` when the step fails. Both may be NULL.
 * `phase` is 0 for the handshake, 1 to 3 for the phases (tovk/plugin.h) and 4 for unloading. */
typedef struct BXExtensionPhaseReporter {
  void (*before)(BXExtension extension, int32_t phase, void* clientData);
  void (*failed)(BXExtension extension, int32_t phase, BXErrorCode error, void* clientData);
  void* clientData;
} BXExtensionPhaseReporter;

enum {
  kTOVKInitNoSystemFonts = 0x1, /* do not look for font and CMap folders */
  kTOVKInitNoPlugIns = 0x8,
  kTOVKInitTestMode = 0x10 /* the local time stands still, and all new UUIDs are the same */
};

typedef struct TOVKInitRec {
  size_t size; /* sizeof(TOVKInitRec) */
  uint32_t flags;
  void* resourceModule;     /* ignored: the texts of errors are built in */
  const char16_t** folders; /* the paths of further folders with fonts and CMaps */
  int32_t folderCount;
  const BXMemProcs* memory;
  void* reserved;
  const BXExtensionPhaseReporter* plugInReporter;
  const char16_t** secondFolders; /* ignored */
  /* The path of a file that keeps the index of the installed fonts for later starts, or NULL. */
  const char16_t* fontPath;
  const char16_t* secondFontPath; /* ignored */
} TOVKInitRec;

/* Starts the library on this thread, or counts one more start. Returns 0 or an error code; it never raises.
 * The record need not outlive the call. Zero all its fields but `size` for the defaults. */
TOVK_API BXErrorCode TOVKInit(TOVKInitRec* record);
/* Undoes one TOVKInit. The thread's last closes its documents and frees all that it still holds. */
TOVK_API void TOVKTerm(void);

/* What the library does with the help of its engines for color, drawing and fonts goes through procedures
 * that are known by name. A client can put its own in their place, and can call those that were there.
 *
 * When the first thread starts, the getter is given each of them in turn (NULL: nobody needs it yet). It
 * returns what is to be called from then on by all threads, or NULL for no change.
 *
 * The color engine speaks C: tovk/br.h says how. The others hand out C++ objects of this very build, and are
 * of use only to programs that are built together with it. */
typedef struct TOVKTAVContext {
  BXProcedure (*getter)(const char* interfaceName, const char* method, const char* procedure,
                        BXProcedure present, void* clientData);
  void* clientData;
} TOVKTAVContext;

/* TOVKInit with such a getter; `replacements` may be NULL. */
TOVK_API BXErrorCode TOVKInitFriends(TOVKInitRec* record, const TOVKTAVContext* replacements);
/* The same as TOVKTerm. */
TOVK_API void TOVKTermFriends(void);

/* The version of the library: major << 16 | minor << 8 | revision. */
TOVK_API uint32_t TOVKGetVersion(void);
/* How many starts on this thread have not been undone. */
TOVK_API int32_t TOVKGetInitCount(void);
/* The kTOVKInit flags of this thread's first start. */
TOVK_API uint32_t TOVKGetFlags(void);
/* The table "Core" that plug-ins get; NULL on a thread that is not started. */
TOVK_API HFT TOVKGetCoreHFT(void);

/* A zeroed block of the client's own, until the next TOVKTerm of this thread. pthread_getspecific finds it
 * under the key that is stored. NULL when there is no memory. */
TOVK_API void* TOVKInitThreadLocalData(pthread_key_t* key, size_t size);

/* A number that is new for every first start on a thread. */
TOVK_API uint32_t DebugThreadGetID(void);
/* Does nothing. To try failing allocations, give TOVKInit memory procedures that fail. */
TOVK_API void DebugThreadSetAllocFailure(void);
/* Stores three zeros and returns `usage`. */
TOVK_API uint32_t* DebugThreadGetMemoryUsage(uintptr_t ignored, uint32_t usage[3]);

#endif
