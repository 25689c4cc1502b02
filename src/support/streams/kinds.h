/* The plain kinds of stream: over files, memory and client procedures. The filters are in filters/. */
#pragma once

#include "support/files/file_classes.h"
#include "support/streams/stream.h"

namespace tovk {

/* Streams over files. With `closeFile`, destroying the stream closes the file. Several streams may share a
 * file: each keeps its own position, counted from `start`. A reading stream covers at most `length` bytes;
 * a writing stream begins at the file's end. */
IOStm BXFileReadStmNew(BXFile file, size_t bufferSize = 0, bool closeFile = false, uint64_t start = 0,
                       uint64_t length = toTheEnd);
IOStm BXFileReadStmNew(File file); /* the stream becomes a co-owner of the file */
IOStm BXFileWriteStmNew(BXFile file, size_t bufferSize = 0, bool closeFile = false, uint64_t start = 0);

/* A temporary file that is written once and then read. It is removed when this object and its readers are
 * gone. */
class ScratchStm {
 public:
  ScratchStm();
  const IOStm& Target() const { return target_; }
  /* What was written, from its start. */
  IOStm Read();

 private:
  File file_;
  IOStm target_;
};

/* Reads from a block of memory, which must outlive the stream. */
IOStm BXMemReadStmNew(const void* data, size_t length);
/* Writes into a block of fixed length; writing past its end is a write error. Nothing in the library calls
 * it. */
IOStm BXMemWriteStmNew(void* data, size_t length);
/* Reads from `data`, which the stream takes over. */
IOStm BXVectorReadStmNew(Vector<uint8_t> data);
/* The same for a string. Collecting much data in a string is quicker, since a vector zeroes what it grows by.
 */
IOStm BXStringReadStmNew(String data);
/* Appends to a vector, which must outlive the stream. The vector is complete after Flush. */
IOStm BXVectorWriteStmNew(Vector<uint8_t>& data);
/* Drops what is written and only counts it (Tell). */
IOStm BXCountStmNew();

/* Reads through the client's procedures (see BXProcStmRdExRec in tovk/bx/streams.h). */
IOStm BXProcReadStmNew(const BXProcStmRdExRec& procedures, void* clientData);

/* A client's procedure that supplies the buffers of a stream; each call sets *buffer to the next one. When
 * reading, `count` is the number of bytes consumed from the previous buffer, and the result is the number
 * of bytes in the next; 0 ends the data. When writing, `count` is the number of bytes written to the
 * previous buffer, and the result is the size of the next. At the first call *buffer is null; at the last,
 * `closing` is set. A negative result is an error. */
typedef int32_t (*BXFilterStmProc)(uint8_t** buffer, int32_t count, uint16_t closing, void* clientData);

/* Plug-ins reach these through an HFT, so they have C linkage. */
extern "C" {
BXStm BXFilterStmNew(BXFilterStmProc procedure, int32_t writes, void* clientData);
BXStm BXBufferStmRecNew();          /* like BXCountStmNew; null when out of memory */
int32_t BXStmGetByte(BXStm stream); /* the next byte; -1 at the end or after an error */
}

}  // namespace tovk
