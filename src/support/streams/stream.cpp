/*
 * Moves bytes through a stream's single buffer, and gives clients functions over the same objects
 * that do not raise. A reader takes bytes up to readLimit and FillBuf asks the subclass's Fill for
 * more; a writer stores up to writeLimit and Spill hands the bytes to Overflow. Both keep `offset`
 * in step with the buffer, since Tell is computed from it. The client functions run through
 * withoutRaising, which turns an error into `broken` and measures progress with Tell. Finish must
 * come before the last release if its errors are to be noticed, which is the order in BXStmClose.
 */
#include "support/streams/stream.h"

#include <algorithm>
#include <cstring>

#include "support/checked.h"
#include "support/streams/kinds.h"

using namespace tovk;

bool BXStmRec::FillBuf() {
  require(!writes, err::fileIO);
  if (ended) return false;
  // Checked before a refill, so the limit can be passed by part of a buffer: with a limit of 1000
  // and fills of 512, the third fill raises. `ended` makes later calls return false instead of
  // raising again.
  if (offset > mostBytes) {
    ended = broken = true;
    BXRaise(err::tooComplex);
  }
  if (!Fill()) {
    ended = true;
    return false;
  }
  // The buffer was empty, so adding the fresh bytes moves `offset` along with readLimit and leaves
  // Tell unchanged.
  offset += static_cast<size_t>(readLimit - position);
  return true;
}

size_t BXStmRec::Read(void* destination, size_t count) {
  auto* out = static_cast<uint8_t*>(destination);
  size_t left = count;
  const uint8_t* data;
  while (left > 0) {
    size_t step = std::min(left, Peek(data));
    if (step == 0) break;
    std::memmove(out, data, step);
    Consume(step);
    out += step;
    left -= step;
  }
  return count - left;
}

uint64_t BXStmRec::Skip(uint64_t count) {
  uint64_t left = count;
  const uint8_t* data;
  while (left > 0) {
    size_t step = static_cast<size_t>(std::min<uint64_t>(left, Peek(data)));
    if (step == 0) break;
    Consume(step);
    left -= step;
  }
  return count - left;
}

void BXStmRec::Unget() {
  // Only a byte that is still in the buffer can be taken back.
  require(!writes && position > base, err::fileIO);
  --position;
}

void BXStmRec::Overflow() { BXRaise(err::fileIO); }

void BXStmRec::Spill() {
  require(writes && !ended && !broken, err::fileIO);
  broken = true; /* stays set if Overflow raises */
  auto pending = position - base;
  Overflow();
  // Overflow may leave bytes behind. If 100 were pending and 4 remain, `offset` grows by 96 and
  // Tell stays the same.
  offset += static_cast<uint64_t>(pending - (position - base));
  broken = false;
}

void BXStmRec::FlushBuf() {
  Spill();
  // PutByte stores its byte without a second check, so an Overflow that made no room must raise
  // here.
  require(position < writeLimit, err::writeError);
}

void BXStmRec::Write(const void* source, size_t count) {
  auto* in = static_cast<const uint8_t*>(source);
  while (count > 0) {
    if (position >= writeLimit) FlushBuf();
    size_t step = std::min(count, static_cast<size_t>(writeLimit - position));
    std::memmove(position, in, step);
    position += step;
    in += step;
    count -= step;
  }
}

void BXStmRec::Flush() {
  if (writes && !ended && position > base) Spill();
}

void BXStmRec::Seek(int64_t distance, SeekFrom origin) {
  uint64_t from = origin == SeekFrom::start ? 0 : origin == SeekFrom::current ? Tell() : Length();
  int64_t target;
  // Raises if the sum overflows or falls before the start. With a length of 100, a distance of -10
  // from the end gives 90.
  require(!__builtin_add_overflow(checkedCast<int64_t>(from, err::fileIO), distance, &target) && target >= 0,
          err::fileIO);
  SeekTo(static_cast<uint64_t>(target));
}

bool BXStmRec::SeekInBuffer(uint64_t target) {
  // With `offset` 1000 and 300 bytes between base and readLimit, targets from 700 to 1000 are in
  // reach, and 900 lies 100 bytes before readLimit.
  if (target > offset || offset - target > static_cast<size_t>(readLimit - base)) return false;
  position = readLimit - (offset - target);
  ended = false;
  return true;
}

void BXStmRec::SeekTo(uint64_t) { BXRaise(err::fileIO); }

uint64_t BXStmRec::Length() { BXRaise(err::fileIO); }

void BXStmRec::DropReference() noexcept {
  // Finish runs while the reference is still counted, so a reference taken and dropped meanwhile
  // cannot delete the stream a second time.
  if (references == 1 && writes && !ended && !broken) ignoreErrors([&] { Finish(); });
  if (--references == 0) delete this;
}

namespace tovk {

/* Allocates `size` bytes, or halves it until that succeeds. */
static Owned<uint8_t> AllocCopyBuffer(size_t& size) {
  constexpr size_t smallest = 4096;
  void* buffer = BXmalloc(size);
  // `size` is changed for the caller too. From 102400 the attempts go down to 3200; a size below
  // 4096 is tried just once.
  for (; !buffer && size >= smallest; buffer = BXmalloc(size)) size /= 2;
  require(buffer != nullptr, err::outOfMemory);
  return Owned<uint8_t>(static_cast<uint8_t*>(buffer));
}

uint64_t IOStmCopyBytes(uint64_t count, BXStmRec& source, BXStmRec* destination) {
  if (!destination) return source.Skip(count);
  // At least 1, because malloc may return null for 0 bytes, which would look like a lack of
  // memory.
  size_t size = static_cast<size_t>(std::clamp<uint64_t>(count, 1, 102400));
  const Owned<uint8_t> buffer = AllocCopyBuffer(size);
  uint64_t total = 0;
  while (total < count) {
    size_t wanted = static_cast<size_t>(std::min<uint64_t>(count - total, size));
    size_t got = source.Read(buffer.get(), wanted);
    destination->Write(buffer.get(), got);
    total += got;
    // A short read means the end of the source. What it did deliver has been written and counted.
    if (got < wanted) break;
  }
  return total;
}

/* Runs `body` for an exported function. An error is not raised, but marks the stream as broken. Returns
 * the number of bytes that the stream's position advanced, even after an error. */
template <class F>
uint64_t withoutRaising(BXStm stream, F body) {
  uint64_t before = stream->Tell();
  if (attempt(body) != 0) stream->broken = true;
  return stream->Tell() - before;
}

int32_t BXStmGetByte(BXStm stream) {
  int32_t byte = -1;
  if (stream) withoutRaising(stream, [&] { byte = stream->GetByte(); });
  return byte;
}

}  // namespace tovk

int32_t BXStmRead(void* destination, int32_t itemSize, int32_t itemCount, BXStm stream) {
  if (!stream || stream->writes || !destination || itemSize <= 0 || itemCount <= 0) return 0;
  size_t count = static_cast<size_t>(itemSize) * static_cast<size_t>(itemCount);
  // Counts whole items only: 10 bytes read as items of 4 give 2, though the stream has advanced by
  // 10.
  return static_cast<int32_t>(withoutRaising(stream, [&] { stream->Read(destination, count); }) / itemSize);
}

int32_t BXStmWrite(const void* source, int32_t itemSize, int32_t itemCount, BXStm stream) {
  if (!stream || !stream->writes || !source || itemSize <= 0 || itemCount <= 0) return 0;
  size_t count = static_cast<size_t>(itemSize) * static_cast<size_t>(itemCount);
  return static_cast<int32_t>(withoutRaising(stream, [&] { stream->Write(source, count); }) / itemSize);
}

int32_t BXStmFlush(BXStm stream) {
  if (!stream) return -1;
  withoutRaising(stream, [&] {
    if (stream->writes) {
      stream->Flush();
    } else {
      // For a reading stream, flushing discards the rest of the data, so damage further on shows
      // in the result.
      stream->Skip(toTheEnd);
    }
  });
  return stream->broken ? -1 : 0;
}

int32_t BXStmClose(BXStm stream) {
  if (!stream) return -1;
  if (stream->writes && !stream->broken) withoutRaising(stream, [&] { stream->Finish(); });
  // Determined before the release, which may delete the stream. A reading stream closes with 0
  // even if it is broken.
  int32_t result = stream->writes && stream->broken ? -1 : 0;
  stream->DropReference();
  return result;
}
