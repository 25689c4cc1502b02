#include "support/streams/buffered.h"

#include <algorithm>
#include <cstring>

#include "support/checked.h"

namespace tovk {

static uint8_t* newBuffer(size_t size) { return static_cast<uint8_t*>(BXmallocOrRaise(size)); }

BufferIOStm::BufferIOStm(size_t size)
    : size_(std::max(size, smallestBuffer)), buffer_(newBuffer(checkedAdd(pushBack, size_))) {
  Restart(0);
}

void BufferIOStm::Restart(uint64_t target) {
  base = position = readLimit = buffer_.get() + pushBack;
  offset = target;
  ended = false;
}

/* Empties the buffer, but copies the last bytes read (up to `pushBack`, ending at `end`) in front of it,
 * so that Unget can step back over them. */
void BufferIOStm::Keep(const uint8_t* end, size_t count) {
  count = std::min(count, pushBack);
  position = readLimit = buffer_.get() + pushBack;
  base = position - count;
  std::memmove(base, end - count, count);
}

bool BufferIOStm::Fill() {
  Keep(position, static_cast<size_t>(position - base));
  size_t got = Pull(position, size_);
  readLimit = position + got;
  return got > 0;
}

size_t BufferIOStm::Read(void* destination, size_t count) {
  auto* out = static_cast<uint8_t*>(destination);
  size_t done = 0;
  while (done < count) {
    size_t left = count - done;
    if (position < readLimit || left < size_ || writes || ended) {
      const uint8_t* data;
      size_t step = std::min(left, Peek(data));
      if (step == 0) break;
      std::memmove(out + done, data, step);
      Consume(step);
      done += step;
    } else { /* The buffer is empty and the read is large: pull directly into the caller's memory. */
      size_t got = Pull(out + done, left);
      if (got == 0) {
        ended = true;
        break;
      }
      offset += got;
      done += got;
      Keep(out + done, done);
    }
  }
  return done;
}

BufferOutIOStm::BufferOutIOStm(size_t size)
    : size_(std::max(size, smallestBuffer)), buffer_(newBuffer(size_)) {
  writes = true;
  base = position = buffer_.get();
  writeLimit = base + size_;
}

void BufferOutIOStm::Overflow() {
  size_t left = Pending() - Push(base, Pending());
  std::memmove(base, position - left, left);
  position = base + left;
}

void BufferOutIOStm::Write(const void* source, size_t count) {
  auto* in = static_cast<const uint8_t*>(source);
  /* The buffer is empty and the write is large: push directly from the caller's memory. */
  while (count >= size_ && Pending() == 0 && !ended && !broken) {
    broken = true;
    size_t taken = Push(in, count);
    broken = false;
    offset += taken;
    in += taken;
    count -= taken;
  }
  BXStmRec::Write(in, count);
}

}  // namespace tovk
