/* Errors and warnings.
 *
 * Most functions do not return errors but raise them: push a frame, set its jump, call, and pop the frame.
 *
 *     BXExceptionFrame frame;
 *     BXPushExceptionFrame(&frame, NULL);
 *     if (_setjmp(frame.jump) == 0) {
 *       ... calls that may raise ...
 *       BXPopExceptionFrame();
 *     } else {
 *       ... frame.code says what went wrong (tovk/errors.h); the frame is popped already ...
 *     }
 *
 * - An error without a frame ends the process, with a message on standard error and exit status 1.
 * - A local variable that is changed after _setjmp and read after an error must be volatile.
 * - In C++ the jump skips destructors, and `try` alone catches nothing. Push a frame with a handler that
 * throws, as examples/errors.cpp does. Any other exception that leaves a callback becomes kBXErrInternal.
 * - On a thread without TOVKInit, functions raise kBXErrNotStarted or return NULL. */
#ifndef TOVK_BX_EXCEPTIONS_H
#define TOVK_BX_EXCEPTIONS_H

#include <setjmp.h>

#include "tovk/bx/types.h"

/* ---- Errors ---- */

typedef struct BXExceptionFrame BXExceptionFrame;

/* Called with an error that reached its frame. When it returns, the error goes on to the next frame. When it
 * leaves by a jump or an exception, its frame is still there to be popped. The returned number is ignored. */
typedef uintptr_t (*BXExceptionHandler)(BXExceptionFrame* frame, BXErrorCode code, uint32_t extra);

struct BXExceptionFrame {
  BXExceptionFrame* previous;
  BXExceptionHandler handler; /* NULL: an error jumps to `jump` */
  uint32_t extra;
  BXErrorCode code;
  jmp_buf jump;
};

/* Makes `frame` (never NULL) the innermost one of this thread. It must stay where it is until it is popped.
 * With a NULL `handler`, an error pops the frame and jumps to its buffer. */
TOVK_API void BXPushExceptionFrame(BXExceptionFrame* frame, BXExceptionHandler handler);
/* Removes the innermost frame, when the calls under it have returned. */
TOVK_API void BXPopExceptionFrame(void);
/* Where this thread keeps its innermost frame, for code that saves and restores the chain. */
TOVK_API BXExceptionFrame** BXGetExceptionFrameListHead(void);
/* Raises an error. Callbacks may do so: the library unwinds, and the error reaches the client's frame. */
TOVK_API void BXRaise(BXErrorCode code) __attribute__((noreturn));
/* Like BXRaise. The frame that catches the error also receives `extra`. */
TOVK_API void BXRaiseEx(BXErrorCode code, uint32_t extra) __attribute__((noreturn));

/* Frames of plug-ins: an error calls `callback` with the client data, usually RestorePlugInFrame with a jump
 * buffer. The frame stays until it is popped, also after an error, but catches only one error. */
typedef uintptr_t (*BRExceptionProc)(void* clientData);

/* Pushes a plug-in frame. The library owns the frame's record. */
TOVK_API void BRPushExceptionFrame(void* clientData, BRExceptionProc callback);
/* Pops the innermost plug-in frame. */
TOVK_API void BRPopExceptionFrame(void);
/* The code of the last error that reached a plug-in frame. */
TOVK_API BXErrorCode BRGetExceptionErrorCode(void);
/* A callback that does _longjmp to `jumpBuffer`. */
TOVK_API uintptr_t RestorePlugInFrame(void* jumpBuffer) __attribute__((noreturn));

/* Writes the message of a code, always terminated, and returns the buffer. */
typedef char* (*BXErrorStringProc)(BXErrorCode code, char* buffer, int32_t size);

/* Writes the message of a code, cut to `size` bytes with a terminator, and returns `buffer`. It also works on
 * a thread that is not started. */
TOVK_API char* BXGetErrorString(BXErrorCode code, char* buffer, int32_t size);
/* Replaces the procedure behind BXGetErrorString on this thread. With NULL, that returns NULL. */
TOVK_API void BXSetErrorStringProc(BXErrorStringProc procedure);
/* Returns a new error code of the client's own, valid on this thread. The severity is from 0 to 15; the text
 * is copied. Raises kBXErrTooComplex after 65,536 codes. */
TOVK_API BXErrorCode BXRegisterErrorString(int32_t severity, const char* text);

/* ---- Warnings ---- */

/* What a handler can ask for. No warning tells that a damaged file was repaired while it was opened. */
enum {
  kBXWarningHeader = 1, /* a file's header has no valid version */
  /* While a file is opened: a cross-reference table is empty, does not begin with object 0, or has a negative
   * offset. While it is saved: the header had no version, or a key is longer than its encryption allows. */
  kBXWarningFile = 2,
  kBXWarningDocument = 8, /* document information, metadata, OPI dictionaries */
  kBXWarningContent = 16, /* page contents */
  kBXWarningFont = 32
};

/* `first` is the number of the warning within its type. `second` is the KelDoc; `third` and `fourth` are the
 * number and the generation of the object concerned. Each is 0 when there is none. `information` is a
 * PDContentWarning (tovk/pd/drawing.h) for kBXWarningContent; for other types it is not meant for clients. */
typedef void (*BXWarningProc)(uint32_t type, uintptr_t first, uintptr_t second, uintptr_t third,
                              uintptr_t fourth, const void* information, void* clientData);

/* Calls `procedure` (never NULL) for this thread's warnings of the types in `mask`. A handler is a procedure
 * with its client data; registered again, it keeps its first mask. */
TOVK_API void BXRegisterWarningHandler(BXWarningProc procedure, uint32_t mask, void* clientData);
/* Removes that handler, if it is registered. */
TOVK_API void BXUnregisterWarningHandler(BXWarningProc procedure, void* clientData);
/* Changes the mask of a registered handler. */
TOVK_API void BXSetWarningHandlerMask(BXWarningProc procedure, uint32_t mask, void* clientData);
/* The handler's mask; 0 when it is not registered. */
TOVK_API uint32_t BXGetWarningHandlerMask(BXWarningProc procedure, void* clientData);

#endif
