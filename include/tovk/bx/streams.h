/* Streams.
 *
 * Close each with BXStmClose. Functions of an open stream do not raise: a short count or -1 tells of the end
 * or of an error. Those that open one raise kBXErrBadParameter for a missing file, block or procedure. */
#ifndef TOVK_BX_STREAMS_H
#define TOVK_BX_STREAMS_H

#include "tovk/bx/types.h"

/* Fills a buffer and returns how many bytes it placed there; 0 or -1 at the end. */
typedef int32_t (*BXStmReadProc)(void* buffer, int32_t size, void* clientData);
/* Takes data and returns how many bytes; fewer than offered are an error. */
typedef int32_t (*BXStmWriteProc)(const void* data, int32_t count, void* clientData);
typedef void (*BXStmDestroyProc)(void* clientData);
typedef void (*BXStmSeekProc)(int64_t position, void* clientData);
typedef int64_t (*BXStmLengthProc)(void* clientData);

typedef struct BXProcStmRdExRec {
  size_t size; /* sizeof(BXProcStmRdExRec) */
  BXStmReadProc read;
  BXStmDestroyProc destroy; /* called when the stream is closed; may be NULL */
  BXStmSeekProc seek;       /* moves to a position, counted from the start; may be NULL */
  BXStmLengthProc length; /* the length in bytes; needed when KelNewStream64 takes the stream by reference */
  uint32_t bufferSize;    /* in bytes; 0 means 65,536 */
} BXProcStmRdExRec;

/* Reads a file from its start. The file stays the caller's and must outlive the stream. A buffer size of 0 is
 * 4,096. Raises kBXErrFileIO when the file is closed. */
TOVK_API BXStm BXFileStmRdOpen(BXFile file, uint16_t bufferSize);
/* Like BXFileStmRdOpen, but the stream appends to the file. */
TOVK_API BXStm BXFileStmWrOpen(BXFile file, uint16_t bufferSize);
/* Reads a block of memory, which must outlive the stream and may be NULL when `length` is 0. */
TOVK_API BXStm BXMemStmRdOpen(const void* data, size_t length);
/* Reads what a procedure delivers. */
TOVK_API BXStm BXProcStmRdOpen(BXStmReadProc read, void* clientData);
/* Like BXProcStmRdOpen, with the further procedures of the record, which is copied. */
TOVK_API BXStm BXProcStmRdOpenEx(const BXProcStmRdExRec* procedures, void* clientData);
/* Writes to a procedure. `destroy` is called when the stream is closed, and may be NULL. */
TOVK_API BXStm BXProcStmWrOpen(BXStmWriteProc write, BXStmDestroyProc destroy, void* clientData);

/* As fread: returns the number of whole items. */
TOVK_API int32_t BXStmRead(void* destination, int32_t itemSize, int32_t itemCount, BXStm stream);
/* As fwrite: returns the number of whole items. */
TOVK_API int32_t BXStmWrite(const void* source, int32_t itemSize, int32_t itemCount, BXStm stream);
/* Writes out what is buffered; a reading stream is read to its end. Returns 0, or -1 after an error. */
TOVK_API int32_t BXStmFlush(BXStm stream);
/* Finishes and frees the stream. Returns 0, or -1 after any error of writing: check it. */
TOVK_API int32_t BXStmClose(BXStm stream);

#endif
