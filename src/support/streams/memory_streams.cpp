/* Streams that read and write memory. */
#include "support/streams/buffered.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* The caller's memory serves as the stream's buffer, so there is never anything to refill. */
class MemReadIOStm : public BXStmRec {
 public:
  // All the data count as one filled buffer. `offset`, the position of readLimit, is `length` from
  // the start, so Tell begins at length - length = 0. Fill is not overridden, so reading past the
  // last byte ends the stream.
  MemReadIOStm(const void* data, size_t length) {
    base = position = static_cast<uint8_t*>(const_cast<void*>(data)); /* never written through */
    readLimit = base + length;
    offset = length;
  }
  bool CanSeek() const override { return true; }
  uint64_t Length() override { return offset; }
  void SeekTo(uint64_t target) override { require(SeekInBuffer(target), err::fileIO); }
};

// A base class rather than a member, because bases are constructed in order and before members:
// the bytes must be in place before MemReadIOStm takes their address.
template <class Bytes>
struct Owner {
  Bytes bytes;
};
template <class Bytes>
class OwnedReadStm final : Owner<Bytes>, public MemReadIOStm {
 public:
  explicit OwnedReadStm(Bytes data)
      : Owner<Bytes>{std::move(data)}, MemReadIOStm(this->bytes.data(), this->bytes.size()) {}
};

class MemWriteStm final : public BXStmRec {
 public:
  MemWriteStm(void* data, size_t length) {
    writes = true;
    base = position = static_cast<uint8_t*>(data);
    writeLimit = base + length;
  }
  // The inherited Flush would call Spill, and Overflow raises here. Finish goes through Flush, so
  // it does nothing either.
  void Flush() override {}
  bool CanSeek() const override { return true; }
  // This is the capacity of the memory, not the number of bytes written so far.
  uint64_t Length() override { return static_cast<uint64_t>(writeLimit - base); }
  void SeekTo(uint64_t target) override {
    require(target <= Length(), err::fileIO);
    position = base + target;
  }

 private:
  // Reached when the memory is full. Write has by then stored the part that fitted.
  void Overflow() override { BXRaise(err::writeError); }
};

class VectorWriteStm final : public BufferOutIOStm {
 public:
  explicit VectorWriteStm(Vector<uint8_t>& data) : data_(data) {}

 private:
  size_t Push(const uint8_t* data, size_t count) override {
    // Appends behind what the vector already holds. The stream keeps only a reference, so the
    // vector must outlive it.
    data_.insert(data_.end(), data, data + count);
    return count;
  }

  Vector<uint8_t>& data_;
};

class CountStm final : public BufferOutIOStm {
  // Accepts the bytes without storing them, so that only the stream's position advances.
  size_t Push(const uint8_t*, size_t count) override { return count; }
};

}  // namespace

IOStm BXMemReadStmNew(const void* data, size_t length) {
  require(data || length == 0);
  return makeStream<MemReadIOStm>(data, length);
}

IOStm BXMemWriteStmNew(void* data, size_t length) {
  require(data || length == 0);
  return makeStream<MemWriteStm>(data, length);
}

IOStm BXVectorReadStmNew(Vector<uint8_t> data) {
  return makeStream<OwnedReadStm<Vector<uint8_t>>>(std::move(data));
}

IOStm BXStringReadStmNew(String data) { return makeStream<OwnedReadStm<String>>(std::move(data)); }

IOStm BXVectorWriteStmNew(Vector<uint8_t>& data) { return makeStream<VectorWriteStm>(data); }

IOStm BXCountStmNew() { return makeStream<CountStm>(); }

BXStm BXBufferStmRecNew() {
  IOStm stream;
  ignoreErrors([&] { stream = BXCountStmNew(); });
  return BXIOStmToStm(std::move(stream));
}

}  // namespace tovk

BXStm BXMemStmRdOpen(const void* data, size_t length) {
  return tovk::edge([&] { return tovk::BXIOStmToStm(tovk::BXMemReadStmNew(data, length)); });
}
