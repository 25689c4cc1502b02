/* Base classes for streams and data stores between the library and the platform layers, and for progress
 * reports. */
#pragma once

#include "platform/tav/error.h"
#include "platform/tav/shared_buffer.h"

namespace tovk {

class TAVSimpleStream : public TAVObject {
 public:
  /* Sets `read`, which is 0 on entry, to the number of bytes read. At the end of the data, it reads no bytes
   * and returns no error. */
  virtual CTAVError Read(size_t& read, void* buffer, size_t size) = 0;
  virtual CTAVError Write(const void* buffer, size_t size);
};

class TAVRewindableStream : public TAVSimpleStream {
 public:
  virtual CTAVError Rewind() = 0;
  /* A second stream over the same bytes, with a position of its own. */
  virtual CTAVError CreateIndependentlyRewindableStream(TAVRef<TAVRewindableStream>& made) = 0;
};

class TAVPositionableStream : public TAVRewindableStream {
 public:
  virtual CTAVError Seek(int64_t position) = 0;
  /* Stores the current position. */
  virtual CTAVError Mark(int64_t& position) = 0;
  virtual CTAVError CreateIndependentlyPositionableStream(TAVRef<TAVPositionableStream>& made) = 0;

  CTAVError Rewind() override { return Seek(0); }
  CTAVError CreateIndependentlyRewindableStream(TAVRef<TAVRewindableStream>& made) override;
};

/* An empty stream in memory that grows when written to. Nothing in the library calls it. */
TAVRef<TAVPositionableStream> NewPositionableMemoryStream();

/* Bytes that are read by position. */
class TAVDataStore : public TAVObject {
 public:
  struct Block {
    const uint8_t* data = nullptr; /* valid until the next call */
    size_t size = 0;               /* 0 at the end of the data */
  };
  virtual CTAVError GetBlock(int64_t position, Block& block) = 0;
  virtual CTAVError GetSize(int64_t& size); /* fails unless the store knows its size */
};

/* Returns a store that reads its bytes from `stream`. Nothing in the library calls it. */
TAVRef<TAVDataStore> TAVClientDataStoreNew(TAVRef<TAVPositionableStream> stream);

/* A store with a copy of all of the source's bytes; empty, with a latched error, when they cannot be read. */
TAVRef<TAVDataStore> TAVPersistDataStoreNew(TAVDataStore& source);

class TAVProgress : public TAVObject {
 public:
  /* `fraction` runs from 0 to 1; returning false cancels. The default implementation never cancels. */
  virtual bool Update(float fraction, uintptr_t, uintptr_t);
};

}  // namespace tovk
