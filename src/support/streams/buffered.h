/* The base of most kinds of stream: a buffer of its own, and one procedure to supply. */
#pragma once

#include "support/streams/stream.h"

namespace tovk {

inline constexpr size_t smallestBuffer = 1024;
inline constexpr size_t usualBuffer = 4096;

/* A stream to read from. */
class BufferIOStm : public BXStmRec {
 public:
  /* `size` is the room that Pull is given at least: a decoder that makes rows asks for the size of a row. */
  explicit BufferIOStm(size_t size = usualBuffer);
  size_t Read(void* destination, size_t count) override;

 protected:
  /* Puts up to `room` bytes at `data` and returns how many; 0 at the end. */
  virtual size_t Pull(uint8_t* data, size_t room) = 0;

  /* Forgets what is buffered; the next byte read stands at `target`. */
  void Restart(uint64_t target);

 private:
  bool Fill() override;
  void Keep(const uint8_t* end, size_t count);

  size_t size_;
  Owned<uint8_t> buffer_; /* `pushBack` bytes already read, then `size_` */
};

/* A stream to write to. */
class BufferOutIOStm : public BXStmRec {
 public:
  explicit BufferOutIOStm(size_t size = usualBuffer);
  void Write(const void* source, size_t count) override;

 protected:
  /* Takes data and returns how much; the rest is offered again, with more behind it. Except at a flush it
   * is offered at least `size` bytes, and must then take some. */
  virtual size_t Push(const uint8_t* data, size_t count) = 0;

  /* What Push has left over: the end of the data, for Finish. */
  size_t Pending() const { return static_cast<size_t>(position - base); }

 private:
  void Overflow() override;

  size_t size_;
  Owned<uint8_t> buffer_;
};

}  // namespace tovk
