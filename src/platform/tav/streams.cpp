/*
 * Supplies a stream in memory, two data stores and the default methods of the base classes. A
 * MemoryStream shares its bytes with the streams made from it, so a write through one is seen by
 * the others, while each has its own position. StreamDataStore answers a request by seeking and
 * then reading into its own buffer. TAVPersistDataStoreNew asks a source for block after block
 * until an empty one comes, and hands the collected bytes to a PersistDataStore.
 */
#include "platform/tav/streams.h"

#include <algorithm>
#include <cstring>
#include <memory>

namespace tovk {
namespace {

class MemoryStream : public TAVPositionableStream {
 public:
  using Bytes = std::vector<uint8_t>;
  explicit MemoryStream(std::shared_ptr<Bytes> bytes) : bytes_(std::move(bytes)) {}

  CTAVError Read(size_t& read, void* buffer, size_t size) override {
    // The inner min keeps the unsigned subtraction from wrapping. With 10 bytes and position 8, a
    // request for 5 reads 2; at position 10 it reads 0.
    read = std::min(size, bytes_->size() - std::min(position_, bytes_->size()));
    if (read) std::memcpy(buffer, bytes_->data() + position_, read);
    position_ += read;
    return {};
  }

  CTAVError Write(const void* buffer, size_t size) override {
    // Tested by subtraction, because position_ + size could overflow and look small.
    if (size > bytes_->max_size() - position_) return CTAVError::core(0);
    // A write replaces what is there and grows the data only by what is missing: writing 5 bytes
    // at position 8 of 10 gives 13.
    if (bytes_->size() < position_ + size) bytes_->resize(position_ + size);
    // With size 0 the pointers may be null, which memcpy does not accept.
    if (size) std::memcpy(bytes_->data() + position_, buffer, size);
    position_ += size;
    return {};
  }

  CTAVError Seek(int64_t position) override {
    // The end itself is a valid position, where a write appends. A refused seek leaves the
    // position unchanged.
    if (position < 0 || static_cast<uint64_t>(position) > bytes_->size()) return CTAVError::core(0);
    position_ = static_cast<size_t>(position);
    return {};
  }

  CTAVError Mark(int64_t& position) override {
    position = static_cast<int64_t>(position_);
    return {};
  }

  CTAVError CreateIndependentlyPositionableStream(TAVRef<TAVPositionableStream>& made) override {
    // The new stream starts at position 0, wherever this one stands.
    made = TAVMake<MemoryStream>(bytes_);
    return {};
  }

 private:
  std::shared_ptr<Bytes> bytes_;
  size_t position_ = 0;
};

class StreamDataStore : public TAVDataStore {
 public:
  explicit StreamDataStore(TAVRef<TAVPositionableStream> stream) : stream_(std::move(stream)) {}

  CTAVError GetBlock(int64_t position, Block& block) override {
    block = {};
    if (CTAVError error = stream_->Seek(position)) return error;
    size_t read = 0;
    if (CTAVError error = stream_->Read(read, buffer_, sizeof buffer_)) return error;
    // Whatever count the stream reports, the block never reaches past buffer_.
    block = {buffer_, std::min(read, sizeof buffer_)};
    return {};
  }

 private:
  TAVRef<TAVPositionableStream> stream_;
  uint8_t buffer_[4096];
};

class PersistDataStore : public TAVDataStore {
 public:
  explicit PersistDataStore(std::vector<uint8_t> bytes) : bytes_(std::move(bytes)) {}

  CTAVError GetBlock(int64_t position, Block& block) override {
    block = {};
    // The block is all the rest of the data, and stays empty at or past the end.
    if (position >= 0 && static_cast<uint64_t>(position) < bytes_.size())
      block = {bytes_.data() + position, bytes_.size() - static_cast<size_t>(position)};
    return {};
  }

  CTAVError GetSize(int64_t& size) override {
    size = static_cast<int64_t>(bytes_.size());
    return {};
  }

 private:
  const std::vector<uint8_t> bytes_;
};

}  // namespace

CTAVError TAVSimpleStream::Write(const void*, size_t) { return CTAVError::core(0); }

CTAVError TAVPositionableStream::CreateIndependentlyRewindableStream(TAVRef<TAVRewindableStream>& made) {
  TAVRef<TAVPositionableStream> stream;
  CTAVError error = CreateIndependentlyPositionableStream(stream);
  made = stream;
  return error;
}

CTAVError TAVDataStore::GetSize(int64_t&) { return CTAVError::core(0); }

bool TAVProgress::Update(float, uintptr_t, uintptr_t) { return true; }

TAVRef<TAVPositionableStream> NewPositionableMemoryStream() {
  return TAVMake<MemoryStream>(std::make_shared<MemoryStream::Bytes>());
}

TAVRef<TAVDataStore> TAVClientDataStoreNew(TAVRef<TAVPositionableStream> stream) {
  if (!stream) {
    TAVLatchError(CTAVError::core(3));
    return {};
  }
  return TAVMake<StreamDataStore>(std::move(stream));
}

TAVRef<TAVDataStore> TAVPersistDataStoreNew(TAVDataStore& source) {
  std::vector<uint8_t> bytes;
  for (;;) {
    TAVDataStore::Block block;
    // The number of bytes collected is also the next position. A StreamDataStore over 10000 bytes
    // typically gives 4096, 4096 and 1808, then an empty block. Each block is copied before the
    // next call, which may overwrite it.
    if (CTAVError error = source.GetBlock(static_cast<int64_t>(bytes.size()), block)) {
      TAVLatchError(error);
      return {};
    }
    if (block.size == 0) break;
    bytes.insert(bytes.end(), block.data, block.data + block.size);
  }
  return TAVMake<PersistDataStore>(std::move(bytes));
}

}  // namespace tovk
