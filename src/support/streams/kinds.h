/* The plain kinds of stream: over files, memory and client procedures. The filters are in filters/. */
#pragma once

#include "support/files/file_classes.h"
#include "support/streams/stream.h"

namespace tovk {

/* Files. The stream closes the file at its end when it is told to. Several streams may share a file: each
 * keeps its own place. A stream may read only a stretch of the file, and counts from there. A file is written
 * from its end on, and positions in that stream too may count from another place than the file's start. */
IOStm BXFileReadStmNew(BXFile file, size_t bufferSize = 0, bool closeFile = false, uint64_t start = 0,
                       uint64_t length = toTheEnd);
IOStm BXFileReadStmNew(File file); /* which it shares */
IOStm BXFileWriteStmNew(BXFile file, size_t bufferSize = 0, bool closeFile = false, uint64_t start = 0);

/* Room for data that is written once and then read, and gone when nobody reads it any more. */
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
/* Appends to a vector, which must outlive the stream. It is complete after Flush. */
IOStm BXVectorWriteStmNew(Vector<uint8_t>& data);
/* Drops what is written and only counts it (Tell). */
IOStm BXCountStmNew();

/* Client procedures (see BXProcStmRdExRec in tovk/bx.h). */
IOStm BXProcReadStmNew(const BXProcStmRdExRec& procedures, void* clientData);

/* A client procedure that lends its own buffer. Reading: it is told how many bytes of its last buffer were
 * used, and returns how many the next one holds; 0 ends the data. Writing: it is told how many bytes are
 * in its buffer, and returns the size of the next. At the first call *buffer is null; at the last,
 * `closing` is set. A negative result is an error. */
typedef int32_t (*BXFilterStmProc)(uint8_t** buffer, int32_t count, uint16_t closing, void* clientData);

/* Plug-ins reach these through a table, so they have C linkage. */
extern "C" {
BXStm BXFilterStmNew(BXFilterStmProc procedure, int32_t writes, void* clientData);
BXStm BXBufferStmRecNew();          /* as BXCountStmNew; null when there is no memory */
int32_t BXStmGetByte(BXStm stream); /* the next byte; -1 at the end or after an error */
}

}  // namespace tovk
