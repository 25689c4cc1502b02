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

/* A procedure of any type. It is called as what its place asks for, so cast it back to exactly that. */
typedef void (*BXProcedure)(void);

typedef struct BXExtensionRec* BXExtension; /* a plug-in, or the library itself */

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

/* ---- Memory ---- */

/* ---- Names ---- */

/* ---- Strings and numbers ---- */

/* ---- Fixed-point geometry ---- */

/* ---- Dates and time ---- */

/* ---- Notifications ---- */

/* Calls `procedure` whenever the event happens on this thread, with the event's arguments and then the client
 * data. tovk/notifications.h lists the events with their exact procedure types. The owner is the plug-in that
 * asks, or NULL. Of the procedures for one event, the one registered last is called first. */
TOVK_API void BWExtensionMgrRegisterNotification(int32_t selector, BXExtension owner, BXProcedure procedure,
                                                 void* clientData);
TOVK_API void BWExtensionMgrUnregisterNotification(int32_t selector, BXExtension owner, BXProcedure procedure,
                                                   void* clientData);

/* ---- Host function tables ---- */

/* A numbered table of procedures that plug-ins call through: table[n] is selector n, from 1. Cast it to its type.
 * Selectors without a procedure raise an error. */
typedef BXProcedure* HFT;

typedef struct BXHFTServerRec* BXHFTServer;

typedef struct HFTDescriptor {
  uint32_t size; /* sizeof(HFTDescriptor) */
  int32_t selectorCount;
  int32_t version;
} HFTDescriptor;

/* Answers the table of the wanted version, or NULL. */
typedef HFT (*BXHFTProvideProc)(BXHFTServer server, uint32_t version, void* clientData);
typedef void (*BXHFTDestroyProc)(BXHFTServer server, void* clientData);

enum { kHFTEntryReplaceable = 0x1 };

TOVK_API BXHFTServer BXHFTServerNew(const char* name, BXHFTProvideProc provide, BXHFTDestroyProc destroy,
                                    void* clientData);
TOVK_API void BXHFTServerDestroy(BXHFTServer server);
TOVK_API HFT BXGetHFTByNameAndVersion(BXAtom name, uint32_t version);

TOVK_API HFT HFTNew(BXHFTServer server, const HFTDescriptor* descriptor);
TOVK_API HFT HFTNewSimple(BXHFTServer server, int32_t selectorCount);
TOVK_API void HFTDestroy(HFT table);
TOVK_API BXBool HFTIsValid(HFT table);
TOVK_API int32_t HFTGetVersion(HFT table);
TOVK_API void HFTReplaceEntry(HFT table, int32_t selector, BXProcedure procedure, uint32_t flags);
TOVK_API void HFTReplaceEntryEx(HFT table, int32_t selector, BXProcedure procedure, BXExtension client,
                                uint32_t flags);
TOVK_API void HFTUnreplaceEntry(HFT table, int32_t selector, BXProcedure procedure);
/* The procedure that this one replaced, for a replacement that adds to it; NULL when there is none. */
TOVK_API BXProcedure HFTGetReplacedEntry(HFT table, int32_t selector, BXProcedure procedure);

/* ---- File systems and path names ---- */

/* ---- Files ---- */

/* ---- Folders and item properties ---- */

/* ---- Streams ---- */

/* ---- Text ---- */

/* ---- Cabinets ---- */

#endif
