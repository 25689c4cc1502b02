/* Byte streams. Files, memory, client procedures and filters are all read and written through them.
 *
 * The library holds a stream by an IOStm, and an operation that fails raises. Clients hold the same object
 * as a BXStm, whose functions never raise but return short counts (tovk/bx/streams.h).
 *
 * Reaching the end of the data is not an error. Damaged input to a decoder does not raise either: the
 * stream delivers the bytes before the damage, then ends with `broken` set.
 *
 * A stream either reads or writes. Its bytes pass through one buffer. A subclass defines what happens when
 * the buffer is empty or full; most subclasses derive from those in buffered.h. */
#pragma once

#include <cstddef>
#include <cstdint>

#include "support/counted_pointer.h"
#include "support/errors.h"
#include "support/files/error_codes.h"
#include "support/memory.h"
#include "tovk/bx.h"

namespace tovk {

enum class SeekFrom { start = 1, current = 2, end = 3 };

}  // namespace tovk

struct BXStmRec : tovk::BXAlloc, tovk::NotCopied {
  using SeekFrom = tovk::SeekFrom;

  /* ---- Reading ---- */

  /* The next byte, or -1 at the end. */
  int GetByte() { return position < readLimit || FillBuf() ? *position++ : -1; }
  /* Returns the number of bytes read, which is less than `count` only at the end of the data. */
  virtual size_t Read(void* destination, size_t count);
  /* Discards up to `count` bytes, and returns how many it discarded. */
  uint64_t Skip(uint64_t count);
  /* Steps back over the last byte read. The last `pushBack` bytes can be taken back at any time. */
  void Unget();
  static constexpr size_t pushBack = 8;

  /* Points `data` to the unread bytes in the buffer, refilling an empty buffer first. Returns their
   * number, or 0 at the end of the stream. Consume then advances past `count` of them. */
  size_t Peek(const uint8_t*& data) {
    if (position >= readLimit && !FillBuf()) return 0;
    data = position;
    return static_cast<size_t>(readLimit - position);
  }
  void Consume(size_t count) { position += count; }

  /* ---- Writing ---- */

  void PutByte(uint8_t byte) {
    if (position >= writeLimit) [[unlikely]]
      FlushBuf();
    *position++ = byte;
  }
  virtual void Write(const void* source, size_t count);
  /* Writes a short text that `print(first, last)` formats in place; `print` returns the text's end. */
  template <class Print>
  void WriteText(Print print);
  static constexpr size_t longestText = 64;
  /* Writes out what is buffered, here and in the streams that this one writes to. */
  virtual void Flush();
  /* Ends the data: an encoder writes its pending bytes and its end marker. Call this before releasing a
   * written stream. The last release finishes the stream too, but cannot report an error. */
  virtual void Finish() { Flush(); }

  /* ---- Position ---- */

  uint64_t Tell() const {
    return writes ? offset + static_cast<uint64_t>(position - base)
                  : offset - static_cast<uint64_t>(readLimit - position);
  }
  void Seek(int64_t distance, SeekFrom origin);
  virtual void SeekTo(uint64_t target);
  virtual bool CanSeek() const { return false; }
  virtual uint64_t Length(); /* needs a stream that can seek */
  virtual BXFile GetFile() { return nullptr; }

  void AddReference() { ++references; }
  void DropReference() noexcept;

  virtual ~BXStmRec() = default;

  bool writes = false;
  bool ended = false;  /* reading: nothing follows the buffer; writing: finished */
  bool broken = false; /* the data was damaged, or an error cut it off */
  /* Reading on behind this offset raises tooComplex once, and then the data ends. For a reader of tokens: a
   * few compressed bytes can decode to white space, or to one string, of any length. */
  uint64_t mostBytes = UINT64_MAX;

 protected:
  BXStmRec() = default;

  /* A reading subclass puts fresh data between position and readLimit, or returns false at the end. */
  virtual bool Fill() { return false; }
  /* A writing subclass consumes data from base on, and leaves room between position and writeLimit. */
  virtual void Overflow();

  /* The buffer. `writeLimit` stays null in a reading stream, and `readLimit` in a writing one. */
  uint8_t* base = nullptr;
  uint8_t* position = nullptr;
  uint8_t* readLimit = nullptr;
  uint8_t* writeLimit = nullptr;
  uint64_t offset = 0; /* the stream position of readLimit; when writing, of base */

  /* Passes the buffered bytes to Overflow. If that raises, the stream stays `broken`. */
  void Spill();
  /* Moves a reading stream to a place that is still in the buffer, or returns false. */
  bool SeekInBuffer(uint64_t target);

 private:
  /* Refills the empty buffer of a reading stream. Returns false at the end of the data. */
  bool FillBuf();
  /* Makes room for at least one byte in the full buffer of a writing stream, or raises. */
  void FlushBuf();

  int32_t references = 0;
};

template <class Print>
void BXStmRec::WriteText(Print print) {
  if (writeLimit - position >= static_cast<ptrdiff_t>(longestText)) {
    char* text = reinterpret_cast<char*>(position);
    position = reinterpret_cast<uint8_t*>(print(text, text + longestText));
  } else {
    char text[longestText];
    Write(text, static_cast<size_t>(print(text, text + longestText) - text));
  }
}

namespace tovk {

using BXIOStmRec = BXStmRec;
using IOStm = CountedPointer<BXIOStmRec>;

/* A stream as a client's handle. It holds a reference, which BXStmClose drops. */
inline BXStm BXIOStmToStm(IOStm stream) { return stream.detach(); }

/* The stream behind a client's handle. The result takes over the handle's reference, unless `keepOpen` is
 * set. */
inline IOStm BXStmToIOStm(BXStm stream, bool keepOpen) {
  return keepOpen ? IOStm(stream) : IOStm::adopt(stream);
}

template <class Stream, class... Arguments>
CountedPointer<BXIOStmRec> makeStream(Arguments&&... arguments) {
  return IOStm(new Stream(std::forward<Arguments>(arguments)...));
}

/* Copies up to `count` bytes, or to the end of the source. Without a destination the bytes are skipped.
 * Returns how many there were. */
uint64_t IOStmCopyBytes(uint64_t count, BXStmRec& source, BXStmRec* destination);
inline constexpr uint64_t toTheEnd = UINT64_MAX;

/* Seeks to `position`; the destructor seeks back to where the stream was. */
class IOStmPositionScope : NotCopied {
 public:
  IOStmPositionScope(IOStm stream, uint64_t position) : stream_(std::move(stream)), saved_(stream_->Tell()) {
    stream_->SeekTo(position);
  }
  ~IOStmPositionScope() {
    ignoreErrors([&] { stream_->SeekTo(saved_); });
  }

 private:
  IOStm stream_;
  uint64_t saved_;
};

}  // namespace tovk
