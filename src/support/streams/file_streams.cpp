/* Streams that read and write files. */
#include <algorithm>

#include "support/files/open_file.h"
#include "support/streams/buffered.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* The file of a stream. With `close`, the destructor closes it. */
struct HeldFile {
  HeldFile(BXFile file, bool close) : file(file), close(close) {
    require(file != nullptr);
    openFile(file); /* raises for a closed file, which would read as an empty one */
  }
  ~HeldFile() {
    if (close) ignoreErrors([&] { BXFileClose(file); });
  }
  BXFile file;
  bool close;
  File shared; /* keeps `file` open when the stream shares it */
};

int32_t pieceOf(uint64_t count) { return static_cast<int32_t>(std::min<uint64_t>(count, 1 << 30)); }

class FileReadIOStm final : public BufferIOStm {
 public:
  FileReadIOStm(BXFile file, size_t size, bool close, uint64_t start, uint64_t length)
      : BufferIOStm(size), held_(file, close), start_(start), length_(length) {}
  bool CanSeek() const override { return true; }
  uint64_t Length() override {
    end_ = static_cast<uint64_t>(BXFileGetEOF64(held_.file));
    return end_ > start_ ? std::min(end_ - start_, length_) : 0;
  }
  BXFile GetFile() override { return held_.file; }
  void SeekTo(uint64_t target) override {
    require(!isPulling_, err::fileBlocked);
    if (!SeekInBuffer(target)) Restart(target);
  }
  void Share(File file) { held_.shared = std::move(file); }

 private:
  size_t Pull(uint8_t* data, size_t room) override {
    if (offset >= length_) return 0;
    uint64_t place = offset + start_;
    /* Seeking past the end fails on some file systems, and grows the file on others. */
    if (place >= end_) end_ = static_cast<uint64_t>(BXFileGetEOF64(held_.file));
    if (place < offset || place >= end_) return 0;
    BXFileSetPos64(held_.file, static_cast<int64_t>(place));
    isPulling_ = true;
    const auto end = onExit([&] { isPulling_ = false; });
    return static_cast<size_t>(
        BXFileRead(held_.file, data, pieceOf(std::min<uint64_t>(room, length_ - offset))));
  }

  HeldFile held_;
  uint64_t start_;
  uint64_t length_;
  uint64_t end_ = 0; /* the file's length at the last query */
  /* While a read waits for bytes, the client may call the library, which must not move this stream then. */
  bool isPulling_ = false;
};

class FileWriteIOStm final : public BufferOutIOStm {
 public:
  FileWriteIOStm(BXFile file, size_t size, bool close, uint64_t start)
      : BufferOutIOStm(size), held_(file, close), start_(start) {
    offset = EndOfFile();
  }
  bool CanSeek() const override { return true; }
  uint64_t Length() override { return std::max(Tell(), EndOfFile()); }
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
  uint64_t EndOfFile() const {
    uint64_t end = static_cast<uint64_t>(BXFileGetEOF64(held_.file));
    return end > start_ ? end - start_ : 0;
  }
  size_t Push(const uint8_t* data, size_t count) override {
    BXFileSetPos64(held_.file, static_cast<int64_t>(start_ + offset));
    return static_cast<size_t>(BXFileWrite(held_.file, data, pieceOf(count)));
  }

  HeldFile held_;
  uint64_t start_;
};

size_t orUsual(size_t bufferSize) { return bufferSize ? bufferSize : usualBuffer; }

}  // namespace

IOStm BXFileReadStmNew(BXFile file, size_t bufferSize, bool closeFile, uint64_t start, uint64_t length) {
  return makeStream<FileReadIOStm>(file, orUsual(bufferSize), closeFile, start, length);
}

IOStm BXFileReadStmNew(File file) {
  auto* reader = new FileReadIOStm(file.Get(), usualBuffer, false, 0, toTheEnd);
  IOStm stream(reader);
  reader->Share(std::move(file));
  return stream;
}

IOStm BXFileWriteStmNew(BXFile file, size_t bufferSize, bool closeFile, uint64_t start) {
  return makeStream<FileWriteIOStm>(file, orUsual(bufferSize), closeFile, start);
}

ScratchStm::ScratchStm()
    : file_(File::Open(TempPathName(BXGetRamFileSys()), kBXFileRead | kBXFileWrite | kBXFileCreate)),
      target_(BXFileWriteStmNew(file_.Get(), 16384)) {}

IOStm ScratchStm::Read() {
  target_->Flush();
  return BXFileReadStmNew(file_);
}

}  // namespace tovk

using namespace tovk;

BXStm BXFileStmRdOpen(BXFile file, uint16_t bufferSize) {
  return edge([&] { return BXIOStmToStm(BXFileReadStmNew(file, bufferSize)); });
}

BXStm BXFileStmWrOpen(BXFile file, uint16_t bufferSize) {
  return edge([&] { return BXIOStmToStm(BXFileWriteStmNew(file, bufferSize)); });
}
