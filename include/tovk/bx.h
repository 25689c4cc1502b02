/* The support layer: errors, memory, names, numbers, text, files and streams.
 *
 * Plain C. Errors are not returned but raised: push a frame, set a jump, call, and pop the frame.
 *
 *     BXExceptionFrame frame;
 *     BXPushExceptionFrame(&frame, NULL);
 *     if (_setjmp(frame.jump) == 0) {
 *       ... calls that may raise ...
 *       BXPopExceptionFrame();
 *     } else {
 *       ... frame.code says what went wrong; the frame is popped already ...
 *     }
 */
#ifndef TOVK_BX_H
#define TOVK_BX_H

#include <setjmp.h>
#include <stdarg.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
#include <uchar.h>
#define TOVK_API extern "C" __attribute__((visibility("default")))
#else
#include <stdbool.h>
#include <uchar.h>
#define TOVK_API __attribute__((visibility("default")))
#endif

/* ---- Basic types ---- */

typedef uint32_t BXAtom;      /* a number for an interned name; 0 is the empty name */
typedef int32_t BXFixed;      /* a 16.16 fixed-point number */
typedef uint16_t BXBool;      /* 0 or 1, where the interface has a 16-bit boolean */
typedef uint32_t BXErrorCode; /* severity << 28 | system << 16 | code; 0 is no error */

/* ---- Errors ---- */

typedef struct BXExceptionFrame BXExceptionFrame;

/* Called with an error that reached its frame. When it returns, the error goes on to the next frame. */
typedef uintptr_t (*BXExceptionHandler)(BXExceptionFrame* frame, BXErrorCode code, uint32_t extra);

struct BXExceptionFrame {
  BXExceptionFrame* previous;
  BXExceptionHandler handler; /* NULL: resume at the jump buffer */
  uint32_t extra;
  BXErrorCode code;
  jmp_buf jump;
};

TOVK_API void BXPushExceptionFrame(BXExceptionFrame* frame, BXExceptionHandler handler);
TOVK_API void BXPopExceptionFrame(void);
TOVK_API BXExceptionFrame** BXGetExceptionFrameListHead(void);
TOVK_API void BXRaise(BXErrorCode code) __attribute__((noreturn));
TOVK_API void BXRaiseEx(BXErrorCode code, uint32_t extra) __attribute__((noreturn));

typedef char* (*BXErrorStringProc)(BXErrorCode code, char* buffer, int32_t size);

TOVK_API char* BXGetErrorString(BXErrorCode code, char* buffer, int32_t size);
TOVK_API void BXSetErrorStringProc(BXErrorStringProc procedure);
TOVK_API BXErrorCode BXRegisterErrorString(int32_t severity, const char* text);

/* ---- Memory ----
 *
 * Blocks of the calling thread's heap, aligned to 16 bytes. They are freed on the thread that made them, and
 * none outlives its last TOVKTerm. */

TOVK_API void* BXmalloc(size_t size); /* NULL when there is no memory */
TOVK_API void* BXrealloc(void* pointer, size_t size);
TOVK_API void BXfree(void* pointer);

/* Lets the library's caches go until `target` bytes are available or nothing is left to drop. Answers the
 * bytes gained. */
TOVK_API size_t BXPurgeMemory(size_t target);

/* ---- Names ----
 *
 * An atom is the number of an interned string. Those of the names that the library knows are the same on
 * every thread; others belong to the thread that made them. */

#define BXAtomNull ((BXAtom)0xFFFFFFFF) /* no atom */

TOVK_API BXAtom BXAtomFromString(const char* text);
TOVK_API BXBool BXAtomExistsForString(const char* text, BXAtom* atom); /* makes none; `atom` may be NULL */
TOVK_API const char* BXAtomGetString(BXAtom atom);                     /* NULL for a number not given yet */
TOVK_API BXAtom BXAtomGetCount(void);

/* ---- UUIDs ---- */

typedef struct BXUUID {
  uint32_t data1;
  uint16_t data2;
  uint16_t data3;
  uint8_t data4[8];
} BXUUID;

TOVK_API void BXUUIDToCString(char* buffer, const BXUUID* uuid); /* writes 36 characters and a zero */
TOVK_API BXBool BXUUIDFromCString(BXUUID* uuid, const char* text);
TOVK_API BXBool BXUUIDGenFromHash(BXUUID* uuid, const uint8_t* hash); /* of 16 bytes */
TOVK_API void BXUUIDGenFromName(BXUUID* uuid, const BXUUID* nameSpace, const void* name, size_t length);
TOVK_API BXBool BXUUIDGenUnique(BXUUID* uuid);

/* ---- Strings and numbers ---- */

/* ---- Fixed-point geometry ---- */

/* ---- Dates and time ---- */

/* ---- Notifications ---- */

/* ---- Host function tables ---- */

/* ---- File systems and path names ---- */

/* ---- Files ---- */

/* ---- Folders and item properties ---- */

/* ---- Streams ---- */

/* ---- Text ---- */

/* ---- Cabinets ---- */

#endif
