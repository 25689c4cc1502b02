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

typedef struct BXStmRec* BXStm;           /* a byte stream */
typedef struct BXFileRec* BXFile;         /* an open file */
typedef struct BXFileSysRec* BXFileSys;   /* NULL: the default file system */
typedef struct BXPathNameRec* BXPathName; /* a path of one file system */
typedef struct BXTextRec* BXText;         /* a Unicode text */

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

/* ---- Host function tables ---- */

/* ---- File systems and path names ---- */

/* ---- Files ---- */

typedef struct BXFileRec* BXFile;

/* ---- Folders and item properties ---- */

/* ---- Streams ----
 *
 * Functions of an open stream do not raise: a short count or -1 tells of the end or of an error. */

typedef struct BXStmRec* BXStm;

/* Fills a buffer and answers how many bytes it placed there; 0 or -1 at the end. */
typedef int32_t (*BXStmReadProc)(void* buffer, int32_t size, void* clientData);
/* Takes data and answers how many bytes; fewer than offered are an error. */
typedef int32_t (*BXStmWriteProc)(const void* data, int32_t count, void* clientData);
typedef void (*BXStmDestroyProc)(void* clientData);
typedef void (*BXStmSeekProc)(int64_t position, void* clientData);
typedef int64_t (*BXStmLengthProc)(void* clientData);

typedef struct BXProcStmRdExRec {
  size_t size; /* of the fields that are set */
  BXStmReadProc read;
  BXStmDestroyProc destroy; /* or NULL; when the stream goes */
  BXStmSeekProc seek;       /* or NULL */
  BXStmLengthProc length;   /* for seeks from the end */
  uint32_t bufferSize;      /* 0 is 65,536 */
} BXProcStmRdExRec;

/* Over a file, which stays open; writing starts at its end. A buffer size of 0 is 4,096. */
TOVK_API BXStm BXFileStmRdOpen(BXFile file, uint16_t bufferSize);
TOVK_API BXStm BXFileStmWrOpen(BXFile file, uint16_t bufferSize);
/* Over a block of memory, which must outlive the stream. */
TOVK_API BXStm BXMemStmRdOpen(const void* data, size_t length);
TOVK_API BXStm BXProcStmRdOpen(BXStmReadProc read, void* clientData);
TOVK_API BXStm BXProcStmRdOpenEx(const BXProcStmRdExRec* procedures, void* clientData);
TOVK_API BXStm BXProcStmWrOpen(BXStmWriteProc write, BXStmDestroyProc destroy, void* clientData);

/* Answer the number of whole items. */
TOVK_API int32_t BXStmRead(void* destination, int32_t itemSize, int32_t itemCount, BXStm stream);
TOVK_API int32_t BXStmWrite(const void* source, int32_t itemSize, int32_t itemCount, BXStm stream);
/* Writes out what is buffered, or reads to the end. Answer 0, or -1 after an error. */
TOVK_API int32_t BXStmFlush(BXStm stream);
TOVK_API int32_t BXStmClose(BXStm stream);

/* ---- Text ---- */

/* ---- Cabinets ---- */

#endif
