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

/* Memory. The block must outlive the stream. */
IOStm BXMemReadStmNew(const void* data, size_t length);
/* A block of fixed length to fill; more than fits is a write error. */
IOStm BXMemWriteStmNew(void* data, size_t length);
/* Memory that the stream owns, to read. */
IOStm BXVectorReadStmNew(Vector<uint8_t> data);
/* Appends to a vector, which must outlive the stream. The vector is complete after Flush. */
IOStm BXVectorWriteStmNew(Vector<uint8_t>& data);
/* Drops what is written and only counts it (Tell). */
IOStm BXCountStmNew();

/* Client procedures (see BXProcStmRdExRec in tovk/bx.h). */
IOStm BXProcReadStmNew(const BXProcStmRdExRec& procedures, void* clientData);

/* A client procedure that lends its own buffers to a stream. When reading, `count` is the bytes used of
 * the last buffer, and the result is the bytes in the next; 0 ends the data. When writing, `count` is the
 * bytes written to the buffer, and the result is the size of the next. At the first call *buffer is null;
 * at the last, `closing` is set. A negative result is an error. */
typedef int32_t (*BXFilterStmProc)(uint8_t** buffer, int32_t count, uint16_t closing, void* clientData);

/* Plug-ins reach these through a table, so they have C linkage. */
extern "C" {
BXStm BXFilterStmNew(BXFilterStmProc procedure, int32_t writes, void* clientData);
BXStm BXBufferStmRecNew();          /* as BXCountStmNew; null when there is no memory */
int32_t BXStmGetByte(BXStm stream); /* the next byte; -1 at the end or after an error */
}

}  // namespace tovk
