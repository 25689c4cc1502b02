/* The base classes of most streams: they supply the buffer, and a subclass implements only Pull or Push. */
#pragma once

#include "support/streams/stream.h"

namespace tovk {

inline constexpr size_t smallestBuffer = 1024;
inline constexpr size_t usualBuffer = 4096;

/* A stream to read from. */
class BufferIOStm : public BXStmRec {
 public:
  /* Pull is always given room for at least `size` bytes. A decoder that produces whole rows passes the
   * size of a row. */
  explicit BufferIOStm(size_t size = usualBuffer);
  size_t Read(void* destination, size_t count) override;

 protected:
  /* Puts up to `room` bytes at `data` and returns how many; 0 at the end. */
  virtual size_t Pull(uint8_t* data, size_t room) = 0;

  /* Discards the buffered bytes and sets the stream's position to `target`. */
  void Restart(uint64_t target);

 private:
  bool Fill() override;
  void Keep(const uint8_t* end, size_t count);

  size_t size_;
  Owned<uint8_t> buffer_; /* `pushBack` bytes for Unget, then `size_` bytes of data */
};

/* A stream to write to. */
class BufferOutIOStm : public BXStmRec {
 public:
  explicit BufferOutIOStm(size_t size = usualBuffer);
  void Write(const void* source, size_t count) override;

 protected:
  /* Consumes data and returns how many bytes it took; the rest is offered again, followed by newer data.
   * Except at a flush, `count` is at least the constructor's `size`, and Push must then take some. */
  virtual size_t Push(const uint8_t* data, size_t count) = 0;

  /* The number of buffered bytes that Push has not taken; Finish must deal with them. */
  size_t Pending() const { return static_cast<size_t>(position - base); }

 private:
  void Overflow() override;

  size_t size_;
  Owned<uint8_t> buffer_;
};

}  // namespace tovk
