#include <algorithm>

#include "support/streams/buffered.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* The file of a stream, and who closes it. */
struct HeldFile {
  HeldFile(BXFile file, bool close) : file(file), close(close) { require(file != nullptr); }
  ~HeldFile() {
    if (close) attempt([&] { BXFileClose(file); });
  }
  BXFile file;
  bool close;
};

int32_t pieceOf(size_t count) { return static_cast<int32_t>(std::min<size_t>(count, 1 << 30)); }

class FileReadIOStm final : public BufferIOStm {
 public:
  FileReadIOStm(BXFile file, size_t size, bool close) : BufferIOStm(size), held_(file, close) {}
  bool CanSeek() const override { return true; }
  uint64_t Length() override { return static_cast<uint64_t>(BXFileGetEOF64(held_.file)); }
  BXFile GetFile() override { return held_.file; }
  void SeekTo(uint64_t target) override {
    if (!SeekInBuffer(target)) Restart(target);
  }

 private:
  size_t Pull(uint8_t* data, size_t room) override {
    BXFileSetPos64(held_.file, static_cast<int64_t>(offset));
    return static_cast<size_t>(BXFileRead(held_.file, data, pieceOf(room)));
  }

  HeldFile held_;
};

class FileWriteIOStm final : public BufferOutIOStm {
 public:
  FileWriteIOStm(BXFile file, size_t size, bool close) : BufferOutIOStm(size), held_(file, close) {
    offset = static_cast<uint64_t>(BXFileGetEOF64(file));
  }
  bool CanSeek() const override { return true; }
  uint64_t Length() override { return std::max(Tell(), static_cast<uint64_t>(BXFileGetEOF64(held_.file))); }
  BXFile GetFile() override { return held_.file; }
  void SeekTo(uint64_t target) override {
    BufferOutIOStm::Flush();
    offset = target;
  }
  void Flush() override {
    BufferOutIOStm::Flush();
    BXFileFlush(held_.file);
  }

 private:
  size_t Push(const uint8_t* data, size_t count) override {
    BXFileSetPos64(held_.file, static_cast<int64_t>(offset));
    return static_cast<size_t>(BXFileWrite(held_.file, data, pieceOf(count)));
  }

  HeldFile held_;
};

size_t orUsual(size_t bufferSize) { return bufferSize ? bufferSize : usualBuffer; }

}  // namespace

IOStm BXFileReadStmNew(BXFile file, size_t bufferSize, bool closeFile) {
  return makeStream<FileReadIOStm>(file, orUsual(bufferSize), closeFile);
}

IOStm BXFileWriteStmNew(BXFile file, size_t bufferSize, bool closeFile) {
  return makeStream<FileWriteIOStm>(file, orUsual(bufferSize), closeFile);
}

}  // namespace tovk

using namespace tovk;

BXStm BXFileStmRdOpen(BXFile file, uint16_t bufferSize) {
  return edge([&] { return BXIOStmToStm(BXFileReadStmNew(file, bufferSize)); });
}

BXStm BXFileStmWrOpen(BXFile file, uint16_t bufferSize) {
  return edge([&] { return BXIOStmToStm(BXFileWriteStmNew(file, bufferSize)); });
}
