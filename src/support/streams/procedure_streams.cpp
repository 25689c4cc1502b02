/* Streams that read and write through a client's procedures. */
#include <algorithm>
#include <cstring>

#include "support/checked.h"
#include "support/streams/buffered.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

constexpr uint32_t usualProcedureBuffer = 65536;
constexpr int32_t writePiece = 2048;

class ProcReadIOStm final : public BufferIOStm {
 public:
  // `piece_` is the most that one call of the client's procedure is asked for, and is never below
  // smallestBuffer.
  ProcReadIOStm(const BXProcStmRdExRec& procedures, size_t size, void* clientData)
      : BufferIOStm(size),
        procedures_(procedures),
        piece_(std::max(size, smallestBuffer)),
        clientData_(clientData) {}
  ~ProcReadIOStm() override {
    // A destructor must not let an error out, so one raised by the client's procedure is dropped.
    if (procedures_.destroy) ignoreErrors([&] { procedures_.destroy(clientData_); });
  }
  bool CanSeek() const override { return procedures_.seek != nullptr; }
  uint64_t Length() override {
    require(procedures_.length != nullptr, err::fileIO);
    // -1 means that the client has not been asked yet. A valid length is kept, while a negative
    // answer raises and the next call asks again.
    if (length_ < 0) length_ = procedures_.length(clientData_);
    require(length_ >= 0, err::fileIO);
    return static_cast<uint64_t>(length_);
  }
  void SeekTo(uint64_t target) override {
    require(CanSeek(), err::fileIO);
    // The client moves first. If the cast or its procedure raises, Restart is not reached and the
    // stream keeps its old position.
    procedures_.seek(checkedCast<int64_t>(target, err::fileIO), clientData_);
    Restart(target);
  }

 private:
  size_t Pull(uint8_t* data, size_t room) override {
    int32_t size = static_cast<int32_t>(std::min(room, piece_));
    int32_t got = procedures_.read(data, size, clientData_);
    // A count above `size` cannot be true of the room offered, so it raises. A negative count is
    // treated like 0.
    require(got <= size, err::fileIO);
    return static_cast<size_t>(std::max(got, 0));
  }

  BXProcStmRdExRec procedures_;
  size_t piece_;
  void* clientData_;
  int64_t length_ = -1;
};

class ProcWriteStm final : public BufferOutIOStm {
 public:
  ProcWriteStm(BXStmWriteProc write, BXStmDestroyProc destroy, void* clientData)
      : BufferOutIOStm(writePiece), write_(write), destroy_(destroy), clientData_(clientData) {}
  // DropReference calls Finish before it deletes the stream, so pending bytes reach `write_`
  // before `destroy_` is called.
  ~ProcWriteStm() override {
    if (destroy_) ignoreErrors([&] { destroy_(clientData_); });
  }

 private:
  size_t Push(const uint8_t* data, size_t count) override {
    // Takes at most 2048 bytes and returns how many it took: of 5000 bytes, 2048. A client that
    // writes less than the piece causes an error, not a retry.
    int32_t piece = static_cast<int32_t>(std::min<size_t>(count, writePiece));
    require(write_(data, piece, clientData_) >= piece, err::writeError);
    return static_cast<size_t>(piece);
  }

  BXStmWriteProc write_;
  BXStmDestroyProc destroy_;
  void* clientData_;
};

/* LentReadStm and LentWriteStm use buffers that the client's procedure lends to them. */
class LentReadStm final : public BufferIOStm {
 public:
  LentReadStm(BXFilterStmProc procedure, void* clientData) : procedure_(procedure), clientData_(clientData) {}
  ~LentReadStm() override {
    // Tells the client how much of the last buffer was used. After the end or a failure `over_` is
    // set, and the procedure is not called again.
    if (!over_) ignoreErrors([&] { procedure_(&buffer_, used_, /*closing=*/1, clientData_); });
  }

 private:
  size_t Pull(uint8_t* data, size_t room) override {
    // Asks for a new buffer only when the lent one is used up, and reports `used_` bytes as
    // consumed. Both counts start at 0, so the first call passes a null buffer and 0. With 100
    // bytes held and room for 40, the calls copy 40, 40 and 20 before the client is asked again.
    if (used_ == held_ && !over_) {
      held_ = procedure_(&buffer_, used_, /*closing=*/0, clientData_);
      used_ = 0;
      // Set before the check, so that a negative result also stops all later calls, including the
      // destructor's.
      over_ = held_ <= 0;
      require(held_ >= 0, err::fileIO);
    }
    if (over_) return 0;
    size_t count = std::min(room, static_cast<size_t>(held_ - used_));
    std::memcpy(data, buffer_ + used_, count);
    used_ += static_cast<int32_t>(count);
    return count;
  }

  BXFilterStmProc procedure_;
  void* clientData_;
  uint8_t* buffer_ = nullptr;
  int32_t held_ = 0;
  int32_t used_ = 0;
  bool over_ = false;
};

// The buffer pointers start out null, so the first byte written already leads to Overflow, which
// obtains a buffer from the client with a count of 0.
class LentWriteStm final : public BXStmRec {
 public:
  LentWriteStm(BXFilterStmProc procedure, void* clientData) : procedure_(procedure), clientData_(clientData) {
    writes = true;
  }
  void Finish() override {
    if (ended) return;
    // Passes the remaining bytes and the closing mark in one call instead of flushing first.
    // `ended` is set only if that succeeds, and keeps a second Finish from closing twice.
    Call(/*closing=*/1);
    ended = true;
  }

 private:
  void Overflow() override { Call(/*closing=*/0); }
  void Call(uint16_t closing) {
    int32_t count = static_cast<int32_t>(position - base);
    int32_t room = procedure_(&base, count, closing, clientData_);
    // The client may have replaced `base`, so position must follow it. Spill then finds nothing
    // pending and advances `offset` by the whole count.
    position = base;
    // The limit is set before the check, so a negative result leaves a buffer without room. A
    // result of 0 passes here, but FlushBuf raises if a byte still has to be written.
    writeLimit = base + std::max(room, 0);
    require(room >= 0, err::writeError);
  }

  BXFilterStmProc procedure_;
  void* clientData_;
};

}  // namespace

IOStm BXProcReadStmNew(const BXProcStmRdExRec& given, void* clientData) {
  BXProcStmRdExRec procedures = {};
  require(TOVK_HAS_FIELD(&given, read) && given.read);
  // Copied field by field, because the client's record may lack some. Those stay null, and the
  // stream then does without them: no `seek` means that CanSeek is false.
  procedures.read = given.read;
  if (TOVK_HAS_FIELD(&given, destroy)) procedures.destroy = given.destroy;
  if (TOVK_HAS_FIELD(&given, seek)) procedures.seek = given.seek;
  if (TOVK_HAS_FIELD(&given, length)) procedures.length = given.length;
  // Three cases: a record without the field gets smallestBuffer, a field of 0 gets 65536, and
  // another value is used as it is if it fits in an int32_t.
  uint32_t size = smallestBuffer;
  if (TOVK_HAS_FIELD(&given, bufferSize)) size = given.bufferSize ? given.bufferSize : usualProcedureBuffer;
  return makeStream<ProcReadIOStm>(procedures, checkedCast<int32_t>(size), clientData);
}

BXStm BXFilterStmNew(BXFilterStmProc procedure, int32_t writes, void* clientData) {
  return edge([&] {
    require(procedure != nullptr);
    return BXIOStmToStm(writes ? makeStream<LentWriteStm>(procedure, clientData)
                               : makeStream<LentReadStm>(procedure, clientData));
  });
}

}  // namespace tovk

using namespace tovk;

BXStm BXProcStmRdOpenEx(const BXProcStmRdExRec* procedures, void* clientData) {
  return edge([&] {
    require(procedures != nullptr);
    return BXIOStmToStm(BXProcReadStmNew(*procedures, clientData));
  });
}

BXStm BXProcStmRdOpen(BXStmReadProc read, void* clientData) {
  BXProcStmRdExRec procedures = {};
  // The size shows which fields the record has. bufferSize stays 0, so the stream gets the usual
  // buffer. A null `read` is rejected in BXProcReadStmNew.
  procedures.size = sizeof procedures;
  procedures.read = read;
  return BXProcStmRdOpenEx(&procedures, clientData);
}

BXStm BXProcStmWrOpen(BXStmWriteProc write, BXStmDestroyProc destroy, void* clientData) {
  return edge([&] {
    require(write != nullptr);
    return BXIOStmToStm(makeStream<ProcWriteStm>(write, destroy, clientData));
  });
}
