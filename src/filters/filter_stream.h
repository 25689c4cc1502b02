/* The base classes of the stream filters. A decoder is a readable stream that takes encoded data from a
 * source stream. An encoder is a writable stream that passes encoded data to a target stream. A filter
 * overrides Decode, or Encode and EncodeEnd. An error raised through a filter (a failed file read, say)
 * leaves the filter unusable. */
#pragma once

#include "support/streams/buffered.h"

namespace tovk {

class DecodeFilter : public BufferIOStm {
 public:
  /* Set at the end of broken data when more encoded data follow the damage. */
  bool hidesRest = false;

 protected:
  /* `size` is the least `room` that Decode will be given. */
  explicit DecodeFilter(IOStm source, size_t size = usualBuffer)
      : BufferIOStm(size), source(std::move(source)) {}

  /* Puts up to `room` decoded bytes at `data` and returns how many; 0 at the end, after which Decode is
   * not called again. At damaged data it sets `broken` and ends. Leaves the source right after the encoded
   * data, if that has an end-of-data mark. */
  virtual size_t Decode(uint8_t* data, size_t room) = 0;

  IOStm source;

 private:
  size_t Pull(uint8_t* data, size_t room) final;

  bool interrupted_ = false;
};

class EncodeFilter : public BufferOutIOStm {
 public:
  /* Encodes what is left, writes the end-of-data mark, and finishes the target if `finishTarget` was set. */
  void Finish() final;
  void Flush() final;

 protected:
  EncodeFilter(IOStm target, bool finishTarget, size_t size = usualBuffer)
      : BufferOutIOStm(size), target(std::move(target)), finishTarget_(finishTarget) {}

  /* Encodes a prefix of the data and returns its length; the rest is offered again later. A row-based
   * encoder takes whole rows. */
  virtual size_t Encode(const uint8_t* data, size_t count) = 0;
  /* Encodes the last bytes, those that Encode did not take, and writes the end mark. */
  virtual void EncodeEnd(const uint8_t* data, size_t count) = 0;

  IOStm target;

 private:
  size_t Push(const uint8_t* data, size_t count) final { return Encode(data, count); }

  bool finishTarget_;
};

}  // namespace tovk
